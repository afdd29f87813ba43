// Entities in a segment of their own: no document, no transactions.
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/Segment.h"
#include "Tests/Alerts.h"
#include "Tests/DataModel/entity/Node.h"

#include <gtest/gtest.h>
#include <thread>

namespace Qv::EntityTests {
namespace {
// Members are initialized in the order of their declaration, so both counts are taken before the
// segment is made, although the constructor names only the segment.
struct SegmentTest : testing::Test {
  SegmentTest() : segment(Segment::makeTransientStandalone("scratch")) {}
  ~SegmentTest() override {
    // A test may have closed the segment itself, and then close() must not be called here. The
    // counts after it show that neither an entity nor a segment is left over.
    EXPECT_TRUE(!SegmentImpl::isLiveSegment(segment) || segment->close());
    EXPECT_EQ(Entity::getObjectCount(), entitiesBefore);
    EXPECT_EQ(Segment::getObjectCount(), segmentsBefore);
  }
  const int entitiesBefore = Entity::getObjectCount();
  const int segmentsBefore = Segment::getObjectCount();
  Segment* const segment;
};

TEST_F(SegmentTest, EntitiesLiveAsLongAsTheyAreReferenced) {
  { Node::make(segment); }  // the node ends at once, since nobody has taken a reference
  EXPECT_EQ(segment->entities(), 0u);

  StrongRef<Node> parent = Node::make(segment, L"parent");
  parent->child(Node::make(segment, L"child"));
  // The node that ended above had id 0, so the parent gets 1 and the child 2.
  EXPECT_EQ(parent->id(), 1u);  // no id is given twice
  EXPECT_EQ(parent->child()->id(), 2u);
  EXPECT_EQ(parent->refCount(), 1);
  EXPECT_EQ(segment->entity(2), parent->child());

  const PassiveRef<Node> passive = parent->child();
  segment->addRoot(parent, "b");
  segment->addRoot(parent, "a");
  parent = nullptr;
  // With two names, the first in alphabetical order is given, not the one added first.
  EXPECT_EQ(segment->rootEntity("b")->isRoot(), std::pair(true, std::string("a")));
  EXPECT_EQ(passive->name(), L"child");

  // The name "b" still holds the parent, and the parent holds the child. Only when that name goes
  // too do both end.
  segment->removeRoot("a");
  EXPECT_EQ(segment->entities(), 2u);
  segment->removeRoot("b");
  EXPECT_EQ(segment->entities(), 0u);
  EXPECT_TRUE(passive.isNull() && passive.wasTargetDeleted());
}

TEST_F(SegmentTest, AReferenceMayBeWhatKeepsItsNextTargetAlive) {
  StrongRef<Node> node = Node::make(segment, L"1");
  node->child(Node::make(segment, L"2"));
  node->child()->child(Node::make(segment, L"3"));
  // The right side is a member of the node that this assignment lets go. The new target must be
  // taken before the old one is released, or the source of the assignment would vanish while it is
  // read.
  node = node->child();
  node = StrongRef<Node>(node->child());
  EXPECT_EQ(node->name(), L"3");
  EXPECT_EQ(segment->entities(), 1u);
}

TEST_F(SegmentTest, EntitiesAreAlignedAsTheirClassAsks) {
  struct Wide : Node {
    explicit Wide(Segment* segment) : Node(segment, L"") {}
    alignas(512) double matrix[200] = {};
  };
  for (int i = 0; i < 8; ++i) {
    const StrongRef<Entity> wide = created(new Wide(segment));
    // Being roots keeps all eight alive at different addresses, so one that is aligned by luck is
    // not enough.
    segment->addRoot(wide, std::to_string(i));
    EXPECT_EQ(reinterpret_cast<std::uintptr_t>(wide.target()) % alignof(Wide), 0u);
  }
}

TEST_F(SegmentTest, LongChainsOfOwnersEnd) {
  StrongRef<Node> chain;
  for (int i = 0; i < 100000; ++i) {
    StrongRef<Node> owner = Node::make(segment);
    owner->child(chain);
    chain = owner;
  }
  // Each node owns the one made before it, so node 50000 keeps ids 0 to 50000 alive, which makes
  // 50001. The 49999 above it end with the chain, and ending them by nested calls could exhaust
  // the stack.
  const StrongRef<Node> held = segment->entity(50000);
  chain = nullptr;
  EXPECT_EQ(segment->entities(), 50001u);
}

TEST_F(SegmentTest, ReferencesSurviveTheEndOfTheirSegment) {
  StrongRef<Node> node = Node::make(segment);
  const PassiveRef<Node> passive = node;
  PassiveRef<Node> copy(passive);
  segment->addRoot(node, "root");
  Alerts alerts;
  EXPECT_FALSE(segment->close());  // one entity is still in use
  EXPECT_EQ(alerts.take().size(), 1u);
  EXPECT_FALSE(SegmentImpl::isLiveSegment(segment));
  // The passive reference is empty already, although node still holds the entity.
  EXPECT_TRUE(passive.isNull());
  node = nullptr;
  // The destructor of the fixture skips a segment that is no longer live, so the closing has to be
  // completed here.
  EXPECT_TRUE(segment->close());
  EXPECT_TRUE(copy.isNull());
  EXPECT_EQ(copy.getSegment(), nullptr);
}

TEST_F(SegmentTest, IdsOfEveryKindAreFound) {
  EntityMetaType* const metaType = Node::s_metaType();
  std::vector<StrongRef<Entity>> entities;
  // Small and very large ids in rising order, with neighbours such as 255 and 256. The order
  // matters, because the list at the end must match it.
  const uint64 ids[] = {0, 255, 256, 70000, 1ull << 31, 1ull << 40, (1ull << 63) + 5};
  for (const uint64 id : ids) entities.push_back(metaType->create(segment, id));
  for (std::size_t i = 0; i < std::size(ids); ++i) EXPECT_EQ(segment->entity(ids[i]), entities[i]);
  EXPECT_EQ(segment->entity(1), nullptr);
  EXPECT_EQ(segment->entity(1ull << 41), nullptr);
  // The result is one above the highest id in use, here (1ull << 63) + 5.
  EXPECT_EQ(segment->getHighestId(), (1ull << 63) + 6);

  std::vector<StrongRef<Entity>> listed;
  segment->entities(listed);
  EXPECT_EQ(listed, entities);
}

TEST_F(SegmentTest, ThreadsMakeAndFindEntitiesTogether) {
  constexpr int perThread = 2000;
  std::vector<std::thread> threads;
  // The threads only count what they miss, and the expectation is checked after they have joined.
  std::atomic<int> lost = 0;
  for (int t = 0; t < 4; ++t)
    threads.emplace_back([&] {
      std::vector<StrongRef<Node>> nodes;
      for (int i = 0; i < perThread; ++i) {
        nodes.push_back(Node::make(segment));
        if (segment->entity(nodes.back()->id()) != nodes.back()) ++lost;
        // Drops the oldest node in every third round, so that entities also end while other
        // threads make and find theirs. Of 2000 nodes, 667 go this way and 1333 with the vector.
        if (i % 3 == 0) nodes.erase(nodes.begin());
      }
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(lost, 0);
  // Ids 0 to 7999 were given, so no two threads got the same one.
  EXPECT_EQ(segment->getHighestId(), 4u * perThread);
  EXPECT_EQ(segment->entities(), 0u);
}
}
}
