#pragma once
// Writes a segment's streams to a file, and reads them from there into the segment of a new document, for a test to
// compare.
#include "DataModel/Utility/TestSupport/SegmentFinder.h"

namespace Qv {
class ReloadedSegment {
public:
  // After a failure the segment lacks data, which the test has to notice. The file stays.
  ReloadedSegment(Segment* segment, const std::wstring& path, bool binary);
  Segment* segment() const { return m_finder.primarySegment(); }

private:
  const SegmentFinder m_finder;
};
}
