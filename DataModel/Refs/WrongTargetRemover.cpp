/*
 * Visits the members of one entity and sets passive references to null when the member's test
 * refuses their target. Clearing happens on the way in and sorting on the way back, so a
 * collection is sorted after the references inside it have been cleared.
 */
#include "DataModel/Refs/WrongTargetRemover.h"

#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/MemberSet/RefMetaTypes.h"
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/BugAlert.h"

namespace Qv {
WrongTargetRemover::WrongTargetRemover(Entity* owner) : Visitor(Entity::extractIVisitable(owner)) {
  segment(owner->segment());
  followStrongRefs(false);
}

void WrongTargetRemover::clearIfWrong(const MemberMetaType* meta, void* data, TargetTest acceptsTarget) {
  if (meta != PassiveRefMetaType::get() || !acceptsTarget) return;
  auto& ref = *static_cast<PassiveRefBase*>(data);
  // A null reference passes. A target that the test refuses raises the alert and goes on to be
  // cleared.
  if (!ref || QV_CHECK(acceptsTarget(ref.getTarget()), "isTargetFitting")) return;
  ref.setNull();
  m_bCleared = true;
}

// Sorts the set or map again after a key has become null, which changes the key's place.
void WrongTargetRemover::sortAgain(MemberMetaType* meta, void* data) const {
  // The flag is not set back, so collections left after the first clearing are sorted again too,
  // which costs time but keeps their order.
  if (m_bCleared && meta && meta->isCollection()) meta->postProcess(data, visitorContext());
}

VisitorResult WrongTargetRemover::onVisit(NestedMember* member, bool returnPass) {
  if (returnPass)
    sortAgain(member->meta(), member->data());
  else
    clearIfWrong(member->meta(), member->data(), member->targetTest());
  return {};
}

VisitorResult WrongTargetRemover::onVisit(Member* member, bool returnPass) {
  void* const data = member->realAddress(visitorContext());
  if (returnPass)
    sortAgain(member->meta(), data);
  else
    clearIfWrong(member->meta(), data, member->targetTest());
  return {};
}
}
