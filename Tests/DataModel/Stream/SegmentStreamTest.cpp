// Segments written to their streams and read back, whole and damaged.
#include "DataModel/Segment/SegmentSnapshot.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/Stream/SegmentStreams.h"
#include "Tests/DataModel/entity/Node.h"

namespace Qv {
namespace {
struct SegmentStreamTest : SegmentStreams {};

TEST_F(SegmentStreamTest, WhatIsReadIsWrittenAgain) {
  makePeople();
  EXPECT_TRUE(save().isOk());
  const std::string bulk = bytes(L"BulkStream.dat"), meta = bytes(L"MetaStream.dat");
  const SegmentSnapshot before(segment, SegmentSnapshot::eTraversal);
  for (const bool multiThreaded : {false, true}) {
    MultiThreadOptionGroup::multiThreadLoad(multiThreaded);
    const Status loaded = load();
    ASSERT_TRUE(loaded.isOk()) << ToHString(loaded.toString());
    EXPECT_EQ(segment->entities(), 6u);
    const SegmentSnapshot after(segment, SegmentSnapshot::eTraversal);
    EXPECT_EQ(ToHString(after.differenceText(before)), "");
    EXPECT_TRUE(after == before);
    EXPECT_TRUE(save().isOk());
    EXPECT_TRUE(bytes(L"BulkStream.dat") == bulk);
    EXPECT_EQ(bytes(L"MetaStream.dat").size(), meta.size());
  }
  const uint64 nextId = segment->getHighestId();
  EXPECT_GT(makeManager(L"New")->id(), 5u);
  EXPECT_EQ(segment->getHighestId(), nextId + 1);
}

TEST_F(SegmentStreamTest, NothingIsReadFromAnEmptySegment) {
  EXPECT_TRUE(save().isOk());
  EXPECT_EQ(bytes(L"BulkStream.dat"), "");
  EXPECT_TRUE(load().isOk());
  EXPECT_EQ(segment->entities(), 0u);
}

// Whatever is wrong with a stream: an error, and no entity.
TEST_F(SegmentStreamTest, DamagedStreams) {
  using EntityTests::Node;
  segment->addRoot(Node::make(segment, L"first"), "root");
  const StrongRef<Manager> manager = makeManager(L"Ann");
  manager->pPhoneNos(new std::vector<unsigned int>{110, 112});
  manager->addValue("number", new int(1));
  segment->addRoot(manager, "manager");
  const_cast<StrongRef<Manager>&>(manager).reset();
  ASSERT_TRUE(save().isOk());
  const std::string bulk = bytes(L"BulkStream.dat"), meta = bytes(L"MetaStream.dat");
  const Alerts alerts;
  const auto expectError = [&](const wchar_t* name, const std::string& damaged, const std::string& what) {
    bytes(L"BulkStream.dat", bulk);
    bytes(L"MetaStream.dat", meta);
    bytes(name, damaged);
    for (const bool multiThreaded : {false, true}) {
      MultiThreadOptionGroup::multiThreadLoad(multiThreaded);
      EXPECT_TRUE(load().isError()) << what;
      EXPECT_EQ(segment->entities(), 0u) << what;
      EXPECT_FALSE(segment->isBulkLoaded()) << what;
    }
  };
  for (std::size_t cut = 0; cut < bulk.size(); ++cut)
    expectError(L"BulkStream.dat", bulk.substr(0, cut), "bulk stream cut at " + std::to_string(cut));
  for (std::size_t cut = 0; cut < meta.size(); ++cut)
    expectError(L"MetaStream.dat", meta.substr(0, cut), "meta stream cut at " + std::to_string(cut));
  // Every byte but one is right: mostly an error, sometimes another value, never more than that.
  for (std::size_t i = 0; i < bulk.size(); ++i) {
    std::string damaged = bulk;
    damaged[i] ^= 0x55;
    bytes(L"MetaStream.dat", meta);
    bytes(L"BulkStream.dat", damaged);
    const Status status = load();
    EXPECT_EQ(segment->entities() == 0, status.isError()) << "byte " << i;
  }
  bytes(L"BulkStream.dat", bulk);
  EXPECT_TRUE(load().isOk());
  EXPECT_EQ(segment->entities(), 2u);
}
}
}
