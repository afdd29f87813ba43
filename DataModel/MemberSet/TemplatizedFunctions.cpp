/*
 * Finds out how many elements a container field has and forwards work to the callbacks made for
 * its exact type. For size, construction and destruction the count is computed here. The other
 * callbacks get this object and the context instead, so they can ask for it themselves. The count
 * may depend on the context: a count member is looked up in the member set visited last, and an
 * owned pointer is read through the current target.
 */
#include "DataModel/MemberSet/TemplatizedFunctions.h"

#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/Visitor/Visitor.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Objects/Operations.h"

namespace Qv {
NestedTypeInfo::~NestedTypeInfo() {
  // During shutdown the functions are deliberately left undeleted. Otherwise deleting them also
  // destroys their own nested type info, so a container of containers is freed level by level.
  if (OperationContext::isOperationActive(OperationContext::eShutdown)) return;
  delete valueTemplatizedFunctions;
  delete keyTemplatizedFunctions;
}

namespace {
// Returns null if no member set has been visited or it has no member with this id. The member must
// be a std::uint32_t, since its data is cast without a check.
std::uint32_t* countMember(const std::string& id, const VisitorContext& context) {
  const auto* const set = static_cast<MemberSet*>(context.lastVisited(IVisitable::eMemberSet));
  const Member* const count = QV_CHECK(set, "pVisitableAS != NULL") ? set->member(id) : nullptr;
  return QV_CHECK(count, "pCount") ? static_cast<std::uint32_t*>(const_cast<void*>(count->data(context))) : nullptr;
}
}

void TemplatizedFunctions::clearCount(Context context) const {
  if (std::uint32_t* const count = countMember(m_countId, context)) *count = 0;
}

std::uint32_t TemplatizedFunctions::arraySize(Context context) const {
  // A count member takes precedence over both an owned pointer and a fixed size.
  if (!m_countId.empty()) {
    const std::uint32_t* const count = countMember(m_countId, context);
    return count ? *count : 0;
  }
  if (!m_bPrivatePointer) return m_fixedArraySize;
  IVisitable* const visitableAttr = context.currentTarget();
  if (!QV_CHECK(visitableAttr && visitableAttr->type() == IVisitable::eMember,
                "pVisitableAttr->type() == IVisitable::eMember"))
    return 0;
  // The field itself holds the pointer, so this reads it: null means 0 elements, anything else 1.
  return *static_cast<void* const*>(static_cast<Member*>(visitableAttr)->data(context)) ? 1 : 0;
}

std::uint64_t TemplatizedFunctions::templatizedSize(Context context) const {
  return QV_CHECK(m_callbacks.size, "m_size != NULL") ? m_callbacks.size(arraySize(context), variableArray()) : 0;
}

void* TemplatizedFunctions::templatizedConstruct(void* p, Context context) const {
  // Unlike the size callback, this one isn't checked, so it must be set before the call.
  return m_callbacks.construct(p, arraySize(context), variableArray());
}

void TemplatizedFunctions::templatizedDestruct(void* p, Context context) const {
  m_callbacks.destruct(p, arraySize(context), variableArray());
}

std::uint64_t TemplatizedFunctions::templatizedElements(const void* p, Context context) const {
  return m_callbacks.elements(*this, p, context, variableArray());
}

void TemplatizedFunctions::templatizedInstances(const void* p, Context context, Visitor* visitor) const {
  m_callbacks.instances(*this, p, context, variableArray(), visitor);
}

void TemplatizedFunctions::templatizedPair(const void* p, std::pair<void*, void*>& halves, Context context) const {
  m_callbacks.pair(*this, p, halves, context, variableArray());
}

void TemplatizedFunctions::templatizedPopulate(void* p, std::uint64_t count, Context context) const {
  m_callbacks.populate(*this, p, count, context, variableArray());
}

void TemplatizedFunctions::templatizedPostLoad(void* p, Context context) const {
  // An optional step: a type without this callback needs no work here.
  if (m_callbacks.postLoad) m_callbacks.postLoad(*this, p, context, variableArray());
}

void TemplatizedFunctions::templatizedPostProcess(void* p, Context context) const {
  if (m_callbacks.postProcess) m_callbacks.postProcess(*this, p, context, variableArray());
}

void TemplatizedFunctions::visitElement(void* p, std::uint32_t index, Visitor* visitor) const {
  // The element exists only during this call, so a visitor must not keep its address.
  NestedMember element(p, m_nestedTypeInfo.valueMetaType, m_nestedTypeInfo.valueTemplatizedFunctions, false, index,
                       m_nestedTypeInfo.valueAcceptsTarget);
  element.visit(visitor);
}
}
