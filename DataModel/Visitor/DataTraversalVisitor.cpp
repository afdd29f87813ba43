/*
 * Builds the text in a single walk from the top down: a node adds its line and raises the indent
 * level, its children follow, and the return pass lowers the level through leave(). A node that
 * returns eSkipChildren gets no return pass, so it must leave the level as it was. The checksum is
 * computed from the finished text, so any change to a line or its indent changes the input of the
 * checksum.
 */
#include "DataModel/Visitor/DataTraversalVisitor.h"

#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/Utility/Checksum.h"
#include "DataModel/entity/Entity.h"

namespace Qv {
DataTraversalVisitor::DataTraversalVisitor(const std::vector<IVisitable*>& visitables, Segment* ownSegment)
    : Visitor(visitables) {
  segment(ownSegment);
}

DataTraversalVisitor::DataTraversalVisitor(IVisitable* visitable, Segment* ownSegment) : Visitor(visitable) {
  segment(ownSegment);
}

const std::wstring& DataTraversalVisitor::traversed() const {
  // The accessors are const but start the walk on demand, hence the cast.
  if (!visited()) const_cast<DataTraversalVisitor*>(this)->visit();
  return m_dataTraversed;
}

std::uint32_t DataTraversalVisitor::checksum() const { return Utility::checksum(traversed()); }

VisitorResult DataTraversalVisitor::leave() {
  --m_indentLevel;
  return {};
}

VisitorResult DataTraversalVisitor::onVisit(Entity* entity, bool returnPass) {
  if (returnPass) return leave();
  if (m_entitiesToIgnore.count(entity) || !entersNow(entity)) return VisitorResult::eSkipChildren;
  addLine(entity->toString());
  ++m_indentLevel;
  return {};
}

VisitorResult DataTraversalVisitor::onVisit(MemberSet* set, bool returnPass) {
  if (returnPass) return leave();
  addLine(set->toString());
  ++m_indentLevel;
  return {};
}

VisitorResult DataTraversalVisitor::onVisit(Member* member, bool returnPass) {
  if (returnPass) return leave();
  if (!member->isSet(Member::eDataTraversal)) return VisitorResult::eSkipChildren;
  // A member that is not persisted writes no line but still counts as a level: at level 2, its
  // children begin with three spaces and no line stands above them at two.
  if (member->isSet(Member::ePersist)) addLine(member->toString(visitorContext()));
  ++m_indentLevel;
  return {};
}

VisitorResult DataTraversalVisitor::onVisit(NestedMember* member, bool returnPass) {
  if (returnPass) return leave();
  addLine(member->toString(visitorContext()));
  ++m_indentLevel;
  return {};
}
}
