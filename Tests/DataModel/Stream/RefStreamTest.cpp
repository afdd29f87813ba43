// References of every kind to every place, stored in both forms.
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Refs/XSegEntityRef.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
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

struct Holder : Entity {
  QV_ENTITY_CLASS(Holder)

public:
  static StrongRefCreator<Holder> make(Segment* pSegment) {
    auto* const pHolder = new Holder(pSegment);
    pHolder->postCreation(DataChange::eTransacted);
    return StrongRefCreator<Holder>(pHolder);
  }
  explicit Holder(Segment* pSegment) : Entity(pSegment) { initializeMemberSetIfNeeded(); }
  Holder(Segment* pSegment, uint64 id) : Entity(pSegment, id) { initializeMemberSetIfNeeded(); }
  std::wstring onToString() override { return {}; }

  Passive passive;
  Strong strong;
  std::vector<Passive> passives;
  std::list<Strong> strongs;
  std::pair<Passive, Strong> pair;
  std::map<int, Passive> map;
};
QV_IMPLEMENT_ENTITY_CLASS(Holder, Entity, "", "RefStreamTest.Holder", 0)

void Holder::initializeMemberSet(std::uint32_t, MemberSet* pSet) {
#define X(name) pSet->addNewMember(#name, &name);
  X(passive) X(strong) X(passives) X(strongs) X(pair) X(map)
#undef X
}

struct RefStreamTest : DocumentsTest {
  Document* const document = createDocument();
  Asset* const asset = document->asset(0u);
  Asset* const otherAsset = createAsset(document, L"Other");
  Segment* const segment = asset->segment(SegmentType::eDesign);
  Status status;

  RefStreamTest() { document->impl()->zipPackage(ZipPackage::create({}, status)); }
  ~RefStreamTest() override { PersistenceOptionGroup::binaryPersistence(true); }
  Strong makeRoot(Segment* pSegment) {
    const Strong node = Node::make(pSegment, L"target");
    pSegment->addRoot(node, "target");
    pSegment->save(status);
    return node;
  }
  Holder* reload() {
    segment->save(status);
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
    if (isBinary) asset->addAssetRef(otherAsset, LinkMgmtType::ELinkType::eRequired, LinkMgmtType::EPathType::eAbsolute);
    const std::vector<Strong> targets = {makeRoot(asset->segment(SegmentType::eZOR)),
                                         {},
                                         makeRoot(otherAsset->segment(SegmentType::eDesign)),
                                         makeRoot(otherAsset->segment(SegmentType::eZOR))};
    {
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
    const Strong own = segment->rootEntity("own");
    const std::vector<Passive> passives(targets.begin(), targets.end());
    EXPECT_TRUE(own && holder->passive == targets[0] && holder->strong == targets[2]);
    EXPECT_TRUE(holder->pair.first == targets[3] && holder->pair.second == own);
    EXPECT_TRUE(std::equal(passives.begin(), passives.end(), holder->passives.begin()));
    EXPECT_TRUE(std::equal(targets.begin(), targets.end(), holder->strongs.begin()));
    EXPECT_TRUE(holder->passives.size() == 5 && holder->passives.back() == own && holder->strongs.back() == own);
    EXPECT_TRUE(holder->map.at(1) == targets[2] && holder->map.at(2).isNull() && holder->map.at(3) == own);
    EXPECT_TRUE(*holder->getValue<Passive>("value") == targets[3]);
    EXPECT_TRUE(*holder->getValue<std::vector<Strong>>("values") == targets);
    for (const auto& target : targets)
      if (target) target->segment()->removeRoot("target");
    segment->impl()->releaseEntities();
  }
}

TEST_F(RefStreamTest, TargetsInOtherDocumentsStayPending) {
  const boost::uuids::uuid uuid = UuidGenerator::generateRandomUuid();
  const std::wstring assetGuid = fromUuid(UuidGenerator::generateRandomUuid());
  for (const bool isBinary : {true, false}) {
    SCOPED_TRACE(isBinary);
    PersistenceOptionGroup::binaryPersistence(isBinary);
    {
      const StrongRef<Holder> holder = Holder::make(segment);
      holder->passive.setTarget(segment, uuid, L"urn:1", assetGuid, 3, 7, "Some.Class");
      holder->strong.setTarget(segment, uuid, L"urn:1", assetGuid, 3, 8, "Some.Class");
      holder->passives = {{}, holder->passive};
      segment->addRoot(holder, "holder");
    }
    const Holder* const holder = reload();
    ASSERT_TRUE(holder && holder->passives.size() == 2);
    for (const Passive* const pRef : {&holder->passive, &holder->passives[1]}) {
      ASSERT_TRUE(pRef->isXSeg());
      EXPECT_EQ(pRef->getTargetDocUuid(), uuid);
      EXPECT_EQ(pRef->getTargetDocUrn(), L"urn:1");
      EXPECT_EQ(pRef->getTargetAssetGuidStr(), assetGuid);
      EXPECT_EQ(pRef->getTargetSegmentId(), 3u);
      EXPECT_EQ(pRef->xSegRef()->targetEntityId(), 7u);
      EXPECT_EQ(pRef->getMetaIdStr(), "Some.Class");
    }
    EXPECT_TRUE(holder->passives[0].isNull() && !holder->passives[0].isXSeg());
    ASSERT_TRUE(holder->strong.xSegRef());
    EXPECT_EQ(holder->strong.xSegRef()->targetEntityId(), 8u);
    segment->impl()->releaseEntities();
  }
}

// In XML the missing declaration is made good, with an alert.
TEST_F(RefStreamTest, StrongReferencesNeedReferencedAssets) {
  PersistenceOptionGroup::binaryPersistence(false);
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
  EXPECT_TRUE(asset->isAssetRefd(otherAsset, /*directOnly*/ true));
}
}
}
