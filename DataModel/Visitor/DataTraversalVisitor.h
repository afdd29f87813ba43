#pragma once
// Writes a line for each entity, member set and member that it visits, indented by depth. Such texts show whether two
// sets of data are equal.
#include "DataModel/Visitor/Visitor.h"

#include <cstdint>
#include <set>
#include <string>
#include <vector>

namespace Qv {
// Each entity is written once: at the first place where the walk reaches it. An entity that lies very deep inside
// others is written after all others. The first call of dataTraversed() or checksum() makes the walk. After an error in
// visitorStatus(), the results are incomplete.
class DataTraversalVisitor : public Visitor {
public:
  DataTraversalVisitor(const std::vector<IVisitable*>& visitables, Segment* segment);
  DataTraversalVisitor(IVisitable* visitable, Segment* segment);
  explicit DataTraversalVisitor(Segment* segment) : Visitor(segment) {}  // starts at the segment's roots
  DataTraversalVisitor(Segment* segment, const std::set<Entity*>& entitiesToIgnore)
      : Visitor(segment), m_entitiesToIgnore(entitiesToIgnore) {}
  ~DataTraversalVisitor() override = default;

  std::wstring dataTraversed() const { return traversed(); }
  std::uint32_t checksum() const;
  // The spaces at the start of the current line.
  std::wstring indent() const { return std::wstring(m_indentLevel, L' '); }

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
  std::set<Entity*> m_entitiesToIgnore;  // these entities are left out, with everything below them
};
}
