#pragma once
// Finding an entity again when its document has been reloaded, or opened in another version or context.
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/entity/Entity.h"

#include <boost/uuid/uuid.hpp>
#include <optional>
#include <tuple>

namespace Qv::Utility {
// Names an entity by document, asset, segment, id and class, so it can be compared and refreshed after the object has
// been freed. Empty values equal each other and come first.
class EntityAcrossVersions {
public:
  EntityAcrossVersions(const PassiveRef<Entity>& ref) : EntityAcrossVersions(ref.getTarget()) {}
  EntityAcrossVersions(const Entity* entity);  // empty for null

  // The object that it was made from or last refreshed to. It is not kept alive, and must not be used after a reload.
  const Entity* entity() const { return m_pEntity; }
  // Moves to the same entity in the given segment. False, and no change, when that has none.
  bool refresh(Segment* segment) const;
  bool operator==(const EntityAcrossVersions& other) const { return m_identity == other.m_identity; }
  bool operator<(const EntityAcrossVersions& other) const { return m_identity < other.m_identity; }

private:
  mutable const Entity* m_pEntity;
  // The document's identifier, the asset's guid, the segment's id, the entity's id and the address of its meta type.
  std::tuple<boost::uuids::uuid, boost::uuids::uuid, unsigned int, uint64, std::uintptr_t> m_identity{};
};

// False when the asset is no version of the one that holds the reference's target. Otherwise the match becomes the
// asset's entity of the same segment, id and class, and stays as it was when there is none. Nothing is loaded.
bool matchEntityInAsset(const PassiveRef<Entity>& ref, const Asset* asset, StrongRef<Entity>& match, bool& sameAsset);
// The segment of a loaded target; for a pending reference, the segment of the asset that it names, or null.
Segment* findNewSegment(const PassiveRef<Entity>& ref, const Asset* asset);
// Makes the reference pending: it then describes its target as the source segment would store it. A reference into the
// source's own document can't be loaded any more; only matchEntityInAsset finds its target.
void passivatePassiveRef(PassiveRef<Entity>& ref, Segment* source);
bool isEntityLoaded(PassiveRef<Entity> ref);                                    // false also for the id 0
std::optional<boost::uuids::uuid> getAssetGuid(const PassiveRef<Entity>& ref);  // without loading the target
}
