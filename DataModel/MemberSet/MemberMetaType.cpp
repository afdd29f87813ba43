#include "DataModel/MemberSet/MemberMetaType.h"

#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/Visitor/VisitorContext.h"
#include "Platform/Base/BugAlert.h"

namespace Qv {
MemberMetaType* MemberMetaType::find(const UniqueString* pIdentifier) {
  return static_cast<MemberMetaType*>(MetaTypeMgr::get()->metaType(pIdentifier));
}

std::tuple<bool, Member*, NestedMember*> MemberMetaType::currentTarget(const VisitorContext& context) {
  IVisitable* const pTarget = context.currentTarget();
  const std::uint32_t type = pTarget ? pTarget->type() : 0u;
  if (type == IVisitable::eMember) return {true, static_cast<Member*>(pTarget), nullptr};
  if (type == IVisitable::eNestedMember) return {false, nullptr, static_cast<NestedMember*>(pTarget)};
  QV_CHECK(false);
  return {true, nullptr, nullptr};
}

TemplatizedFunctions* MemberMetaType::currentTemplatizedFunctions(const VisitorContext& context) {
  IVisitable* const pCurrentTarget = context.currentTarget();
  if (!QV_CHECK(pCurrentTarget)) return nullptr;
  TemplatizedFunctions* const res = pCurrentTarget->templatizedFunctions();
  QV_CHECK(res);
  return res;
}
}
