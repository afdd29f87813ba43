/*
 * Checks that an entity can be found again when its document is reloaded, or when another version
 * of the document is open. References are first made passive, relative to a segment elsewhere, so
 * that they hold a description of the target instead of the target. The tests then ask for the
 * matching segment or entity in some asset. The linked tests add references that go through a link
 * between documents, and a set whose keys change their state while they are in it.
 */
#include "DataModel/Refs/XSegEntityRef.h"
#include "DataModel/Utility/EntityAcrossVersions.h"
#include "Tests/DataModel/Links/LinkedDocuments.h"
#include "Tests/DataModel/Selection/ShapesTest.h"

#include <set>

namespace Qv::Shapes {
namespace {
using EntityAcrossVersionsTest = ShapesTest;
using Utility::EntityAcrossVersions;

TEST_F(EntityAcrossVersionsTest, AnEntityIsFoundAgainAfterAReload) {
  const EntityAcrossVersions first(add(nullptr, L"first"));
  Shape* const shape = add(nullptr, L"shape");
  const uint64 id = shape->id();
  const EntityAcrossVersions value(shape), empty(static_cast<Entity*>(nullptr));
  PassiveRef<Entity> pending(shape);
  EXPECT_TRUE(Utility::isEntityLoaded(pending));
  // Makes the reference passive as seen from another document's segment, which turns it into a
  // reference across segments.
  Utility::passivatePassiveRef(pending, createDocument()->activeAsset()->segment(SegmentType::eDesign));
  EXPECT_TRUE(pending.isXSeg());
  // Taken before the document closes, for comparison with what the passive reference still knows
  // afterwards.
  const boost::uuids::uuid guid = asset->guid();
  save();
  ASSERT_TRUE(document->close());
  // Ordering must work while the entities are unloaded, with the empty value before all others.
  EXPECT_TRUE(empty < first && first < value && empty == EntityAcrossVersions(PassiveRef<Entity>()));
  EXPECT_EQ(Utility::getAssetGuid(pending), guid);
  EXPECT_FALSE(Utility::getAssetGuid({}) || Utility::isEntityLoaded(pending));

  Status status;
  use(DocumentMgr::get()->open(filePath(), status, nullptr));
  // Refreshing fails in a segment of the wrong type, and an empty value finds nothing even in the
  // right one.
  EXPECT_FALSE(value.refresh(asset->segment(SegmentType::eZOR)) || empty.refresh(segment));
  ASSERT_TRUE(value.refresh(segment));
  EXPECT_EQ(segment->entity(id), value.entity());
  EXPECT_EQ(Utility::findNewSegment(pending, asset), segment);
  StrongRef<Entity> match;
  bool sameAsset = false;
  // A false result means that the asset is unrelated, which differs from an entity that is missing
  // in a related one.
  EXPECT_FALSE(Utility::matchEntityInAsset(pending, createDocument()->activeAsset(), match, sameAsset));
  EXPECT_TRUE(Utility::matchEntityInAsset(pending, asset, match, sameAsset));
  EXPECT_EQ(match, value.entity());
}

TEST_F(EntityAcrossVersionsTest, AnEntityIsMatchedInAnotherVersionOfItsDocument) {
  Shape* const shared = add(nullptr, L"shared");
  save();
  const auto older = folder.path() / "older.design";
  std::filesystem::copy_file(filePath(), older);
  // Added after the copy was made, so the older file knows shared but not later.
  Shape* const later = add(nullptr, L"later");
  Status status;
  Asset* const olderAsset = DocumentMgr::get()->open(older.wstring(), status, nullptr)->activeAsset();
  olderAsset->fullyInitializeIfNeeded(status);
  StrongRef<Entity> match;
  bool sameAsset = true;
  // Returns true because the asset is a version of the same document, yet match stays empty
  // because the entity isn't in it. Callers have to check both. The flag starts as true to show
  // that the call resets it.
  EXPECT_TRUE(Utility::matchEntityInAsset(later, olderAsset, match, sameAsset));
  EXPECT_FALSE(match || sameAsset);
  EXPECT_TRUE(Utility::matchEntityInAsset(shared, olderAsset, match, sameAsset));
  EXPECT_TRUE(match && match->asset() == olderAsset && match->id() == shared->id());
  EXPECT_TRUE(Utility::matchEntityInAsset(shared, asset, match, sameAsset));
  EXPECT_TRUE(sameAsset && match.target() == shared);
}

using LinkedVersionsTest = LinkedDocumentsTest;

TEST_F(LinkedVersionsTest, AReferenceThroughALinkFindsItsSegmentInEachVersion) {
  make("bolt");
  make("top", {"bolt"});
  Document* const top = open("top");
  const StrongRef<Node> bolt = root(top, "bolt")->child();
  PassiveRef<Entity> pending(bolt.target());
  Utility::passivatePassiveRef(pending, root(top)->segment());
  ASSERT_TRUE(pending.isXSeg());
  EXPECT_EQ(pending.xSegRef()->linkInfo(), onlyLink(top));
  EXPECT_EQ(Utility::getAssetGuid(pending), bolt->asset()->guid());
  EXPECT_EQ(Utility::findNewSegment(pending, bolt->asset()), bolt->segment());
  EXPECT_FALSE(Utility::findNewSegment(pending, top->asset(0u)));

  std::filesystem::copy_file(file("bolt"), file("other"));
  Document* const other = open("other");
  other->lineageUrl(L"urn:lineage:bolt");
  // A copy of the file with a lineage of its own is not enough. The link must carry the same
  // lineage before the other document counts as a version of its target.
  EXPECT_FALSE(Utility::findNewSegment(pending, other->asset(0u)));
  onlyLink(top)->lineageUrn(other->lineageUrl());
  EXPECT_EQ(Utility::findNewSegment(pending, other->asset(0u)), root(other)->segment());
  StrongRef<Entity> match;
  bool sameAsset = true;
  EXPECT_TRUE(Utility::matchEntityInAsset(pending, other->asset(0u), match, sameAsset));
  EXPECT_TRUE(match == root(other) && !sameAsset);
  Status status;
  // Matching in another version leaves the reference alone: loading it still leads to the original
  // bolt.
  pending.loadTarget(status);
  EXPECT_EQ(pending.getTarget(), bolt.target());
}

TEST_F(LinkedVersionsTest, ASetKeepsItsKeysWhileTheirTargetsAreLoaded) {
  make("bolt");
  make("nut");
  make("top", {"bolt", "nut"});
  Document* const top = open("top");
  std::vector<StrongRef<Node>> nodes;
  // Five nodes in each of three segments make fifteen keys: five direct references into top and
  // ten passive ones through the links.
  for (Segment* const segment :
       {root(top)->segment(), root(top, "bolt")->child()->segment(), root(top, "nut")->child()->segment()})
    for (int i = 0; i < 5; ++i) nodes.push_back(Node::make(segment));
  std::set<PassiveRef<Entity>> refs;
  for (const StrongRef<Node>& node : nodes) {
    PassiveRef<Entity> ref(node.target());
    if (node->segment() != root(top)->segment()) Utility::passivatePassiveRef(ref, root(top)->segment());
    refs.insert(ref);
  }
  ASSERT_EQ(refs.size(), nodes.size());
  for (const PassiveRef<Entity>& ref : refs) {
    Status status;
    // Loading changes a key inside the set, which is sound only if the order ignores whether a
    // target is loaded. Otherwise the tree would be out of order and lookups would miss keys.
    const_cast<PassiveRef<Entity>&>(ref).loadTarget(status);
    EXPECT_TRUE(ref && status.isOk());
  }
  EXPECT_TRUE(std::ranges::is_sorted(refs, std::less<>()));
  // Looks up with direct references, which must equal the keys that began as passive ones.
  for (const StrongRef<Node>& node : nodes) EXPECT_TRUE(refs.contains(node.target()));
}
}
}
