#pragma once
// Segments that are written to their streams and read back.
#include "DataModel/MemberSet/Samples/Manager.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Utility/TestSupport/SegmentFinder.h"
#include "Platform/Streams/ZipPackage.h"
#include "Tests/DataModel/Documents.h"

namespace Qv {
// The segment lies in a package in memory.
struct SegmentStreams : DocumentsTest {
  SegmentStreams();
  ~SegmentStreams() override;  // restores the options

  const SegmentFinder finder{SegmentFinder::makeNewThenDelete()};
  Segment* const segment = finder.primarySegment();
  ZipFolder* folder() { return segment->impl()->streamFolder(); }
  std::string bytes(const wchar_t* part);
  void bytes(const wchar_t* part, const std::string& bytes);
  Status save();
  Status load();  // deletes all entities first
  StrongRef<Manager> makeManager(const std::wstring& name);
  void makePeople();  // people with every kind of member, and with empty, odd and large values
};
}
