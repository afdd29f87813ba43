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

// The entities that an entity observes, each with the observer's position in its list. Saved with the observer; the
// subscriptions are made again after loading.
//   subjects = n u32, (passiveRef, [clone: replaced bool, ends the item when true], [V>=1 or clone: index i32]){n}
//
// For an undo, a subscription within an asset belongs to the state of its subject (EntityObservers.h), and one into
// another asset to that of its observer: either asset may be loaded only after the other one has changed, and another
// document is undone apart from this one and may be a copy in which nothing is to change. A subscription that belongs
// to the observer survives the end of the subject, which an undo may bring back, and waits for a subject that isn't
// loaded.
//
// Whatever ends one side changes the other, so both documents always have the same owner (Ownership.h). While another
// thread has the subject's document, a subscription to the subject is postponed.
class EntitySubjects {
public:
  explicit EntitySubjects(Entity* observingEntity) : m_pObservingEntity(observingEntity) {}

  void add(Entity* subject, int indexInObserverVec);
  void remove(Entity* subject);
  void removeAll();  // unsubscribes the observing entity from all of them
  bool isEmpty() const { return m_subjects.empty(); }
  std::size_t size() const { return m_subjects.size(); }
  bool isObserving(const Entity* subject) const;
  std::vector<Entity*> subjects() const;  // those in memory
  void save(IWriteStreamBase* stream, const VisitorContext& context) const;
  void load(const IReadStreamBase* stream, const VisitorContext& context);
  // Subscribes the entities as their stored records say, once, after their segments have been loaded.
  static void restoreSubscriptions(const std::vector<StrongRef<Entity>>& entities);
  std::wstring toString() const;

  // Whether a subscription to an entity of this segment belongs to the state of its observer; else to the subject's.
  static bool belongsToObserver(const Entity* observer, const Segment* subjects);
  static void recordChange(Entity* observer, Entity* subject);  // called before it; a null observer is no entity

  // What belongs to the observer's own state in its history. Undo, redo and abort restore exactly this.
  bool hasOwnHistory() const { return m_bOwnHistory; }
  void saveOwn(IWriteStreamBase* stream, const VisitorContext& context) const;
  void loadOwn(const IReadStreamBase* stream, const VisitorContext& context);
  void removeOwn() { replaceOwn({}); }
  void subjectEnds(Entity* subject);
  // Connects the documents; false when that can't be done before another thread has given one back.
  static bool connect(const Entity* observer, const Segment* subjects);
  static void postpone(Entity* observer, const Entity* subject);
  static void subscribeWaiting(Entity* subject);     // it has come back, or has been loaded
  static void subscribeWaitingIn(Segment* segment);  // which has been loaded

private:
  using Subjects = std::map<PassiveRef<Entity>, int>;
  bool isOwn(const PassiveRef<Entity>& subject) const;
  void noteWhetherAnyIsOwn();
  bool canObserve(const PassiveRef<Entity>& subject) const;
  void postpone(const PassiveRef<Entity>& subject);
  void postponeSomeOf(Subjects& subjects);
  // In a task, once the UI thread has the document of the awaited segment.
  static void observeLater(const WaitingObservers::Key& observer, const PassiveRef<Entity>& subject,
                           const Segment* awaited);
  static void observePostponed(const WaitingObservers::Key& observer, const PassiveRef<Entity>& subject);
  void replaceOwn(const Subjects& subjects);
  void observe(const PassiveRef<Entity>& subject, int position);
  void lose(const PassiveRef<Entity>& subject);  // it has ended, but its document may bring it back
  void waitFor(const PassiveRef<Entity>& subject) const;
  static WaitingObservers* waitingObservers(const Segment* segment);  // null: its document has no history
  std::optional<int> takeUp(Entity* subject);  // the position for it; nothing when it isn't observed any more
  void saveXml(const std::vector<const PassiveRef<Entity>*>& subjects, XmlBulkStream* stream,
               const VisitorContext& context) const;
  Subjects loadXml(const XmlBulkStream* stream, const VisitorContext& context) const;
  void replaceInClone(Subjects loaded);
  int position(Entity* subject) const;  // of the observing entity in the subject's list; -1: none

  mutable std::recursive_mutex m_mutex;
  Subjects m_subjects;
  std::set<PassiveRef<Entity>> m_lostSubjects;  // saved as well
  Entity* const m_pObservingEntity;
  bool m_bPending = false;
  bool m_bOwnHistory = false;
};

// The same for an observer that is no entity. The observer's destructor ends the subscriptions that are left.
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
