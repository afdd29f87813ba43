#include "DataModel/MemberSet/Samples/MockEntity.h"

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(MockEntity, Entity, "ADDINID", "A49700A3-5156-442D-A93E-FDB5E9EC0C75", 0)

StrongRefCreator<MockEntity> MockEntity::make(Segment* pSegment) { return created(new MockEntity(pSegment)); }

MockEntity::MockEntity(Segment* pSegment) : Entity(pSegment) { initializeMemberSetIfNeeded(); }
MockEntity::MockEntity(Segment* pSegment, uint64 id) : Entity(pSegment, id) { initializeMemberSetIfNeeded(); }

void MockEntity::initializeMemberSet(std::uint32_t, MemberSet*) {}
MemberSet* MockEntity::memberSet() const { return staticMetaType()->memberSet(); }
}
