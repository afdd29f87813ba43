// Segments written to their streams and read back, whole and damaged.
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/Segment/Impl/SegmentBinaryMetaStreamer.h"
#include "DataModel/Segment/SegmentSnapshot.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/SoftwareVersion.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Events/OptionGroups.h"
#include "Tests/DataModel/Stream/SegmentStreams.h"
#include "Tests/DataModel/entity/Node.h"

#include <cstring>

namespace Qv {
namespace {
// Saves a segment, leaves its streams alone or changes their bytes, loads them again and compares
// what comes back. The fixture's save and load do the work, and bytes reads or replaces a stream
// between them. The meta stream lists the ids and positions of the entities and the bulk stream
// holds their records, so damage to the two is tested separately. Several tests load first with
// one thread and then with many, since both ways must give the same result. idAndPosition builds
// one list entry as it lies in memory, the id before the offset, for a search in the meta stream.
struct SegmentStreamTest : SegmentStreams {
  // The entry of the entity in a list of the meta stream.
  std::string idAndPosition(uint64 id) {
    const uint64 pair[] = {id, segment->impl()->entityOffset(id)};
    return std::string(reinterpret_cast<const char*>(pair), sizeof pair);
  }
};

// Several threads read only when there is enough to do, so the test makes many people.
TEST_F(SegmentStreamTest, WhatIsReadIsWrittenAgain) {
  // The people are six entities. With the 200 managers that makes 206, with ids from 0 to 205.
  makePeople();
  for (int i = 0; i < 200; ++i) segment->addRoot(makeManager(std::to_wstring(i)), "manager " + std::to_string(i));
  EXPECT_TRUE(save().isOk());
  const std::string bulk = bytes(L"BulkStream.dat"), meta = bytes(L"MetaStream.dat");
  const SegmentSnapshot before(segment, SegmentSnapshot::eTraversal);
  // The second pass reads what the first one saved, so the load with many threads starts from
  // streams that have already been through a load and a save.
  for (const bool multiThreaded : {false, true}) {
    MultiThreadOptionGroup::multiThreadLoad(multiThreaded);
    const Status loaded = load();
    ASSERT_TRUE(loaded.isOk()) << ToHString(loaded.toString());
    EXPECT_EQ(segment->entities(), 206u);
    const SegmentSnapshot after(segment, SegmentSnapshot::eTraversal);
    EXPECT_EQ(ToHString(after.differenceText(before)), "");
    EXPECT_TRUE(after == before);
    EXPECT_TRUE(save().isOk());
    EXPECT_TRUE(bytes(L"BulkStream.dat") == bulk);
    EXPECT_EQ(bytes(L"MetaStream.dat").size(), meta.size());
  }
  // This number is one past the last id given, and it has to come back with the streams. If
  // counting began again at 0, a new manager would share its id with a loaded entity.
  const uint64 nextId = segment->getHighestId();
  EXPECT_GT(makeManager(L"New")->id(), 205u);
  EXPECT_EQ(segment->getHighestId(), nextId + 1);
  // One more root must make the snapshots differ. Otherwise the comparisons above would prove
  // nothing.
  segment->addRoot(makeManager(L"Newer"), "newer");
  EXPECT_FALSE(SegmentSnapshot(segment, SegmentSnapshot::eTraversal) == before);
}

// There are enough entities for several rounds of the search and of the writing, and for a stream that is packed while
// it is written.
TEST_F(SegmentStreamTest, ManyThreadsWriteWhatOneWrites) {
  using EntityTests::Node;
  // A save writes what can be reached from the roots. Only the test holds this node, so it is
  // missing from the count below.
  const StrongRef<Node> unreached = Node::make(segment);
  Asset* const otherAsset = createAsset(segment->document(), L"other");
  // This node belongs to a segment of another asset. The passive references to it must not bring
  // it into the streams of this segment.
  const StrongRef<Node> foreign = Node::make(otherAsset->segment(SegmentType::eDesign));
  foreign->segment()->addRoot(foreign, "foreign");
  // Each pass makes a root, a child and a third entity, which hangs below the child when i is even
  // and in a named value when i is odd. That gives 3 * 6000 = 18000 entities. In pass 4001 the
  // third one is a manager, so a new class turns up late in the search.
  for (int i = 0; i < 6000; ++i) {
    const StrongRef<Node> root = Node::make(segment, std::wstring(800, L'a' + i % 26)), child = Node::make(segment);
    root->child(child);
    if (i % 2 == 0) child->child(Node::make(segment));
    if (i % 2 != 0)
      child->addValue("named", new StrongRef<Entity>(i == 4001 ? StrongRef<Entity>(makeManager(L"Far"))
                                                               : StrongRef<Entity>(Node::make(segment))));
    if (i % 100 == 0) child->addValue("foreign", new PassiveRef<Entity>(foreign.target()));
    segment->addRoot(root, std::to_string(i));
  }
  std::string streams[2];
  // Nothing is loaded or changed between the two saves, so only the option differs. The flag is
  // also the index: one thread fills streams[0], many fill streams[1].
  for (const bool multiThreaded : {false, true}) {
    MultiThreadOptionGroup::multiThreadSave(multiThreaded);
    ASSERT_TRUE(save().isOk());
    streams[multiThreaded] = bytes(L"BulkStream.dat") + bytes(L"MetaStream.dat");
    EXPECT_EQ(segment->impl()->entityPositions().size(), 18000u);
  }
  // The limit is 5242880 bytes. The names alone have 6000 * 800 = 4800000 characters, so a much
  // smaller result would mean that the test no longer covers large streams.
  EXPECT_GT(streams[0].size(), 5u << 20);
  EXPECT_TRUE(streams[0] == streams[1]);
}

TEST_F(SegmentStreamTest, MetaStreamsOfEveryVersion) {
  segment->addRoot(makeManager(L"Ann"), "root");
  ASSERT_TRUE(save().isOk());
  // The reference is added after the full save, and then only the meta stream is written again.
  // The bulk stream stays as it was and serves all eight versions.
  XSegRefTable& references = segment->impl()->xSegRefTable();
  const std::wstring guid = fromUuid(UuidGenerator::generateRandomUuid());
  references.findOrAdd(L"", guid, L"urn:1", guid, 3);
  Status status;
  SegmentBinaryMetaStreamer(segment).save(status);

  const std::string newest = bytes(L"MetaStream.dat");
  // Each text has its length before it, and each list its count. That gives these places.
  const std::size_t software = segment->userName().size() + 56, type = software + sizeof(uint64);
  // Both lists are found by a text inside them. Going back from it takes in the lengths and counts
  // that stand before it, so a cut there removes the list whole.
  const std::size_t numbers = newest.find("Application") - 8, table = newest.find(ToHString(guid)) - 20;
  // Older streams are made by taking away what later versions added, from the back to the front.
  // Replacing the type moves what follows it, and erasing at software moves the type, so the
  // places found in the newest stream hold only in this order. Version 4, for example, ends at
  // table, has the type Old and lacks the eight bytes at software.
  for (unsigned version = 1; version <= 8; ++version) {
    SCOPED_TRACE(version);
    std::string stored = newest;
    if (version < 8) stored.resize(numbers);
    if (version < 5) stored.resize(table);
    if (version < 2) stored.resize(table - sizeof(uint64));
    // The first four bytes are the length of Old. The count 7 must be given, because the text
    // contains null bytes and would otherwise end after its first byte.
    if (version < 7) stored.replace(type, 4 + segment->segmentType()->identifier().size(), "\3\0\0\0Old", 7);
    if (version < 6) stored.erase(software, sizeof(uint64));
    // The number stands for 2.3.4, with one byte for the 2, one for the 3 and two for the 4. Every
    // version gets it, but only those below 6 have to report it. The others report the software
    // version stored in their own eight bytes.
    const unsigned legacySoftwareAndVersion[] = {0x02030004, version};
    std::memcpy(&stored[software - 8], legacySoftwareAndVersion, 8);
    bytes(L"MetaStream.dat", stored);

    const SegmentFinder fresh{SegmentFinder::makeNewThenDelete()};  // this segment has given no ids away
    fresh.document()->impl()->zipPackage(ZipPackage::create({}, status));
    ZipPart* const part = fresh.primarySegment()->impl()->streamFolder()->createPart(L"MetaStream.dat", 0, 0);
    part->mergeFrom(folder()->getPart(L"MetaStream.dat"));
    // Only the meta stream is read here, so no loaded entity can have raised the highest id.
    fresh.primarySegment()->loadMeta(status);
    EXPECT_GT(fresh.primarySegment()->getHighestId(), segment->rootEntity("root")->id());

    // The table is emptied first, so an entry found after the load came from the stream.
    references.xSegRefItems({});
    EXPECT_TRUE(load().isOk());
    EXPECT_TRUE(segment->rootEntity("root"));
    EXPECT_EQ(SoftwareVersion::versionString(segment->impl()->lastSavedSoftwareVersion().versionNumber()),
              version < 6 ? "2.3.4" : SoftwareVersion::currentSoftwareVersion());
    EXPECT_EQ(references.xSegRefItems().size(), version < 5 ? 0u : 1u);
    EXPECT_EQ(segment->impl()->persistedMaxMigratorNumbers().size(), version < 8 ? 0u : 2u);
  }
}

TEST_F(SegmentStreamTest, NothingIsReadFromAnEmptySegment) {
  EXPECT_TRUE(save().isOk());
  // A missing part would give "no part", so the empty text shows that save did create the part.
  EXPECT_EQ(bytes(L"BulkStream.dat"), "");
  EXPECT_TRUE(load().isOk());
  EXPECT_EQ(segment->entities(), 0u);
}

TEST_F(SegmentStreamTest, EntitiesOfUnknownClassesAreLeftOut) {
  // The multiples of 3 from 0 to 198 give 67 nodes, which leaves 133 managers.
  for (int i = 0; i < 200; ++i) {
    const std::wstring name = std::to_wstring(i);
    const StrongRef<Entity> entity =
        i % 3 ? StrongRef<Entity>(makeManager(name)) : EntityTests::Node::make(segment, name);
    segment->addRoot(entity, ToHString(name));
  }
  ASSERT_TRUE(save().isOk());
  std::string meta = bytes(L"MetaStream.dat");
  const std::string known = EntityTests::Node::s_metaTypeId()->name();
  // The replacement is as long as the name, so the lengths and positions in the stream stay right
  // and only the class becomes unknown.
  meta.replace(meta.find(known), known.size(), std::string(known.size(), '?'));
  bytes(L"MetaStream.dat", meta);
  for (const bool multiThreaded : {false, true}) {
    MultiThreadOptionGroup::multiThreadLoad(multiThreaded);
    const Status status = load();
    EXPECT_TRUE(status.isWarning() && status.toString().find(L"has 67 entities") != std::wstring::npos)
        << ToHString(status.toString());
    EXPECT_EQ(segment->entities(), 133u);
    // These are managers right beside nodes that were left out, at the start and at the end. A
    // reader that skipped a wrong number of bytes would spoil them first.
    for (const int i : {1, 2, 4, 197, 199}) {
      const StrongRef<Manager> manager = segment->rootEntity(std::to_string(i));
      EXPECT_TRUE(manager && manager->name() == std::to_wstring(i)) << i;
    }
  }
}

// Nothing tells where the value ends. So the rest of its entity's record can't be read, and the asset stays as it is
// stored.
TEST_F(SegmentStreamTest, AValueOfAMissingAddInCostsTheRestOfItsEntity) {
  using EntityTests::Node;
  for (int i = 0; i < 200; ++i) {
    const StrongRef<Node> node = Node::make(segment, std::to_wstring(i));
    node->child(Node::make(segment, L"child"));
    node->addValue("before", new int(i));
    // This holds for 7, 57, 107 and 157, the four entities of the warning.
    if (i % 50 == 7) node->addValue("date", new Date(1, 2, 2003));
    segment->addRoot(node, std::to_string(i));
  }
  ASSERT_TRUE(save().isOk());
  const std::string known = MemberType<Date>::meta()->identifier()->name();
  for (const wchar_t* const part : {L"MetaStream.dat", L"BulkStream.dat"}) {
    std::string stream = bytes(part);
    // Every place with the name is changed. The loop ends because question marks no longer match
    // it.
    for (std::size_t at; (at = stream.find(known)) != stream.npos;)
      stream.replace(at, known.size(), std::string(known.size(), '?'));
    bytes(part, stream);
  }
  for (const bool multiThreaded : {false, true}) {
    MultiThreadOptionGroup::multiThreadLoad(multiThreaded);
    const Status status = load();
    EXPECT_TRUE(status.isWarning() && status.toString().find(L"has 4 entities") != std::wstring::npos)
        << ToHString(status.toString());
    EXPECT_TRUE(segment->asset()->isAddInMissing());
    EXPECT_EQ(segment->entities(), 400u);
    for (int i = 0; i < 200; ++i) {
      const StrongRef<Node> node = segment->rootEntity(std::to_string(i));
      ASSERT_TRUE(node && node->getValue<int>("before"));
      EXPECT_EQ(*node->getValue<int>("before"), i);
      // The value "before" is stored ahead of the date and is still read. The name comes after the
      // date, so it is lost and stays empty, but the entity itself is kept.
      EXPECT_EQ(node->name(), i % 50 == 7 ? std::wstring() : std::to_wstring(i));
    }
  }
}

// Whatever is wrong with a stream, the load fails and leaves no entity.
TEST_F(SegmentStreamTest, DamagedStreams) {
  using EntityTests::Node;
  segment->addRoot(Node::make(segment, L"first"), "root");
  StrongRef<Manager> manager = makeManager(L"Ann");
  manager->pPhoneNos(new std::vector<unsigned int>{110, 112});
  manager->addValue("number", new int(1));
  segment->addRoot(manager, "manager");
  // The reference is given up because load expects no entity to be left after the release.
  manager.reset();
  ASSERT_TRUE(save().isOk());
  const std::string bulk = bytes(L"BulkStream.dat"), meta = bytes(L"MetaStream.dat");
  const Alerts alerts;
  // Both streams are restored before one is damaged, so no damage from an earlier call remains.
  // Each damaged stream is loaded in both thread modes.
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
  // Cut 0 leaves an empty bulk stream. That is right for a segment without entities, but here the
  // meta stream still lists two.
  for (std::size_t cut = 0; cut < bulk.size(); ++cut)
    expectError(L"BulkStream.dat", bulk.substr(0, cut), "bulk stream cut at " + std::to_string(cut));
  for (std::size_t cut = 0; cut < meta.size(); ++cut)
    expectError(L"MetaStream.dat", meta.substr(0, cut), "meta stream cut at " + std::to_string(cut));
  // An id that stands for no entity, and an id that stands there twice.
  const std::string second = idAndPosition(1);
  for (const uint64 id : {~0ull, 0ull}) {
    std::string damaged = meta;
    // Only the first eight bytes of the entry are overwritten, so the position stays right. Id 0
    // already belongs to the first root, which makes it the duplicate.
    std::memcpy(damaged.data() + meta.find(second), &id, sizeof id);
    expectError(L"MetaStream.dat", damaged, "entity id " + std::to_string(id));
  }
  // A single byte is wrong. Mostly that is an error, sometimes it gives another value, and it never does more.
  for (const bool inBulk : {true, false})
    for (std::size_t i = 0; i < (inBulk ? bulk : meta).size(); ++i) {
      std::string damaged = inBulk ? bulk : meta;
      damaged[i] ^= 0x55;
      // Both parts are written each time, since the pass before may have damaged either. Many
      // threads are still allowed here, as expectError leaves that option on.
      bytes(L"MetaStream.dat", inBulk ? meta : damaged);
      bytes(L"BulkStream.dat", inBulk ? damaged : bulk);
      const Status status = load();
      EXPECT_EQ(segment->entities() == 0, status.isError()) << (inBulk ? "bulk" : "meta") << " stream, byte " << i;
    }
  bytes(L"MetaStream.dat", meta);
  bytes(L"BulkStream.dat", bulk);
  // The undamaged streams must still load, which shows that the failed loads left nothing behind
  // in the segment.
  EXPECT_TRUE(load().isOk());
  EXPECT_EQ(segment->entities(), 2u);
}
}
}
