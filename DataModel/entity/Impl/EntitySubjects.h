#pragma once
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/entity/Entity.h"

#include <map>
#include <mutex>
#include <set>
#include <tbb/spin_mutex.h>

namespace Qv {
class INonTxdEntityObserver;
class XmlBulkStream;

// The entities that an entity observes, each with the observer's position in its list. Saved with the observer; the
// subscriptions are made again after loading.
//   subjects = n u32, (passiveRef, [clone: replaced bool, ends the item when true], [V>=1 or clone: index i32]){n}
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

private:
  using Subjects = std::map<PassiveRef<Entity>, int>;
  void saveXml(const std::vector<const PassiveRef<Entity>*>& subjects, XmlBulkStream* stream,
               const VisitorContext& context) const;
  Subjects loadXml(const XmlBulkStream* stream, const VisitorContext& context) const;
  void replaceInClone(Subjects loaded);
  int position(Entity* subject) const;  // of the observing entity in the subject's list; -1: none

  mutable std::recursive_mutex m_mutex;
  Subjects m_subjects;
  Entity* const m_pObservingEntity;
  bool m_bPending = false;
};

// The same for an observer that is no entity: its destructor ends what is left.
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
