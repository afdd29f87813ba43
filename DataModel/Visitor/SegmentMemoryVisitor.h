#pragma once
// The memory that a segment's entities take, with a comma-separated row for each entity and member.
#include "DataModel/Visitor/Visitor.h"

#include <cstdint>
#include <string>
#include <vector>

namespace Qv {
// Each entity counts once. The first call of sizeInMemory or dataTraversed makes the walk. After an error in
// visitorStatus() the results are incomplete.
class SegmentMemoryVisitor : public Visitor {
public:
  SegmentMemoryVisitor(const std::vector<IVisitable*>& visitables, Segment* segment);
  SegmentMemoryVisitor(IVisitable* visitable, Segment* segment);
  explicit SegmentMemoryVisitor(Segment* segment) : Visitor(segment) {}  // starts at the segment's roots
  ~SegmentMemoryVisitor() override = default;

  std::uint32_t sizeInMemory() const;
  std::wstring dataTraversed() const;

private:
  VisitorResult onVisit(NestedMember*, bool) override { return {}; }
  VisitorResult onVisit(Member* member, bool returnPass) override;
  VisitorResult onVisit(MemberSet*, bool) override { return {}; }
  VisitorResult onVisit(Entity* entity, bool returnPass) override;
  void visitOnce() const;
  void addRow(const Segment* segment, const std::vector<std::wstring>& columns);

  std::wstring m_dataTraversed;
  std::uint32_t m_sizeInMemory = 0;
};
}
