#include "DataModel/Visitor/DataTraversalVisitor.h"

#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/Utility/Checksum.h"
#include "DataModel/entity/Entity.h"

namespace Qv {
DataTraversalVisitor::DataTraversalVisitor(const std::vector<IVisitable*>& visitables, Segment* pSegment)
    : Visitor(visitables) {
  segment(pSegment);
}

DataTraversalVisitor::DataTraversalVisitor(IVisitable* pVisitable, Segment* pSegment) : Visitor(pVisitable) {
  segment(pSegment);
}

const std::wstring& DataTraversalVisitor::traversed() const {
  if (!visited()) const_cast<DataTraversalVisitor*>(this)->visit();
  return m_dataTraversed;
}

std::uint32_t DataTraversalVisitor::checksum() const { return Utility::checksum(traversed()); }

VisitorResult DataTraversalVisitor::leave() {
  --m_indentLevel;
  return {};
}

VisitorResult DataTraversalVisitor::onVisit(Entity* pEntity, bool returnPass) {
  if (returnPass) return leave();
  if (m_entitiesToIgnore.count(pEntity) || visitorContext().hasVisited(Entity::extractIVisitable(pEntity)))
    return VisitorResult::eSkipChildren;
  addLine(pEntity->toString());
  ++m_indentLevel;
  return {};
}

VisitorResult DataTraversalVisitor::onVisit(MemberSet* pSet, bool returnPass) {
  if (returnPass) return leave();
  addLine(pSet->toString());
  ++m_indentLevel;
  return {};
}

VisitorResult DataTraversalVisitor::onVisit(Member* pMember, bool returnPass) {
  if (returnPass) return leave();
  if (!pMember->isSet(Member::eDataTraversal)) return VisitorResult::eSkipChildren;
  if (pMember->isSet(Member::ePersist)) addLine(pMember->toString(visitorContext()));
  ++m_indentLevel;
  return {};
}

VisitorResult DataTraversalVisitor::onVisit(NestedMember* pMember, bool returnPass) {
  if (returnPass) return leave();
  addLine(pMember->toString(visitorContext()));
  ++m_indentLevel;
  return {};
}
}
