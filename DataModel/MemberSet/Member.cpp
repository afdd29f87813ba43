#include "DataModel/MemberSet/Member.h"

#include "DataModel/MemberSet/MemberMetaType.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MemberSet/PersistenceTrace.h"
#include "DataModel/Visitor/Visitor.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/Operations.h"

namespace Qv {
Member* Member::make(MemberSet* pSet, const std::string& id, const std::string& scriptId, std::uint64_t offsetToData,
                     const char* typeName, MemberMetaType* pMeta, TemplatizedFunctions* pFunctions,
                     std::uint64_t offsetToImpl) {
  auto* const pMember = new Member;
  pMember->m_pMemberSet = pSet;
  pMember->m_id = id;
  pMember->m_scriptId = scriptId;
  pMember->m_offsetToData = offsetToData;
  pMember->m_debugTypename = typeName ? typeName : "";
  pMember->m_pMeta = pMeta;
  pMember->m_pTemplatizedFunctions = pFunctions;
  pMember->m_offsetToImpl = offsetToImpl;
  return pMember;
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
  void* const pKnown = context.currentAddress(this);
  return pKnown ? pKnown : findAddress(context);
}

void* Member::findAddress(const VisitorContext& context) const {
  void* const pHolder = m_pMemberSet->holderAddress(context);
  return pHolder ? m_pMemberSet->memberData(this, pHolder) : nullptr;
}

std::wstring Member::toString() const {
  return formatText(L"Member id: %1% typename: %2% has meta: %3%", ToIString(m_id), ToIString(m_debugTypename),
                    m_pMeta ? 1 : 0);
}

std::wstring Member::toString(const VisitorContext& context) const {
  return m_pMeta ? formatText(L"Member id: %1% %2%", ToIString(m_id), m_pMeta->toString(data(context), context))
                 : toString();
}

VisitorResult Member::accept(Visitor* pVisitor, bool returnPass) {
  const VisitorContext& context = pVisitor->visitorContext();
  if (!returnPass) {
    context.pushRealAddress(this, findAddress(context));
    tracePersistence(context, *this);
  }
  const VisitorResult result = pVisitor->visit(this, returnPass);
  // Without children there is no way back up on which to take the address away.
  if (returnPass || result.isSet(VisitorResult::eSkipChildren)) context.popRealAddress(this);
  return result;
}

void Member::visitChildren(Visitor* pVisitor, const VisitorContext& context) {
  if (m_pMeta) m_pMeta->visitChildren(realAddress(context), pVisitor, context);
}
}
