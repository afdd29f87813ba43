#pragma once
// Finds an entity again when its document was reloaded, or was opened in another version or context.
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/entity/Entity.h"

#include <boost/uuid/uuid.hpp>
#include <optional>
#include <tuple>

namespace Qv::Utility {
// Names an entity by document, asset, segment, id and class. So it can be compared, and find its entity again, after
// the object has been freed. All empty values are equal, and come first.
class EntityAcrossVersions {
public:
  EntityAcrossVersions(const PassiveRef<Entity>& ref) : EntityAcrossVersions(ref.getTarget()) {}
  EntityAcrossVersions(const Entity* entity);  // empty for null

  // The object from which this was made, or which refresh() has found last. It is not kept alive, and must not be used
  // after a reload.
  const Entity* entity() const { return m_pEntity; }
  // Finds the same entity in the given segment. False when there is none; then nothing changes.
  bool refresh(Segment* segment) const;
  bool operator==(const EntityAcrossVersions& other) const { return m_identity == other.m_identity; }
  bool operator<(const EntityAcrossVersions& other) const { return m_identity < other.m_identity; }

private:
  mutable const Entity* m_pEntity;
  // The document's identifier, the asset's guid, the segment's id, the entity's id and the address of its meta type.
  std::tuple<boost::uuids::uuid, boost::uuids::uuid, unsigned int, uint64, std::uintptr_t> m_identity{};
};

// Looks in the asset for the entity to which the reference leads, by segment, id and class, and puts it into `match`.
// If there is none, `match` stays as it was. False when the asset is no version of the target's asset. Nothing is
// loaded.
bool matchEntityInAsset(const PassiveRef<Entity>& ref, const Asset* asset, StrongRef<Entity>& match, bool& sameAsset);
// The segment of the target. While the target isn't loaded, this is the segment in `asset` that the reference names, or
// null.
Segment* findNewSegment(const PassiveRef<Entity>& ref, const Asset* asset);
// Makes the reference pending, so that it describes its target as the source segment would store it. If the target is
// in the source's own document, loadTarget can't load it any more, and only matchEntityInAsset finds it.
void passivatePassiveRef(PassiveRef<Entity>& ref, Segment* source);
bool isEntityLoaded(PassiveRef<Entity> ref);                                    // false also for the id 0
std::optional<boost::uuids::uuid> getAssetGuid(const PassiveRef<Entity>& ref);  // without loading the target
}
