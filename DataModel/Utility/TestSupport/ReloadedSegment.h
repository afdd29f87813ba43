#pragma once
// What a test reads back of a segment: its streams go to a file and from there into the segment of a new document.
#include "DataModel/Utility/TestSupport/SegmentFinder.h"

namespace Qv {
class ReloadedSegment {
public:
  // Failures show in what the segment holds. The file stays.
  ReloadedSegment(Segment* segment, const std::wstring& path, bool binary);
  Segment* segment() const { return m_finder.primarySegment(); }

private:
  const SegmentFinder m_finder;
};
}
