// The XML form of segments.
#include "DataModel/Segment/SegmentSnapshot.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/Stream/SegmentStreams.h"
#include "Tests/DataModel/entity/Node.h"

namespace Qv {
namespace {
// Saves segments as XML, edits the text and checks what a load makes of it. The fixture turns
// binary persistence off, and SegmentStreams does the saving, the loading and the access to parts.
// One test switches between both forms and compares the results, one stores a huge number for an
// observer's place, and the last damages the streams by cuts, by chosen replacements and by single
// bits. A failed load must leave the segment without entities.
constexpr const wchar_t *bulkName = L"BulkStream.xml", *metaName = L"MetaStream.xml";

struct SegmentXmlTest : SegmentStreams {
  SegmentXmlTest() { PersistenceOptionGroup::binaryPersistence(false); }
};

TEST_F(SegmentXmlTest, BothFormsHoldTheSame) {
  makePeople();
  const SegmentSnapshot before(segment, SegmentSnapshot::eTraversal);
  std::string bulk[2];
  // Each save writes what the load before it read from the other form, so a value that one form
  // loses shows up in the next comparison. The first round records the bulk streams, and the
  // second must reproduce them byte for byte.
  for (int round = 0; round < 2; ++round) {
    for (const bool isBinary : {false, true}) {
      PersistenceOptionGroup::binaryPersistence(isBinary);
      EXPECT_TRUE(save().isOk());
      // A save in one form must also remove the parts of the other, which the pass before left in
      // the folder.
      EXPECT_EQ(folder()->getPart(bulkName) == nullptr, isBinary);
      EXPECT_EQ(folder()->getPart(L"MetaStream.dat") != nullptr, isBinary);
      const std::string written = bytes(isBinary ? L"BulkStream.dat" : bulkName);
      if (round == 0) bulk[isBinary] = written;
      EXPECT_TRUE(written == bulk[isBinary]);
      const Status loaded = load();
      ASSERT_TRUE(loaded.isOk()) << ToHString(loaded.toString());
      const SegmentSnapshot after(segment, SegmentSnapshot::eTraversal);
      EXPECT_EQ(ToHString(after.differenceText(before)), "");
    }
  }
}

// The stored place only orders the observers of a subject, so a huge place must not take memory.
TEST_F(SegmentXmlTest, AnObserversPlaceIsNoSize) {
  using namespace EntityTests;
  {
    // The references end with this block, so nothing outside the segment keeps the two entities
    // alive when load releases them.
    const StrongRef<Node> subject = Node::make(segment);
    const StrongRef<Watcher> watcher = Watcher::make(segment);
    subject->subscribe(watcher.target());
    segment->addRoot(subject, "subject");
    segment->addRoot(watcher, "watcher");
  }
  ASSERT_TRUE(save().isOk());
  std::string bulk = bytes(bulkName);
  const std::string place = "IndexInObserverVec0=\"";
  // The one digit after the quote is replaced too. The new number still fits in 32 bits with a
  // sign, so it is a valid place and not an overflow.
  bytes(bulkName, bulk.replace(bulk.find(place), place.size() + 1, place + "2000000000"));
  ASSERT_TRUE(load().isOk());
  // Changing the number notifies the observers. The watcher must hear it once, which shows that
  // the subscription survived the huge place.
  StrongRef<Node>(segment->rootEntity("subject"))->number(1);
  EXPECT_EQ(StrongRef<Watcher>(segment->rootEntity("watcher"))->heard, 1);
  ASSERT_TRUE(save().isOk());
  // The place is worked out again when saving, so the only observer is back at 0.
  EXPECT_NE(bytes(bulkName).find(place + "0\""), std::string::npos);
}

TEST_F(SegmentXmlTest, DamagedStreams) {
  using EntityTests::Node;
  {
    const StrongRef<Node> first = Node::make(segment, L"first"), second = Node::make(segment, L"second");
    first->child(second);
    first->addValue("numbers", new std::vector<int>{10, 11});
    segment->addRoot(first, "root");
  }
  ASSERT_TRUE(save().isOk());
  const std::string bulk = bytes(bulkName), meta = bytes(metaName);
  const Alerts alerts;
  const auto expectError = [&](const wchar_t* name, const std::string& damaged, const std::string& what) {
    bytes(bulkName, bulk);
    bytes(metaName, meta);
    bytes(name, damaged);
    EXPECT_TRUE(load().isError()) << what;
    EXPECT_EQ(segment->entities(), 0u) << what;
    EXPECT_FALSE(segment->isBulkLoaded()) << what;
  };
  // The loops end two bytes before the full size, so a stream that lacks just its last byte is not
  // expected to fail.
  for (std::size_t cut = 0; cut + 1 < bulk.size(); ++cut) expectError(bulkName, bulk.substr(0, cut), "cut bulk stream");
  for (std::size_t cut = 0; cut + 1 < meta.size(); ++cut) expectError(metaName, meta.substr(0, cut), "cut meta stream");

  // Each case replaces the first match of right. Some numbers sit at the limits of integer types:
  // 4294967297 is 2^32 + 1 and would pass for the correct count 1 if it were cut to 32 bits,
  // 9223372036854775808 is 2^63, and 18446744073709551615 is the largest 64-bit value. The "Has"
  // after an id picks the entity's own record and not a reference to it.
  const struct {
    const wchar_t* part;
    std::string right, wrong;
  } cases[] = {
      {bulkName, "<name>first</name>", ""},
      {bulkName, "<name>first</name>", "<other>first</other>"},
      {bulkName, "<number>0</number>", "<number>0x</number>"},
      {bulkName, "<number>0</number>", "<number />"},
      {bulkName, "<size>1.5</size>", "<size>1,5</size>"},
      {bulkName, "MetaTypeId=\"256\"", "MetaTypeId=\"255\""},
      {bulkName, "MetaTypeId=\"256\"", "MetaTypeId=\"999\""},
      {bulkName, "MetaTypeId=\"256\"", ""},
      {bulkName, "EntityId=\"1\" Has", "EntityId=\"0\" Has"},
      {bulkName, "EntityId=\"1\" Has", "EntityId=\"18446744073709551615\" Has"},
      {bulkName, "EntityId=\"1\" Has", "EntityId=\"-\" Has"},
      {bulkName, "EntityId=\"1\" Has", "Has"},
      {bulkName, "<child EntityId=\"1\"", "<child "},
      {bulkName, "HasEntitySubjects=\"0\"", "HasEntitySubjects=\"1\""},
      {bulkName, "HasNameValuePair=\"1\"", "HasNameValuePair=\"0\""},
      {bulkName, "HasNameValuePair=\"0\"", "HasNameValuePair=\"1\""},
      {bulkName, "Elements=\"1\"", "Elements=\"2\""},
      {bulkName, "Elements=\"1\"", "Elements=\"4294967297\""},
      {bulkName, "Elements=\"2\"", "Elements=\"3\""},
      {bulkName, "Elements=\"2\"", "Elements=\"18446744073709551615\""},
      {bulkName, "M0=\"10\"", ""},
      {bulkName, "MetaTypeId=\"Vector\"", "MetaTypeId=\"PairMetaType\""},
      {bulkName, "MetaTypeId=\"Vector\"", "MetaTypeId=\"EntityTests.Node\""},
      {bulkName, "\"IntrinsicMetaTypeint32\"", "\"Vector\""},
      {bulkName, "<Entity", "<Entities"},
      {metaName, "PersistedVersion=\"1\"", "PersistedVersion=\"0\""},
      {metaName, "PersistedVersion=\"1\"", "PersistedVersion=\"2\""},
      {metaName, "HighestId=\"2\"", ""},
      {metaName, "HighestId=\"2\"", "HighestId=\"18446744073709551614\""},
      {bulkName, "EntityId=\"1\" Has", "EntityId=\"9223372036854775808\" Has"},
      {metaName, "Version=\"0\"", "Version=\"1\""},
      {metaName, "EntityIds=\"0-1-\"", "EntityIds=\"0-x-\""},
      {metaName, "<PersistedMetaTypeRecord ", "<!--"},
  };
  for (const auto& [part, right, wrong] : cases) {
    // Comparing the pointers is enough, because the cases hold these same two constants.
    std::string damaged = part == bulkName ? bulk : meta;
    const std::size_t place = damaged.find(right);
    // If the format changes and the text is no longer found, the case fails instead of testing an
    // undamaged stream.
    if (place == damaged.npos)
      ADD_FAILURE() << right << "\n" << damaged;
    else
      expectError(part, damaged.replace(place, right.size(), wrong), right + " -> " + wrong);
  }

  // A single byte is wrong. Mostly that is an error, sometimes it gives another value, and it never does more.
  bytes(metaName, meta);
  for (std::size_t i = 0; i < bulk.size(); ++i) {
    // Each bit gives a different kind of damage. The digit 0 turns into 1, into 4 or into a space.
    for (const int bit : {1, 4, 16}) {
      std::string damaged = bulk;
      damaged[i] = static_cast<char>(damaged[i] ^ bit);
      if (damaged.find(" RootId=\"") == damaged.npos) continue;  // without a root nothing owns the entities
      bytes(bulkName, damaged);
      const Status status = load();
      EXPECT_EQ(segment->entities() == 0, status.isError()) << "byte " << i;
      // A node that owns itself would outlive the release in the next load, which expects an empty
      // segment. The vector keeps all nodes alive while their child links are cut, and lets them
      // go at the end of the pass.
      std::vector<StrongRef<Entity>> nodes;
      segment->entities(nodes);
      // Because of the damage, a node may own itself.
      for (const auto& node : nodes) static_cast<Node*>(node.target())->child({});
    }
  }
  bytes(bulkName, bulk);
  // After all the failures, the undamaged text must still give both nodes.
  EXPECT_TRUE(load().isOk());
  EXPECT_EQ(segment->entities(), 2u);
}
}
}
