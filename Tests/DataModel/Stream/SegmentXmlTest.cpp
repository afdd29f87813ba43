// The XML form of segments.
#include "DataModel/Segment/SegmentSnapshot.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/Stream/SegmentStreams.h"

namespace Qv {
namespace {
struct SegmentXmlTest : SegmentStreams {
  SegmentXmlTest() { PersistenceOptionGroup::binaryPersistence(false); }
};

TEST_F(SegmentXmlTest, WhatIsReadIsWrittenAgain) {
  makePeople();
  EXPECT_TRUE(save().isOk());
  const std::string bulk = bytes(L"BulkStream.xml");
  const SegmentSnapshot before(segment, SegmentSnapshot::eTraversal);
  const Status loaded = load();
  ASSERT_TRUE(loaded.isOk()) << ToHString(loaded.toString());
  const SegmentSnapshot after(segment, SegmentSnapshot::eTraversal);
  EXPECT_EQ(ToHString(after.differenceText(before)), "");
  EXPECT_TRUE(save().isOk());
  EXPECT_TRUE(bytes(L"BulkStream.xml") == bulk);
}
}
}
