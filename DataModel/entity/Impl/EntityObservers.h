#pragma once
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/IEntityObserver.h"

#include <atomic>
#include <memory>
#include <unordered_set>
#include <vector>

namespace Qv {
class RecordStream;

// An observer's side of its subscriptions. Locked after the list's lock word.
class IEntityObserver::Impl {
public:
  LockWord lock;
  std::unordered_set<EntityObservers*> lists;
};

// The observers of one entity, told in the order of their positions. Null is a gap: an observer that leaves while a
// notification runs must not move the others. No lock is held while an observer is called.
class EntityObservers {
public:
  EntityObservers();
  ~EntityObservers();
  EntityObservers(const EntityObservers&) = delete;
  EntityObservers& operator=(const EntityObservers&) = delete;

  // At the position, in front of who stands there; -1: at the end. Answers where the observer stands now.
  void add(IEntityObserver* pObserver, int& indexInObserverVec);
  bool remove(IEntityObserver* pObserver, bool bCompressVector);    // null: compresses the gaps
  void update(int indexInObserverVec, IEntityObserver* pObserver);  // instead of who stands there
  void forget(IEntityObserver* pObserver);                          // it is being destroyed
  bool compressGaps(bool bCompress);                                // whether there were any

  bool contains(IEntityObserver* pObserver) const;
  IEntityObserver* observer(unsigned int index) const;
  IEntityObserver* firstObserver() const;  // the first that is no gap
  unsigned int observers() const;          // gaps included
  void collectObservers(std::vector<IEntityObserver*>& observers) const;
  bool isNotifying() const { return m_countNotifying.load(std::memory_order_relaxed) > 0; }
  std::wstring toString() const { return {}; }

  void notifyPreChange(Entity* pEntity, DataChange::ETransact transact, const DataChange::EChangeType& type,
                       DataChange* pDetails);
  void notifyPostChange(Entity* pEntity, DataChange::ETransact transact, const DataChange::EChangeType& type,
                        DataChange* pDetails);
  static void tellPreDeletion(IEntityObserver* pObserver, Entity* pEntity, DataChange::ETransact transact) {
    pObserver->onObservedEntityPreDeletion(pEntity, transact);
  }

  // Undo, redo and abort restore exactly the observers that are entities; all others stay.
  //   list = n u32, (isEntity bool, [isEntity: passiveRef]){n}
  void clear(Entity* pEntity, bool keepNonTransacted);
  void save(IWriteStreamBase* pStream, const VisitorContext& context) const;
  void load(const IReadStreamBase* pStream, Entity* pEntity, const VisitorContext& context);
  // An observer that dies in a replay, without a record that it unsubscribes, is subscribed again when another replay
  // brings it back.
  void expect(const Entity* pObserver);
  bool isExpecting() const { return !m_expected.empty(); }
  void subscribeExpected(Entity* pEntity);

private:
  using Handler = void (IEntityObserver::*)(StrongRef<Entity>, DataChange::ETransact, const DataChange::EChangeType&,
                                            DataChange*);
  void notify(Handler handler, Entity* pEntity, DataChange::ETransact transact, const DataChange::EChangeType& type,
              DataChange* pDetails);
  static bool link(EntityObservers* pList, IEntityObserver* pObserver);  // false: it is subscribed already
  static bool unlink(EntityObservers* pList, IEntityObserver* pObserver);
  void saveObservers(IWriteStreamBase* pStream, const VisitorContext& context) const;
  void replace(Entity* pEntity, const std::vector<IEntityObserver*>& entityObservers);

  mutable LockWord m_lock;
  std::vector<IEntityObserver*> m_observers;
  std::vector<std::pair<Segment*, uint64>> m_expected;  // ids of observers; saved behind the others
  mutable std::unique_ptr<RecordStream>
      m_pRecord;  // of a long list, until it changes: each change of the entity saves it
  std::atomic<int> m_countNotifying = 0;
};
}
