/*
 * Hands one element or pair half to a visitor, and leaves its text and children to its meta type,
 * which gets the raw data pointer along with the context.
 */
#include "DataModel/MemberSet/NestedMember.h"

#include "DataModel/MemberSet/CollectionMetaTypes.h"
#include "DataModel/Visitor/Visitor.h"
#include "Platform/Base/Text.h"

namespace Qv {
void NestedMember::visit(Visitor* visitor) {
  // Without a meta type, even a visitor that visits directly gets the node itself.
  if (visitor->visitsDirectly() && m_pMeta)
    visitor->visitDirectly(this, m_pData, m_pMeta, !CollectionMetaTypeBase::isWhole(m_pMeta, m_pTemplatizedFunctions));
  else
    visitor->visit(this);
}

std::wstring NestedMember::toString() const {
  return formatText(L"Nested Member has meta: %1% has templatized functions: %2%", m_pMeta ? 1 : 0,
                    m_pTemplatizedFunctions ? 1 : 0);
}

std::wstring NestedMember::toString(const VisitorContext& context) const {
  return m_pMeta ? formatText(L"Nested Member %1%", m_pMeta->toString(m_pData, context)) : toString();
}

VisitorResult NestedMember::accept(Visitor* visitor, bool returnPass) { return visitor->visit(this, returnPass); }

void NestedMember::visitChildren(Visitor* visitor, const VisitorContext& context) {
  // Without a meta type the node is a leaf.
  if (m_pMeta) m_pMeta->visitChildren(m_pData, visitor, context);
}
}
