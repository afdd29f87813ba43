// References of every kind to every place, stored in binary and in XML.
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/MemberSet/RefMetaTypes.h"
#include "DataModel/MultiThread/SegmentDataLoader.h"
#include "DataModel/Refs/XSegEntityRef.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/SegmentSnapshot.h"
#include "DataModel/Visitor/VisitorContext.h"
#include "DataModel/entity/ConcreteEntityMetaType.h"
#include "DataModel/entity/NamedValues.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Streams/ZipPackage.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/DataModel/entity/Node.h"

namespace Qv {
namespace {
using EntityTests::Node;
using Passive = PassiveRef<Entity>;
using Strong = StrongRef<Entity>;

// Has one member for each form in which a reference can be held: alone, in a sequence, in a pair,
// as the value of a map, as the key of a set, and with a narrower target class. A test fills those
// it needs and leaves the others null, so null references are stored along with them.
struct Holder : Entity {
  QV_ENTITY_CLASS(Holder)

public:
  static StrongRefCreator<Holder> make(Segment* segment) { return created(new Holder(segment)); }
  explicit Holder(Segment* segment) : Entity(segment) { initializeMemberSetIfNeeded(); }
  Holder(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }
  std::wstring onToString() override { return {}; }

  Passive passive;
  Strong strong;
  std::vector<Passive> passives;
  std::list<Strong> strongs;
  std::pair<Passive, Strong> pair;
  std::map<int, Passive> map;
  std::set<Strong> set;
  StrongRef<Node> node;
};
QV_IMPLEMENT_ENTITY_CLASS(Holder, Entity, "", "RefStreamTest.Holder", 0)

void Holder::initializeMemberSet(std::uint32_t, MemberSet* members) {
// The name of the member is also its name in the stream.
#define X(name) members->addNewMember(#name, &name);
  X(passive)
  X(strong)
  X(passives)
  X(strongs)
  X(pair)
  X(map)
  X(set)
  X(node)
#undef X
  members->addNewMember("notStored", static_cast<void*>(&strong), "?", nullptr, nullptr);
}

// The document has two assets, so that a reference can lead to the same segment, to another
// segment of the same asset, or to another asset. The holder lies in the design segment of the
// first asset.
struct RefStreamTest : DocumentsTest {
  Document* const document = createDocument();
  Asset* const asset = document->asset(0u);
  Asset* const otherAsset = createAsset(document, L"Other");
  Segment* const segment = asset->segment(SegmentType::eDesign);
  Status status;

  // The tests save and load single segments and don't save the document, so the document needs a
  // package in which the segments can put their streams.
  RefStreamTest() { document->impl()->zipPackage(ZipPackage::create({}, status)); }
  // The option is global. Tests that end with XML would otherwise pass it on to the tests after
  // them.
  ~RefStreamTest() override { PersistenceOptionGroup::binaryPersistence(true); }
  // Saves the segment of the target at once, while reload() saves just the segment of the holder.
  // The returned reference keeps the target alive, so a loaded holder can be compared with the
  // very same object.
  Strong makeRoot(Segment* segment) {
    const Strong node = Node::make(segment, L"target");
    segment->addRoot(node, "target");
    segment->save(status);
    return node;
  }
  Holder* reload() {
    segment->save(status);
    return load();
  }
  // Empties the segment before it reads, so that what a test sees afterwards comes from the
  // stream. The count of 0 fails if a test still holds a strong reference to an entity of this
  // segment. The result is a plain pointer to an entity that the segment owns as a root, so it
  // ends with the next releaseEntities().
  Holder* load() {
    segment->impl()->releaseEntities();
    EXPECT_EQ(segment->entities(), 0u);
    segment->loadMeta(status);
    segment->loadBulk(status);
    EXPECT_TRUE(status.isOk()) << ToHString(status.toString());
    return static_cast<Holder*>(segment->rootEntity("holder").target());
  }
};

TEST_F(RefStreamTest, TargetsInMemory) {
  for (const bool isBinary : {true, false}) {
    SCOPED_TRACE(isBinary);
    PersistenceOptionGroup::binaryPersistence(isBinary);
    // The reference between the assets outlasts the first round, so the XML round finds it in
    // place.
    if (isBinary)
      asset->addAssetRef(otherAsset, LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eAbsolute);
    // The null among the targets checks that a container keeps an empty reference at its position
    // and doesn't close the gap.
    const std::vector<Strong> targets = {makeRoot(asset->segment(SegmentType::eZOR)),
                                         {},
                                         makeRoot(otherAsset->segment(SegmentType::eDesign)),
                                         makeRoot(otherAsset->segment(SegmentType::eZOR))};
    {
      // The block ends the test's own references to the holder and to its neighbour before
      // reload(), which expects that no entity of the segment is left.
      const StrongRef<Holder> holder = Holder::make(segment);
      const Strong own = Node::make(segment, L"own");
      segment->addRoot(own, "own");
      holder->passive = targets[0];
      holder->strong = targets[2];
      holder->pair = {targets[3], own};
      holder->passives = {targets.begin(), targets.end()};
      holder->passives.emplace_back(own);
      holder->strongs = {targets.begin(), targets.end()};
      holder->strongs.push_back(own);
      holder->map = {{1, targets[2]}, {2, {}}, {3, own}};
      holder->addValue("value", new Passive(targets[3]));
      holder->addValue("values", new std::vector<Strong>(targets));
      segment->addRoot(holder, "holder");
    }
    const Holder* const holder = reload();
    ASSERT_TRUE(holder);
    // The former object went with the release, so the reference has to be compared with the newly
    // loaded one.
    const Strong own = segment->rootEntity("own");
    const std::vector<Passive> passives(targets.begin(), targets.end());
    EXPECT_TRUE(own && holder->passive == targets[0] && holder->strong == targets[2]);
    EXPECT_TRUE(holder->pair.first == targets[3] && holder->pair.second == own);
    // Compares the first four entries, the null included. The fifth, which points into the
    // holder's own segment, is checked by the size and the last element below.
    EXPECT_TRUE(std::equal(passives.begin(), passives.end(), holder->passives.begin()));
    EXPECT_TRUE(std::equal(targets.begin(), targets.end(), holder->strongs.begin()));
    EXPECT_TRUE(holder->passives.size() == 5 && holder->passives.back() == own && holder->strongs.back() == own);
    EXPECT_TRUE(holder->map.at(1) == targets[2] && holder->map.at(2).isNull() && holder->map.at(3) == own);
    EXPECT_TRUE(*holder->getValue<Passive>("value") == targets[3]);
    EXPECT_TRUE(*holder->getValue<std::vector<Strong>>("values") == targets);
    // Frees the name, so that the next round can add its own target under it.
    for (const auto& target : targets)
      if (target) target->segment()->removeRoot("target");
    segment->impl()->releaseEntities();
  }
}

TEST_F(RefStreamTest, TargetsInOtherDocumentsStayPending) {
  // No open document has this random id, so the reference can't find its target. It has to keep
  // every part of the address through the save and the load, for a later attempt.
  const boost::uuids::uuid uuid = UuidGenerator::generateRandomUuid();
  const std::wstring assetGuid = fromUuid(UuidGenerator::generateRandomUuid());
  for (const bool isBinary : {true, false}) {
    SCOPED_TRACE(isBinary);
    PersistenceOptionGroup::binaryPersistence(isBinary);
    {
      const StrongRef<Holder> holder = Holder::make(segment);
      // The two references differ just in the entity number, 7 and 8, so a mix-up between them
      // would show.
      holder->passive.setTarget(segment, uuid, L"urn:1", assetGuid, 3, 7, "Some.Class");
      holder->strong.setTarget(segment, uuid, L"urn:1", assetGuid, 3, 8, "Some.Class");
      // An empty reference stands beside a pending one. Neither has a target, but after the load
      // isXSeg() must still tell them apart.
      holder->passives = {{}, holder->passive};
      segment->addRoot(holder, "holder");
    }
    const Holder* const holder = reload();
    ASSERT_TRUE(holder && holder->passives.size() == 2);
    for (const Passive* const ref : {&holder->passive, &holder->passives[1]}) {
      ASSERT_TRUE(ref->isXSeg());
      EXPECT_EQ(ref->getTargetDocUuid(), uuid);
      EXPECT_EQ(ref->getTargetDocUrn(), L"urn:1");
      EXPECT_EQ(ref->getTargetAssetGuidStr(), assetGuid);
      EXPECT_EQ(ref->getTargetSegmentId(), 3u);
      EXPECT_EQ(ref->xSegRef()->targetEntityId(), 7u);
      EXPECT_EQ(ref->getMetaIdStr(), "Some.Class");
    }
    EXPECT_TRUE(holder->passives[0].isNull() && !holder->passives[0].isXSeg());
    ASSERT_TRUE(holder->strong.xSegRef());
    EXPECT_EQ(holder->strong.xSegRef()->targetEntityId(), 8u);
    segment->impl()->releaseEntities();
  }
}

// The form of a record depends on the versions of the segment's meta stream and of the asset.
TEST_F(RefStreamTest, RecordsOfEveryVersion) {
  // Writes each record by hand, as a segment of that version would hold it, and lets the current
  // code load it. The two loops give 5 times 4, so 20 pairs of versions.
  const std::wstring document = fromUuid(UuidGenerator::generateRandomUuid()), urn = L"urn:1";
  const std::wstring assetGuid = fromUuid(UuidGenerator::generateRandomUuid());
  const std::string type = "Some.Class";
  // From version 5 on a record holds this key in place of the segment number and the asset. The
  // table of the segment must know the key before a record is read, or the address behind it
  // couldn't be found.
  const uint64 key = segment->impl()->xSegRefTable().findOrAdd(L"", document, urn, assetGuid, 3);
  const std::unique_ptr<ZipPackage> package = ZipPackage::create({}, status);
  for (const unsigned version : {8, 5, 4, 3, 2})
    for (const unsigned assetVersion : {20, 10, 9, 8}) {
      SCOPED_TRACE(testing::Message() << version << ", " << assetVersion);
      ZipPart* const part = package->getRoot()->createPart(L"record", 0, 0x100);
      part->write(true);
      part->write(uint64{7});
      // The type has three places. Version 3 has it here, later versions have it after the flags
      // below, and version 2 lacks it.
      if (version == 3) write(part, type);
      part->write(true);  // the target is in another asset
      if (version >= 5) {
        part->write(key);
      } else {
        part->write(3u);
        write(part, assetGuid);
      }
      part->write(false);  // the target is in no other document
      if (version > 3) write(part, type);
      if (version < 5) write(part, std::wstring());  // no link
      // Above asset version 9 a flag tells whether the names of the document follow. With asset
      // version 10 and version 4 it is true and both texts follow; with version 8 it is false and
      // the record ends. Asset version 9 has the texts without a flag, and version 8 has neither.
      if (assetVersion > 9) part->write(version < 5);
      const bool namesDocument = assetVersion == 9 || (assetVersion > 9 && version < 5);
      for (const std::wstring& text : {document, urn})
        if (namesDocument) write(part, text);
      part->seek(0);

      // The loader takes the form of the record from these two numbers, so they have to match what
      // was just written.
      segment->impl()->persistedVersion(version);
      asset->impl()->persistedVersion(assetVersion);
      VisitorContext context;
      context.segment(segment);
      Passive ref;
      PassiveRefMetaType::get()->load(&ref, part, context);
      // The loader must use up the record exactly. If it read a field of another version, or
      // skipped one, the position would be off here even if the values looked right.
      EXPECT_TRUE(part->eof());
      // Versions 8 and 5 find the document by the key, whatever the asset version is. Versions 4,
      // 3 and 2 depend on the names in the record, so with asset version 8 these three give a
      // reference without an address, and there is nothing more to compare.
      ASSERT_EQ(ref.isXSeg(), namesDocument || version >= 5);
      if (!ref.isXSeg()) continue;
      EXPECT_EQ(fromUuid(ref.getTargetDocUuid()) + ref.getTargetDocUrn(), document + urn);
      EXPECT_EQ(ref.getTargetAssetGuidStr(), assetGuid);
      EXPECT_EQ(ref.getTargetSegmentId(), 3u);
      EXPECT_EQ(ref.getMetaIdStr(), version < 3 ? "" : type);
    }
}

// Links lie in the manifest of the document.
TEST_F(RefStreamTest, TargetsBehindLinksKeepThem) {
  // The stream of links is written by hand, with a count of one and then the fields of that link,
  // so that the link manager knows a link before a reference uses it.
  const std::unique_ptr<ZipPackage> package = ZipPackage::create({}, status);
  ZipPart* const links = package->getRoot()->createPart(L"links", 0, 0x100);
  links->write(1u);
  for (const wchar_t* const text : {L"link", L"", L"to.design", L""}) write(links, std::wstring(text));
  for (const unsigned int number : {3u, 2u, 1u}) links->write(number);  // a required, relative link that is used once
  write(links, std::wstring());
  links->write(0u);
  links->seek(0);
  LinkMgr::get(document)->impl()->load(links, 20, status);
  const std::shared_ptr<LinkInfo> link = LinkMgr::get(document)->linkInfo(L"link");
  ASSERT_TRUE(link);
  for (const bool isBinary : {true, false}) {
    SCOPED_TRACE(isBinary);
    PersistenceOptionGroup::binaryPersistence(isBinary);
    {
      // The reference gets the link instead of the name of a document. Its target can't be found,
      // so the link is what has to survive.
      const StrongRef<Holder> holder = Holder::make(segment);
      holder->strong.setTarget(segment, link, fromUuid(UuidGenerator::generateRandomUuid()), 3, 8, "Some.Class");
      segment->addRoot(holder, "holder");
    }
    // The first round stores the reference that the test made, the second the one that the first
    // round loaded. A link lost while loading would show at the latest in the second round.
    for (int i = 0; i < 2; ++i) {
      const Holder* const holder = reload();
      ASSERT_TRUE(holder && holder->strong.xSegRef());
      // Compares the pointers, so the loaded reference has to share the link of the manager and
      // not carry a copy.
      EXPECT_EQ(holder->strong.xSegRef()->linkInfo(), link);
      const XSegRefTable::Items& items = segment->impl()->xSegRefTable().xSegRefItems();
      // Without this name the document would drop the link.
      EXPECT_TRUE(items.size() == 1 && items.begin()->second.linkName() == L"link");
      EXPECT_EQ(holder->strong.xSegRef()->targetEntityId(), 8u);
    }
    segment->impl()->releaseEntities();
  }
}

// A browser segment isn't stored, so its entities are gone when the document comes back.
TEST_F(RefStreamTest, TargetsThatAreNotStoredBecomeNull) {
  Segment* const browser = asset->segment(SegmentType::eBrowser);
  // This reference keeps the target alive during the whole test. A null after the load therefore
  // comes from what was stored, and not from a target that has died.
  const Strong target = Node::make(browser, L"target");
  for (const bool isBinary : {true, false}) {
    SCOPED_TRACE(isBinary);
    PersistenceOptionGroup::binaryPersistence(isBinary);
    {
      const StrongRef<Holder> holder = Holder::make(segment);
      holder->passive = target;
      holder->strongs = {target};
      segment->addRoot(holder, "holder");
    }
    const Holder* const holder = reload();
    // The list keeps its entry, so its size stays 1 although the reference in it is null.
    ASSERT_TRUE(holder && holder->strongs.size() == 1);
    EXPECT_TRUE(holder->passive.isNull() && holder->strongs.front().isNull());
    segment->impl()->releaseEntities();
  }
}

TEST_F(RefStreamTest, KeysAreToldApartBeforeTheirTargetsAreLoaded) {
  Segment* const zor = asset->segment(SegmentType::eZOR);
  {
    // The three keys point into the other segment, so the set has to be rebuilt while none of
    // their targets exists.
    const StrongRef<Holder> holder = Holder::make(segment);
    for (int i = 0; i < 3; ++i) {
      const Strong node = Node::make(zor, std::to_wstring(i));
      zor->addRoot(node, std::to_string(i));
      holder->set.insert(node);
    }
    segment->addRoot(holder, "holder");
    zor->save(status);
  }
  segment->save(status);
  segment->impl()->releaseEntities();
  zor->impl()->releaseEntities();
  // Reads the design segment alone. The other one stays empty until the keys have been counted.
  const Holder* const holder = load();
  // If the set compared keys by their targets alone, the three would be equal now, and one would
  // remain.
  ASSERT_EQ(holder->set.size(), 3u);
  EXPECT_TRUE(holder->set.begin()->isNull());
  zor->loadMeta(status);
  zor->loadBulk(status);
  // The set was ordered before the targets came. Looking up each real entity shows that the order
  // still holds once the keys have found them.
  for (int i = 0; i < 3; ++i) EXPECT_EQ(holder->set.count(zor->rootEntity(std::to_string(i))), 1u);
}

// Each of the two segments gets 300 holders, and the node of each holder lies in the other
// segment. While both are read at once, a holder may come before or after its node, and either way
// the reference has to be settled at the end.
TEST_F(RefStreamTest, SegmentsLoadedSideBySideFindEachOther) {
  const std::vector<Segment*> both = {segment, asset->segment(SegmentType::eZOR)};
  constexpr int count = 300;
  for (int i = 0; i < count; ++i)
    for (Segment* const from : both) {
      const StrongRef<Holder> holder = Holder::make(from);
      // The comparison serves as an index. For the first segment it is true, so 1, and picks the
      // second one; for the second it is 0 and picks the first.
      holder->node = Node::make(both[from == segment], L"node");
      holder->node->segment()->addRoot(holder->node, "node " + std::to_string(i));
      from->addRoot(holder, std::to_string(i));
    }
  for (Segment* const one : both) one->save(status);
  // Threads meet in a different order from run to run, so one run would prove little.
  for (int run = 0; run < 5; ++run) {
    for (Segment* const one : both) one->impl()->releaseEntities();
    // The meta streams of both are read before the data of either, because a reference may lead to
    // an entity of the other segment right away.
    for (Segment* const one : both) one->loadMeta(status);
    SegmentDataLoader(both, /*multiThreaded*/ true).load(status);
    ASSERT_TRUE(status.isOk());
    for (int i = 0; i < count; ++i)
      for (Segment* const from : both) {
        const StrongRef<Holder> holder = from->rootEntity(std::to_string(i));
        EXPECT_TRUE(holder->node && holder->node == both[from == segment]->rootEntity("node " + std::to_string(i)));
      }
  }
  for (Segment* const one : both) one->impl()->releaseEntities();
}

// One byte of the record is wrong. Then the load fails or finds another entity, but never an object of another class.
TEST_F(RefStreamTest, DamagedReferences) {
  asset->addAssetRef(otherAsset, LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eAbsolute);
  const std::vector<Strong> targets = {makeRoot(asset->segment(SegmentType::eZOR)),
                                       makeRoot(otherAsset->segment(SegmentType::eDesign))};
  {
    const StrongRef<Holder> holder = Holder::make(segment);
    holder->node = Node::make(segment, L"node");
    holder->passives = {targets.begin(), targets.end()};
    holder->strongs = {targets.begin(), targets.end()};
    segment->addRoot(holder, "holder");
  }
  segment->save(status);
  const Alerts alerts;
  for (const wchar_t* const name : {L"BulkStream.dat", L"MetaStream.dat"}) {
    ZipPart* const part = segment->impl()->streamFolder()->getPart(name);
    // Each byte of the stream gets its own load, so the time of the test grows with the number and
    // size of the entities above.
    for (unsigned long long i = 0; i < part->size(); ++i) {
      unsigned char byte = 0;
      part->seek(i);
      part->read(byte);
      // Goes back to the start after writing, because the load reads the part from there.
      const auto write = [&](unsigned char value) {
        part->seek(i);
        part->write(value);
        part->seek(0);
      };
      // Changes the lowest bit, so a number turns into its neighbour, such as 6 into 7. A damaged
      // id is thus likely to name an entity that does exist, which is the case where a wrong class
      // could slip in.
      write(byte ^ 1);
      segment->impl()->releaseEntities();
      Status loading;
      // An exception is one of the allowed outcomes, as is a bad status, so neither is checked.
      // What counts is the state of the entities that remain.
      try {
        segment->loadMeta(loading);
        segment->loadBulk(loading);
      } catch (const std::exception&) {}
      // Takes a snapshot of whatever was loaded, which has to work even for entities that were
      // read in part.
      SegmentSnapshot(segment, SegmentSnapshot::eAll);
      std::vector<Strong> entities;
      segment->entities(entities);
      // The conversion gives null for entities of another class.
      for (const StrongRef<Holder> holder : entities) {
        if (!holder) continue;
        EXPECT_TRUE(!holder->node || holder->node->metaType() == Node::s_metaType());
        holder->strongs.clear();  // because of the damage, the holder may own itself
      }
      // Puts the byte back, so that each round has a single fault.
      write(byte);
    }
  }
  segment->impl()->releaseEntities();
}

// The asset reference is missing. An XML load adds it, with an alert.
TEST_F(RefStreamTest, StrongReferencesNeedReferencedAssets) {
  PersistenceOptionGroup::binaryPersistence(false);
  // This segment isn't released, so the target is in memory during the load. The one thing missing
  // is the reference between the assets.
  const Strong target = makeRoot(otherAsset->segment(SegmentType::eDesign));
  {
    const StrongRef<Holder> holder = Holder::make(segment);
    holder->strong = target;
    segment->addRoot(holder, "holder");
  }
  Alerts alerts;
  const Holder* const holder = reload();
  EXPECT_EQ(alerts.take().size(), 1u);
  EXPECT_TRUE(holder && holder->strong == target);
  // Asks for direct references, so a path through some third asset wouldn't do.
  EXPECT_TRUE(asset->isAssetRefd(otherAsset, /*directOnly*/ true));
}
}
}
