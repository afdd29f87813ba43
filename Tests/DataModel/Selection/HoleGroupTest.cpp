/*
 * Checks how a group of holes matches faces under different hole types, and which parts of a snap
 * point take part in equality. The hole test feeds the same faces to the group for each type and
 * compares the counts and matches with a table.
 */
#include "DataModel/Selection/HoleGroup.h"
#include "DataModel/Selection/SnapPoint.h"

#include <gtest/gtest.h>

namespace Qv {
namespace {
ObjectPath face(std::uint64_t number) {
  ObjectPath path;
  path.push(nullptr);
  path.leafQualifier(number);
  return path;
}

TEST(HoleGroup, FacesMatchByKindOrByPosition) {
  const struct {
    unsigned type;
    std::size_t holes;
    std::set<ObjectPath> matchingTheFourth;
    // Face 4 is the second face of the second hole. For type 0 its hole has all three faces 3, 4
    // and 5; by position each face makes its own hole, and 4 matches 2, the second face of the
    // first hole.
    std::size_t facesOfItsHole;
  } cases[] = {{0, 3, {face(1), face(2), face(3), face(4), face(5), face(6)}, 3},
               {Hole::eByPosition, 6, {face(2), face(4)}, 1},
               {Hole::eNoType, 0, {}, 0}};
  for (const auto& expected : cases) {
    SCOPED_TRACE(expected.type);
    HoleGroup group({});
    group.setHoleGroupType(Hole::HoleType(expected.type));
    // The inner lists disagree in length, two holes against one entry, so nothing is added and
    // face 7 stays unknown.
    group.addHolesToGroup({{face(7)}, {face(8)}}, {{}}, {{}, {}}, {});
    group.addHolesToGroup({{face(1), face(2)}, {face(3), face(4), face(5)}, {face(6)}}, {{}, {}, {}},
                          {{}, {10, 20, 30}, {}}, {5, 15});
    EXPECT_EQ(group.getAllHoles().size(), expected.holes);
    EXPECT_FALSE(group.contains(face(7)));
    EXPECT_EQ(group.contains(face(5)), group.isKnownType());  // this face is beyond the positions of the first hole
    std::set<ObjectPath> matching;
    EXPECT_EQ(group.getAllMatchingHoles(face(4), matching), expected.holes != 0);
    EXPECT_TRUE(matching == expected.matchingTheFourth);
    const std::optional<Hole> hole = group.getHole(face(4));
    ASSERT_EQ(hole.has_value(), expected.holes != 0);
    if (!hole) continue;
    EXPECT_EQ(hole->getFaces().size(), expected.facesOfItsHole);
    EXPECT_EQ(hole->getSortedAllFaces().size(), 3u);
    EXPECT_EQ(hole->getHoleType(), expected.type);
    EXPECT_EQ(hole->getHoleTop(), (TqGePoint3d{1, 2, 3}));
    EXPECT_EQ(hole->getTotalDepth(), 2);
    EXPECT_EQ(hole->getSegmentHeight(-1) + hole->getSegmentHeight(1) + hole->getSegmentHeight(2), 1.5);
  }
}

TEST(SnapPoint, OnlyItsPlaceAndFrameAreCompared) {
  const SnapPoint snap(ESnapPointType(30), {1, 2, 3}, face(1), {0, 1, 0}, true, face(2), {0, 0, 1}, face(3));
  SnapPoint other = snap;
  // The shift of 1e-8 is within the tolerance of the comparison, and the path given with the point
  // does not count.
  other.pointAndObjectPath({1, 2, 3 + 1e-8}, face(9));
  other.tangentPointData({1, 2, 3});
  other.setReducedTolerance(false);
  EXPECT_TRUE(other == snap && snap.isTangentSnapPoint());
  EXPECT_TRUE(snap.zAxis().isEqualTo({0, 1, 0}));
  other.xAxisReferenceObjectPath(face(9));
  EXPECT_FALSE(other == snap);
  EXPECT_FALSE(SnapPoint(ESnapPointType(34)).isTangentSnapPoint());
}
}
}
