#pragma once
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/IEntityObserver.h"

#include <atomic>
#include <memory>
#include <unordered_map>
#include <vector>

namespace Qv {
class RecordStream;

// The observer's record of its subscriptions: its position in the list of each subject. Lock the list before m_lock.
class IEntityObserver::Impl {
public:
  bool add(EntityObservers* list, unsigned int position);  // false when the observer is in that list already
  void move(EntityObservers* list, unsigned int position);
  int position(EntityObservers* list) const;  // -1 when the observer is not in that list
  int remove(EntityObservers* list);          // returns the former position
  EntityObservers* anyList() const;           // null when the observer has no subscriptions

private:
  unsigned int* find(EntityObservers* list) const;

  mutable LockWord m_lock;
  EntityObservers* m_pList = nullptr;  // most observers have only one subject
  mutable unsigned int m_position = 0;
  std::unique_ptr<std::unordered_map<EntityObservers*, unsigned int>> m_pMoreLists;
};

// The observers of one entity, which are called in the order of their positions. When an observer leaves, its position
// becomes a gap, which is null. Gaps are removed when several positions are read, or when half of the list consists of
// gaps. They stay while a notification or a backup counts positions. No lock is held while an observer is called.
class EntityObservers {
public:
  EntityObservers();
  ~EntityObservers();
  EntityObservers(const EntityObservers&) = delete;
  EntityObservers& operator=(const EntityObservers&) = delete;

  // Inserts the observer at the position, or at the end for -1. Afterwards `position` is the observer's real position.
  void add(IEntityObserver* observer, int& position);
  // Adds observers with the positions that are stored in a file, in ascending order. The positions only decide the
  // order. So a damaged position can't use up the memory.
  void addStored(const std::vector<std::pair<int, IEntityObserver*>>& stored);
  bool remove(IEntityObserver* observer);  // false when the observer wasn't in the list

  int position(IEntityObserver* observer) const;  // -1 when the observer isn't in the list
  bool isEmpty() const { return !firstObserver(); }
  bool contains(IEntityObserver* observer) const;
  IEntityObserver* observer(unsigned int index) const;
  IEntityObserver* firstObserver() const;  // the first observer, after any gaps
  unsigned int observers() const;          // the number of positions, including gaps
  void collectObservers(std::vector<IEntityObserver*>& observers) const;
  bool isNotifying() const { return m_countNotifying.load(std::memory_order_relaxed) > 0; }
  std::wstring toString() const { return {}; }

  void notifyPreChange(Entity* entity, DataChange::ETransact transact, const DataChange::EChangeType& type,
                       DataChange* details);
  void notifyPostChange(Entity* entity, DataChange::ETransact transact, const DataChange::EChangeType& type,
                        DataChange* details);
  static void tellPreDeletion(IEntityObserver* observer, Entity* entity, DataChange::ETransact transact);

  // Undo, redo and abort restore exactly the observers that are entities of the same asset. All others stay. Observers
  // in other assets are recorded by EntitySubjects.
  //   list = n u32, (isEntity bool, [isEntity: passiveRef]){n}
  void removeEntities(Entity* entity) { replace(entity, {}); }
  void save(IWriteStreamBase* stream, const VisitorContext& context) const;
  void load(const IReadStreamBase* stream, Entity* entity, const VisitorContext& context);
  // If an observer was destroyed in a replay without a record that it has unsubscribed, it is expected to come back.
  // When another replay brings it back, it is subscribed again.
  void expect(const Entity* observer);
  bool isExpecting() const { return !m_expected.empty(); }
  void subscribeExpected(Entity* entity);

private:
  using Handler = void (IEntityObserver::*)(StrongRef<Entity>, DataChange::ETransact, const DataChange::EChangeType&,
                                            DataChange*);
  void notify(Handler handler, Entity* entity, DataChange::ETransact transact, const DataChange::EChangeType& type,
              DataChange* details);
  // The caller of these functions must hold the lock as a writer.
  void closeGaps() const;                // for callers that have called AutoSaveGate::pass()
  void closeGapsUnlessBackedUp() const;  // for all other callers
  // After a change, observers learn their new positions only when somebody asks for a position. Otherwise it would take
  // long when many observers come and go at the front.
  void observersMove(std::size_t from) const;
  void tellPositions() const;
  // The observer's position without the gaps, if these may be removed now.
  int placeOf(IEntityObserver* observer) const;
  void saveObservers(IWriteStreamBase* stream, const VisitorContext& context) const;
  void replace(Entity* entity, const std::vector<IEntityObserver*>& entityObservers);

  mutable LockWord m_lock;
  mutable std::vector<IEntityObserver*> m_observers;
  mutable unsigned int m_nLeft = 0;        // the number of observers that have left since the gaps were last removed
  mutable unsigned int m_nFirst = 0;       // all positions before this one are gaps
  mutable bool m_bAskedSinceLeft = false;  // true when somebody has asked for a position since the last observer left
  // The ids of the expected observers. They are saved after the others.
  std::vector<std::pair<Segment*, uint64>> m_expected;
  // The list is recorded with each change of the entity. So the record of a long list is kept until the list changes.
  mutable std::unique_ptr<RecordStream> m_pRecord;
  std::atomic<int> m_countNotifying = 0;
  static constexpr unsigned int none = -1;
  mutable unsigned int m_nMoved = none;  // from this position on, observers may not know their position
};
}
