#pragma once
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/IEntityObserver.h"

#include <atomic>
#include <memory>
#include <unordered_map>
#include <vector>

namespace Qv {
class RecordStream;

// An observer's side of its subscriptions: its position in each list. Locked after the list's lock word.
class IEntityObserver::Impl {
public:
  bool add(EntityObservers* list, unsigned int position);  // false: it is in that list already
  void move(EntityObservers* list, unsigned int position);
  int position(EntityObservers* list) const;  // -1: it is not in that list
  int remove(EntityObservers* list);          // the position that it had
  EntityObservers* anyList() const;           // null: none

private:
  unsigned int* find(EntityObservers* list) const;

  mutable LockWord m_lock;
  EntityObservers* m_pList = nullptr;  // Most observers have one subject.
  mutable unsigned int m_position = 0;
  std::unique_ptr<std::unordered_map<EntityObservers*, unsigned int>> m_pMoreLists;
};

// The observers of one entity, told in the order of their positions. An observer that leaves makes a gap, which is
// null. Gaps are closed when several positions are read or half of the list is gaps. While a notification or a backup
// counts positions, they stay. No lock is held while an observer is called.
class EntityObservers {
public:
  EntityObservers();
  ~EntityObservers();
  EntityObservers(const EntityObservers&) = delete;
  EntityObservers& operator=(const EntityObservers&) = delete;

  // Adds the observer at the position, in front of the one that stands there, or at the end for -1. Then `position` is
  // where the observer stands.
  void add(IEntityObserver* observer, int& position);
  // Adds observers with the positions that a file has for them, in ascending order. These only order the observers,
  // so a damaged one takes no memory.
  void addStored(const std::vector<std::pair<int, IEntityObserver*>>& stored);
  bool remove(IEntityObserver* observer);  // false: it was not there

  int position(IEntityObserver* observer) const;  // -1: it is not there
  bool isEmpty() const { return !firstObserver(); }
  bool contains(IEntityObserver* observer) const;
  IEntityObserver* observer(unsigned int index) const;
  IEntityObserver* firstObserver() const;  // the first that is no gap
  unsigned int observers() const;          // gaps included
  void collectObservers(std::vector<IEntityObserver*>& observers) const;
  bool isNotifying() const { return m_countNotifying.load(std::memory_order_relaxed) > 0; }
  std::wstring toString() const { return {}; }

  void notifyPreChange(Entity* entity, DataChange::ETransact transact, const DataChange::EChangeType& type,
                       DataChange* details);
  void notifyPostChange(Entity* entity, DataChange::ETransact transact, const DataChange::EChangeType& type,
                        DataChange* details);
  static void tellPreDeletion(IEntityObserver* observer, Entity* entity, DataChange::ETransact transact);

  // Undo, redo and abort restore exactly the observers that are entities of the same asset. All others stay:
  // EntitySubjects.h tells how those of other assets are recorded.
  //   list = n u32, (isEntity bool, [isEntity: passiveRef]){n}
  void removeEntities(Entity* entity) { replace(entity, {}); }
  void save(IWriteStreamBase* stream, const VisitorContext& context) const;
  void load(const IReadStreamBase* stream, Entity* entity, const VisitorContext& context);
  // An observer that dies in a replay, without a record that it unsubscribes, is subscribed again when another replay
  // brings it back.
  void expect(const Entity* observer);
  bool isExpecting() const { return !m_expected.empty(); }
  void subscribeExpected(Entity* entity);

private:
  using Handler = void (IEntityObserver::*)(StrongRef<Entity>, DataChange::ETransact, const DataChange::EChangeType&,
                                            DataChange*);
  void notify(Handler handler, Entity* entity, DataChange::ETransact transact, const DataChange::EChangeType& type,
              DataChange* details);
  // These are called under the writer's lock.
  void closeGaps() const;                // for those who have passed the gate of a backup (AutoSaveGate.h)
  void closeGapsUnlessBackedUp() const;  // for all others
  // An observer learns its new position only when somebody asks for one: many may come or go at the front in turn.
  void observersMove(std::size_t from) const;
  void tellPositions() const;
  int placeOf(IEntityObserver* observer) const;  // its position once those gaps are closed that may be
  void saveObservers(IWriteStreamBase* stream, const VisitorContext& context) const;
  void replace(Entity* entity, const std::vector<IEntityObserver*>& entityObservers);

  mutable LockWord m_lock;
  mutable std::vector<IEntityObserver*> m_observers;
  mutable unsigned int m_nLeft = 0;                     // observers that have left since the gaps were closed
  mutable unsigned int m_nFirst = 0;                    // there are only gaps before this position
  mutable bool m_bAskedSinceLeft = false;               // for a position, since the last one has left
  std::vector<std::pair<Segment*, uint64>> m_expected;  // ids of observers; saved behind the others
  // Each change of the entity saves the list, so the record of a long one is kept until the list changes.
  mutable std::unique_ptr<RecordStream> m_pRecord;
  std::atomic<int> m_countNotifying = 0;
  static constexpr unsigned int none = -1;
  mutable unsigned int m_nMoved = none;  // from this position on, observers may not know theirs
};
}
