#pragma once
// Loads the entity data of a batch of segments and runs the steps that have to wait until all of it is there.
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/Refs/StrongRef.h"
#include "Platform/Base/Status.h"

#include <memory>
#include <string>
#include <tbb/enumerable_thread_specific.h>
#include <vector>

namespace Qv {
class Entity;
class Segment;
class ValueMetaType;

class SegmentDataLoader {
public:
  // Leaves out transient segments and those that are loaded already.
  SegmentDataLoader(const std::vector<Segment*>& segments, bool multiThreaded);

  // Call this once. After a failure, the segments are as before and can be loaded again.
  void load(Status& status);
  void releaseLoadedData();  // undoes a load when a later step has failed

  // Code that reads an entity or value of the batch registers it here for its hook. Any thread may do so. The hook runs
  // once, however often its object is registered.
  void addEntityCallback(Entity* entity) { m_pending.local().entities.emplace_back(entity); }
  void addValueInstanceCallback(void* value, ValueMetaType* type, Segment* segment) {
    m_pending.local().values.push_back({value, type, segment});
  }
  // Keeps the owner of added values alive until their hooks have run, since nothing else may refer to it yet.
  void keepOwner(Entity* owner) { addOwner(m_pending.local().owners, owner); }
  void addOwnerOfPendingRef(Entity* owner) { addOwner(m_pending.local().ownersOfPendingRefs, owner); }
  // Call this for the owner of values that a conversion may move or delete. After the conversion, the hooks run for the
  // values that the owner has then.
  void addOwnerOfConvertedValues(Entity* owner) { addOwner(m_pending.local().ownersOfConvertedValues, owner); }
  // For a value in a set or map, whose address will change. It is found again through its owner and the member.
  void addValueInstanceCallbackInSetMap(void*, ValueMetaType* type, const PassiveRef<Entity>& owner,
                                        const std::string& memberId) {
    m_pending.local().members.push_back({owner, memberId, type});
  }

  // Calls the hooks of the entities, then those of the values, then those of the values in sets and maps. Hooks may
  // register further objects, so each kind is repeated until none are left. Ends at the first error.
  void processCallbacks(Status& status);

private:
  struct Value {
    void* value;
    ValueMetaType* type;
    Segment* segment;
  };
  struct MemberOfEntity {
    PassiveRef<Entity> owner;
    std::string memberId;
    ValueMetaType* type;
  };
  struct Pending {
    std::vector<StrongRef<Entity>> entities;
    std::vector<Value> values;
    std::vector<MemberOfEntity> members;
    std::vector<StrongRef<Entity>> owners;  // they own the values and members above
    std::vector<StrongRef<Entity>> ownersOfPendingRefs;
    std::vector<StrongRef<Entity>> ownersOfConvertedValues;
  };
  class Attachment;
  static void addOwner(std::vector<StrongRef<Entity>>& owners, Entity* owner) {
    if (owners.empty() || owners.back().target() != owner) owners.emplace_back(owner);
  }
  void loadSegments(Status& status) const;
  static void loadSegment(Segment* segment, Status& status);
  void settleReferences();
  void fireEntitiesRead() const;
  void processSegmentMigrate(Status& status) const;
  template <class Item>
  std::vector<Item> take(std::vector<Item> Pending::*items);
  void processEntities(const std::vector<StrongRef<Entity>>& entities, Status& status) const;
  static void processMember(const MemberOfEntity& member);

  std::vector<Segment*> m_segments;
  const bool m_bMultiThreaded;
  // This uses std::allocator, since the sanitizers don't know the memory of TBB's allocator.
  tbb::enumerable_thread_specific<Pending, std::allocator<Pending>> m_pending;
};
}
