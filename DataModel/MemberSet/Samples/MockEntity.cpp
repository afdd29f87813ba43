/*
 * Implements an entity class without data: both ordinary constructors request a member set, and
 * the initializer adds nothing to it, so the set gets no members from this class.
 */
#include "DataModel/MemberSet/Samples/MockEntity.h"

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(MockEntity, Entity, "ADDINID", "A49700A3-5156-442D-A93E-FDB5E9EC0C75", 0)

StrongRefCreator<MockEntity> MockEntity::make(Segment* segment) { return created(new MockEntity(segment)); }

MockEntity::MockEntity(Segment* segment) : Entity(segment) { initializeMemberSetIfNeeded(); }
MockEntity::MockEntity(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }

void MockEntity::initializeMemberSet(std::uint32_t, MemberSet*) {}
MemberSet* MockEntity::memberSet() const { return s_metaType()->memberSet(); }
}
