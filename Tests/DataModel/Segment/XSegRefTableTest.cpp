/*
 * Exercises a table that files a link, guid, urn, asset and segment number under a 64-bit key and
 * gives them back by that key. Literal keys pin the result, and a reset, touch and purge sequence
 * shows how entries leave.
 */
#include "DataModel/Segment/Impl/XSegRefTable.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/TestSupport/SegmentFinder.h"
#include "Platform/Base/Uuid.h"
#include "Tests/DataModel/Documents.h"

namespace Qv {
namespace {
struct XSegRefTableTest : DocumentsTest {
  const SegmentFinder finder{SegmentFinder::makeNewThenDelete()};
  XSegRefTable table{finder.primarySegment()};
};

// Files hold these keys, so they must never change.
TEST_F(XSegRefTableTest, KeysAreThoseOfStoredFiles) {
  EXPECT_EQ(table.findOrAdd(L"link", L"guid", L"urn", L"asset", 3), 0xacb36dc418658c9ull);
  // With a link given, a different guid and urn still find the first entry, and its stored urn is
  // not overwritten.
  EXPECT_EQ(table.findOrAdd(L"link", L"newer guid", L"newer urn", L"asset", 3), 0xacb36dc418658c9ull);
  EXPECT_EQ(table.findOrAdd(L"", L"guid", L"urn\U0001F600", L"asset", 3), 0xae31472834a2d8c1ull);
  EXPECT_EQ(table.xSegRefItems().size(), 2u);
  EXPECT_EQ(table.xSegRefItems().begin()->second.strTargetDocUrn(), L"urn");
}

TEST_F(XSegRefTableTest, ItemsInUseStay) {
  const Document& own = *finder.document();
  const uint64 kept = table.findOrAdd(L"", fromUuid(own.identifier()), own.url(), L"asset", 1);
  const uint64 dropped = table.findOrAdd(L"link", L"guid", L"urn", L"asset", 2);
  table.resetUsed();
  // Looking the entry up after resetUsed counts as use, so the purge spares it and drops the
  // other.
  EXPECT_EQ(table.findOrAdd(L"", fromUuid(own.identifier()), own.url(), L"asset", 1), kept);
  table.purgeUnused();
  std::wstring link = L"as it was", guid, urn, asset;
  unsigned int segment = 0;
  // A failed lookup leaves the output arguments as they were.
  EXPECT_FALSE(table.item(dropped, link, guid, urn, asset, segment));
  EXPECT_EQ(link, L"as it was");
  EXPECT_TRUE(table.item(kept, link, guid, urn, asset, segment));
  EXPECT_EQ(link + L"," + asset + std::to_wstring(segment), L",asset1");
}
}
}
