#include "DataModel/Refs/WrongTargetRemover.h"

#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/MemberSet/RefMetaTypes.h"
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/BugAlert.h"

namespace Qv {
namespace {
void clearIfWrong(const MemberMetaType* meta, void* data, TargetTest acceptsTarget) {
  if (meta != PassiveRefMetaType::get() || !acceptsTarget) return;
  auto& ref = *static_cast<PassiveRefBase*>(data);
  if (ref && !QV_CHECK(acceptsTarget(ref.getTarget()), "isTargetFitting")) ref.setNull();
}
}

WrongTargetRemover::WrongTargetRemover(Entity* owner) : Visitor(Entity::extractIVisitable(owner)) {
  segment(owner->segment());
  followStrongRefs(false);
}

VisitorResult WrongTargetRemover::onVisit(NestedMember* member, bool returnPass) {
  if (!returnPass) clearIfWrong(member->meta(), member->data(), member->targetTest());
  return {};
}

VisitorResult WrongTargetRemover::onVisit(Member* member, bool returnPass) {
  if (!returnPass) clearIfWrong(member->meta(), member->realAddress(visitorContext()), member->targetTest());
  return {};
}
}
