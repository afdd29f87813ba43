#pragma once
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/Impl/WaitingObservers.h"

#include <map>
#include <mutex>
#include <optional>
#include <set>
#include <tbb/spin_mutex.h>

namespace Qv {
class INonTxdEntityObserver;
class XmlBulkStream;

// The subjects of an entity, which are the entities that it observes, each with the observer's position in the
// subject's list. They are saved with the observer, and subscribed again after a load.
//   subjects = n u32, (passiveRef, [clone: replaced bool, ends the item when true], [V>=1 or clone: index i32]){n}
//
// For an undo, a subscription inside an asset is recorded with the subject (EntityObservers.h). A subscription between
// two assets is recorded with the observer. There are two reasons for that. One of the assets may be loaded only after
// the other has changed. And another document is undone separately, or may be a copy that must not change. A
// subscription that is recorded with the observer survives the end of the subject, since an undo may bring the subject
// back. It also waits for a subject that isn't loaded.
//
// When one side of a subscription ends, the other side changes. So the documents of both must belong to the same thread
// (Ownership.h). While another thread has the subject's document, the subscription is postponed.
class EntitySubjects {
public:
  explicit EntitySubjects(Entity* observingEntity) : m_pObservingEntity(observingEntity) {}

  void add(Entity* subject, int indexInObserverVec);
  void remove(Entity* subject);
  void removeAll();  // unsubscribes the observing entity from all its subjects
  bool isEmpty() const { return m_subjects.empty(); }
  std::size_t size() const { return m_subjects.size(); }
  bool isObserving(const Entity* subject) const;
  std::vector<Entity*> subjects() const;  // only the subjects that are in memory
  void save(IWriteStreamBase* stream, const VisitorContext& context) const;
  void load(const IReadStreamBase* stream, const VisitorContext& context);
  // Subscribes entities according to their stored records. Called once, after their segments have been loaded.
  static void restoreSubscriptions(const std::vector<StrongRef<Entity>>& entities);
  std::wstring toString() const;

  // True when a subscription to entities of this segment is recorded with the observer, false when with the subject.
  static bool belongsToObserver(const Entity* observer, const Segment* subjects);
  // Call this before the subscription changes. A null observer stands for one that isn't an entity.
  static void recordChange(Entity* observer, Entity* subject);

  // The subscriptions that are recorded with the observer. Undo, redo and abort restore exactly these.
  bool hasOwnHistory() const { return m_bOwnHistory; }
  void saveOwn(IWriteStreamBase* stream, const VisitorContext& context) const;
  void loadOwn(const IReadStreamBase* stream, const VisitorContext& context);
  void removeOwn() { replaceOwn({}); }
  void subjectEnds(Entity* subject);
  // Makes sure that both documents belong to the same thread. False when another thread has to give one back first.
  static bool connect(const Entity* observer, const Segment* subjects);
  static void postpone(Entity* observer, const Entity* subject);
  // Subscribes the waiting observers of an entity that has come back or has been loaded.
  static void subscribeWaiting(Entity* subject);
  // Does the same for all entities of a segment that has been loaded.
  static void subscribeWaitingIn(Segment* segment);

private:
  using Subjects = std::map<PassiveRef<Entity>, int>;
  bool isOwn(const PassiveRef<Entity>& subject) const;
  void noteWhetherAnyIsOwn();
  bool canObserve(const PassiveRef<Entity>& subject) const;
  void postpone(const PassiveRef<Entity>& subject);
  void postponeSomeOf(Subjects& subjects);
  // Subscribes in a task, as soon as the UI thread has the document of the awaited segment.
  static void observeLater(const WaitingObservers::Key& observer, const PassiveRef<Entity>& subject,
                           const Segment* awaited);
  static void observePostponed(const WaitingObservers::Key& observer, const PassiveRef<Entity>& subject);
  void replaceOwn(const Subjects& subjects);
  void observe(const PassiveRef<Entity>& subject, int position);
  // Called when the subject has ended, but its document may bring it back.
  void lose(const PassiveRef<Entity>& subject);
  void waitFor(const PassiveRef<Entity>& subject) const;
  // Null when the segment's document has no history.
  static WaitingObservers* waitingObservers(const Segment* segment);
  // The position in the subject's list. Empty when this entity no longer observes the subject.
  std::optional<int> takeUp(Entity* subject);
  void saveXml(const std::vector<const PassiveRef<Entity>*>& subjects, XmlBulkStream* stream,
               const VisitorContext& context) const;
  Subjects loadXml(const XmlBulkStream* stream, const VisitorContext& context) const;
  void replaceInClone(Subjects loaded);
  int position(Entity* subject) const;  // the position of the observing entity in the subject's list, or -1

  mutable std::recursive_mutex m_mutex;
  Subjects m_subjects;
  std::set<PassiveRef<Entity>> m_lostSubjects;  // Subjects that have ended but may come back. They are saved too.
  Entity* const m_pObservingEntity;
  bool m_bPending = false;
  bool m_bOwnHistory = false;
};

// The subjects of an observer that isn't an entity. When the observer is destroyed, its remaining subscriptions end.
class NonEntitySubjects_Debug {
public:
  explicit NonEntitySubjects_Debug(INonTxdEntityObserver* owner) : m_pOwner(owner) {}
  void subscribe(Entity* entity);
  void unsubscribe(Entity* entity);
  bool contains(Entity* entity) const;
  std::size_t size() const;
  void unsubscribeAll();

private:
  std::set<PassiveRef<Entity>> m_subjects;
  INonTxdEntityObserver* const m_pOwner;
  mutable tbb::spin_mutex m_mutex;
};
}
