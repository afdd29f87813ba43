#pragma once
// Writes a line for each entity, member set and member that it meets, indented by depth, to compare data by.
#include "DataModel/Visitor/Visitor.h"

#include <cstdint>
#include <set>
#include <string>
#include <vector>

namespace Qv {
// Each entity is written once: where it is met first, or after all others when that is very deep inside them. The first
// call of dataTraversed or checksum makes the walk. After an error in visitorStatus() the results are incomplete.
class DataTraversalVisitor : public Visitor {
public:
  DataTraversalVisitor(const std::vector<IVisitable*>& visitables, Segment* segment);
  DataTraversalVisitor(IVisitable* visitable, Segment* segment);
  explicit DataTraversalVisitor(Segment* segment) : Visitor(segment) {}  // from the segment's roots
  DataTraversalVisitor(Segment* segment, const std::set<Entity*>& entitiesToIgnore)
      : Visitor(segment), m_entitiesToIgnore(entitiesToIgnore) {}
  ~DataTraversalVisitor() override = default;

  std::wstring dataTraversed() const { return traversed(); }
  std::uint32_t checksum() const;
  std::wstring indent() const { return std::wstring(m_indentLevel, L' '); }  // before the current line

private:
  VisitorResult onVisit(NestedMember* member, bool returnPass) override;
  VisitorResult onVisit(Member* member, bool returnPass) override;
  VisitorResult onVisit(MemberSet* set, bool returnPass) override;
  VisitorResult onVisit(Entity* entity, bool returnPass) override;

  const std::wstring& traversed() const;
  void addLine(const std::wstring& text) { m_dataTraversed += indent() + text + L"\r\n"; }
  VisitorResult leave();

  std::wstring m_dataTraversed;
  std::uint16_t m_indentLevel = 0;
  std::set<Entity*> m_entitiesToIgnore;  // with everything below them
};
}
