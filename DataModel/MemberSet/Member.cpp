#include "DataModel/MemberSet/Member.h"

#include "DataModel/MemberSet/MemberMetaType.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MemberSet/PersistenceTrace.h"
#include "DataModel/Visitor/Visitor.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/Operations.h"

namespace Qv {
Member* Member::make(MemberSet* set, const std::string& id, const std::string& scriptId, std::uint64_t offsetToData,
                     const char* typeName, MemberMetaType* meta, TemplatizedFunctions* functions,
                     std::uint64_t offsetToImpl) {
  auto* const member = new Member;
  member->m_pMemberSet = set;
  member->m_id = id;
  member->m_scriptId = scriptId;
  member->m_offsetToData = offsetToData;
  member->m_debugTypename = typeName ? typeName : "";
  member->m_pMeta = meta;
  member->m_pTemplatizedFunctions = functions;
  member->m_offsetToImpl = offsetToImpl;
  return member;
}

Member::~Member() {
  if (!OperationContext::isOperationActive(OperationContext::eShutdown)) delete m_pTemplatizedFunctions;
}

void Member::set(std::uint32_t bits) {
  m_options |= bits;
  m_pMemberSet->m_bReady = false;
}

void Member::clear(std::uint32_t bits) {
  m_options &= ~bits;
  m_pMemberSet->m_bReady = false;
}

void* Member::realAddress(const VisitorContext& context) const {
  void* const known = context.currentAddress(this);
  return known ? known : findAddress(context);
}

void* Member::findAddress(const VisitorContext& context) const {
  void* const holder = m_pMemberSet->holderAddress(context);
  return holder ? m_pMemberSet->memberData(this, holder) : nullptr;
}

std::wstring Member::toString() const {
  return formatText(L"Member id: %1% typename: %2% has meta: %3%", ToIString(m_id), ToIString(m_debugTypename),
                    m_pMeta ? 1 : 0);
}

std::wstring Member::toString(const VisitorContext& context) const {
  return m_pMeta ? formatText(L"Member id: %1% %2%", ToIString(m_id), m_pMeta->toString(data(context), context))
                 : toString();
}

VisitorResult Member::accept(Visitor* visitor, bool returnPass) {
  const VisitorContext& context = visitor->visitorContext();
  if (!returnPass) {
    context.pushRealAddress(this, findAddress(context));
    tracePersistence(context, *this);
  }
  const VisitorResult result = visitor->visit(this, returnPass);
  // When the children are skipped, the visitor doesn't come back to this node. So the address is removed here.
  if (returnPass || result.isSet(VisitorResult::eSkipChildren)) context.popRealAddress(this);
  return result;
}

void Member::visitChildren(Visitor* visitor, const VisitorContext& context) {
  if (m_pMeta) m_pMeta->visitChildren(realAddress(context), visitor, context);
}
}
