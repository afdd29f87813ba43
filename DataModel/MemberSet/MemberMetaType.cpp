#include "DataModel/MemberSet/MemberMetaType.h"

#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/Visitor/VisitorContext.h"
#include "Platform/Base/BugAlert.h"

namespace Qv {
MemberMetaType* MemberMetaType::find(const UniqueString* identifier) {
  return static_cast<MemberMetaType*>(MetaTypeMgr::get()->metaType(identifier));
}

std::tuple<bool, Member*, NestedMember*> MemberMetaType::currentTarget(const VisitorContext& context) {
  IVisitable* const target = context.currentTarget();
  const std::uint32_t type = target ? target->type() : 0u;
  if (type == IVisitable::eMember) return {true, static_cast<Member*>(target), nullptr};
  if (type == IVisitable::eNestedMember) return {false, nullptr, static_cast<NestedMember*>(target)};
  QV_CHECK(false);
  return {true, nullptr, nullptr};
}

TemplatizedFunctions* MemberMetaType::currentTemplatizedFunctions(const VisitorContext& context) {
  IVisitable* const currentTarget = context.currentTarget();
  if (!QV_CHECK(currentTarget, "pCurrentTarget")) return nullptr;
  TemplatizedFunctions* const res = currentTarget->templatizedFunctions();
  QV_CHECK(res);
  return res;
}
}
