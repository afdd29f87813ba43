/*
 * Measures distances, angles and lengths between shapes that stand in moved, turned, scaled and
 * mirrored groups, and compares them with numbers worked out by hand. The shapes are selected by
 * their path texts, so the same measurements can be repeated after renaming, deleting, undoing and
 * reopening. The manager is shared by all tests, so settings such as the delta system and the
 * selection types must be put back.
 */
#include "DataModel/Selection/IMeasureClient.h"
#include "DataModel/Selection/MeasureMgr.h"
#include "Tests/DataModel/Selection/ShapesTest.h"

#include <cmath>
#include <numbers>

namespace Qv::Shapes {
namespace {
class MeasureMgrTest : public ShapesTest {
protected:
  // Puts the delta system back even when a test stops early, because the manager outlives the
  // fixture.
  ~MeasureMgrTest() override { mgr.deltaCoordSystem(MeasureMgr::eOwnSystem); }
  // Measures the two selections. The answer is not a number when nothing was measured.
  double measure(const StrongRef<LogicalSelection>& a, const StrongRef<LogicalSelection>& b,
                 MeasureMgr::EMeasureType type) {
    // NaN fails each comparison with a number, so a measurement that was refused cannot pass on a
    // result left from an earlier one.
    return mgr.measure(a, b, type, result, {}) ? result.value : std::nan("");
  }
  MeasureMgr& mgr = *MeasureMgr::get();
  MeasureMgr::MeasureResult result;
};

TEST_F(MeasureMgrTest, ShapesInTurnedGroupsAreMeasuredRenamedDeletedUndoneAndReopened) {
  // The inner group stands at (10000, 10010, 5) and is turned by 135 degrees in all.
  Shape* const outer = add(nullptr, L"outer", Shape::eGroup, {10000, 10000, 0, 90});
  Shape* const inner = add(outer, L"inner", Shape::eGroup, {10, 0, 5, 45});
  const std::string edge = textOf(add(inner, L"edge", Shape::eSegment, {0, 0, 0, 4, 0, 0}));
  const std::string ring = textOf(add(inner, L"ring", Shape::eCircle, {0, 0, 1, 1, 0, 0, 2}));
  const std::string rail = textOf(add(outer, L"rail", Shape::eSegment, {10, 0, 5, 30, 0, 5}));
  const std::string floor = textOf(add(nullptr, L"floor", Shape::ePlane, {0, 0, 0, 0, 0, 1}));
  const auto expectNumbers = [&] {
    // In the world the edge points to 135 degrees and the rail to 90, which leaves 45. They meet
    // at (10000, 10010, 5), and the first point is the middle of the edge, 2 from there.
    EXPECT_NEAR(measure(select(edge), select(rail), angleType), std::numbers::pi / 4, 1e-11);
    EXPECT_EQ(result.secondPoint, (TqGePoint3d{10000, 10010, 5}));
    EXPECT_EQ(result.firstPoint, (TqGePoint3d{10000 - std::sqrt(2.0), 10010 + std::sqrt(2.0), 5}));
    // The circle has radius 2 and stands upright, with its centre at height 5 + 1 = 6. Its lowest
    // point is 4 above the floor.
    EXPECT_NEAR(measure(select(floor), select(ring), distanceType), 4, 1e-9);
    // The circle measures, so the point on the circle comes first.
    EXPECT_EQ(result.firstPoint, (TqGePoint3d{10000, 10010, 4}));
    EXPECT_TRUE(mgr.measure(select(edge), lengthType, result, {}));
    EXPECT_NEAR(result.value, 4, 1e-9);
    EXPECT_TRUE(mgr.isFullArc(select(ring)));
    EXPECT_FALSE(mgr.isFullArc(select(edge)));
  };
  expectNumbers();

  // A pick on the far side of the vertex measures the other angle.
  const StrongRef<LogicalSelection> pickedRail = select(rail);
  // The rail runs from x = 10 to x = 30 in the outer group and meets the edge at 10. A hit at x =
  // 2 lies on the other side, so 180 - 45 = 135 degrees are measured.
  pickedRail->hitInfo({2, 0, 5}, {}, LogicalSelection::eSelection);
  EXPECT_NEAR(measure(select(edge), pickedRail, angleType), 3 * std::numbers::pi / 4, 1e-11);
  // Selecting the rail again gives this same object, so its hit must be reset before the numbers
  // are checked once more.
  pickedRail->makeHitInfoNominal(LogicalSelection::eSelection);

  const KindFilter groups(Shape::eGroup, L"Groups");
  const SelectionFilterContext context(0, /*filteringForPreselection*/ false);
  // The filter turns the pick of the ring into its nearest group, the inner one. The new names
  // below follow this order: edge, inner group, floor.
  picked.batchChange({select(edge), groups.filter(select(ring), &context), select(floor)}, {});
  std::vector<ObjectPath> paths;
  for (const StrongRef<Selection>& member : picked.selections()) paths.push_back(shapeOf(member)->path());
  save();
  EXPECT_TRUE(run(RequestPtr(RenameRequest::make(asset, paths, {L"E", L"I", L"F"}))));
  EXPECT_EQ(tree(), "outer(I(E ring) rail) F");

  const StrongRef<LogicalSelection> oldRing = select(ring);
  // The edge lies below the inner group, which is selected too, so it is dropped and two
  // selections remain.
  picked.extractChildSelections();
  ASSERT_EQ(picked.size(), 2u);
  {
    TransactedRequestProcessor processor(asset, "Delete");
    // Each deletion also takes the shape out of the picked set, and this ends the loop.
    while (Shape* const shape = picked.empty() ? nullptr : shapeOf(picked.selections().front()))
      ASSERT_TRUE(processor.execute(RequestPtr(shape->provideDeleteRequest(shape->path())).get()));
  }
  EXPECT_EQ(tree(), "outer(rail)");
  // Both deletions went through one processor, so a single undo brings back everything.
  undo();
  // The ring exists again, but the selection made before the deletion stays ended. The numbers
  // below come from fresh selections of the same texts.
  EXPECT_FALSE(mgr.isFullArc(oldRing));
  EXPECT_TRUE(std::isnan(measure(oldRing, select(floor), distanceType)));
  expectNumbers();

  saveAndReopen();
  EXPECT_TRUE(pickedRail->isRetired());
  EXPECT_EQ(tree(), "outer(I(E ring) rail) F");
  expectNumbers();
}

// The figures stand in the inner group, except for the floor. The expected numbers follow from plain trigonometry.
TEST_F(MeasureMgrTest, FlatAnglesKeepTheirNumbersInScaledAndMirroredGroupsFarAway) {
  constexpr double pi = std::numbers::pi;
  for (const double scale : {1.0, -1.0, 0.01, -25.4})
    for (const double angle : {3e-6, 1e-3, 0.3, 1.5, pi - 1e-3, pi - 3e-6}) {
      SCOPED_TRACE(testing::Message() << "scale " << scale << ", angle " << angle);
      // Lengths grow by the outer scale times the inner scale of 2. A negative scale mirrors but
      // leaves lengths positive, hence the absolute value.
      const double c = std::cos(angle), s = std::sin(angle), size = 2 * std::abs(scale);
      Shape* const outer = add(nullptr, L"outer", Shape::eGroup, {10000, -10000, 10000, 37, scale});
      Shape* const inner = add(outer, L"inner", Shape::eGroup, {3, 4, 5, 110, 2});
      const auto figure = [&](Shape::EKind kind, const std::vector<double>& numbers) {
        return select(add(inner, L"figure", kind, numbers));
      };
      // The plane goes through (3, 4, 5), the origin of the inner group, so it coincides with
      // height 0 in that group.
      const auto floor = select(add(outer, L"floor", Shape::ePlane, {3, 4, 5, 0, 0, 1}));
      const auto level = figure(Shape::ePlane, {80, 7, 0, 0, 0, 1});
      const auto ramp = figure(Shape::ePlane, {60 * c, -2, 60 * s, -s, 0, c});
      const auto rail = figure(Shape::eSegment, {10, 3, 0, 90, 3, 0});
      const auto rising = figure(Shape::eSegment, {100 * c, 0, 100 * s, 20 * c, 0, 20 * s});
      const auto crossing = figure(Shape::eSegment, {-30 * c, 0, -30 * s, 70 * c, 0, 70 * s});
      const auto ring = figure(Shape::eCircle, {0, 0, 9, -s, 0, c, 8});

      // The segment climbs at the given angle and its lower end is 20 from the origin, so it is 20
      // * s above the floor.
      EXPECT_NEAR(measure(rising, floor, distanceType), 20 * s * size, 1e-9);
      EXPECT_NEAR(measure(crossing, floor, distanceType), 0, 1e-9);
      // The centre is 9 above the floor, and the circle, tilted by the angle, reaches down by 8 *
      // s.
      EXPECT_NEAR(measure(ring, floor, distanceType), (9 - 8 * s) * size, 1e-9);
      EXPECT_NEAR(measure(rising, level, angleType), angle, 1e-10);
      EXPECT_NEAR(measure(level, ramp, angleType), angle, 1e-10);
      EXPECT_NEAR(measure(rail, rising, angleType), angle, 1e-10);
      const TqGeVector3d arm1 = result.firstPoint - result.secondPoint, arm2 = result.thirdPoint - result.secondPoint;
      EXPECT_NEAR(arm1.angleTo(arm2), angle, 1e-9);  // the lines are skew, but the three points still show their angle
    }
}

TEST_F(MeasureMgrTest, ComponentsOfADistanceFormAChainInEachSystem) {
  Shape* const turned = add(nullptr, L"turned", Shape::eGroup, {0, 0, 0, 90});
  const auto a = select(add(nullptr, L"a", Shape::ePoint, {0, 0, 0}));
  const auto b = select(add(turned, L"b", Shape::ePoint, {-4, -3, 12}));  // (3, -4, 12) in the world
  const struct {
    MeasureMgr::EMeasureDeltaCoordSystem system;
    MeasureMgr::EMeasureType type;
    double value;
    TqGePoint3d from, to;
  } cases[] = {
      {MeasureMgr::eWorld, MeasureMgr::eDeltaX, 3, {0, 0, 12}, {3, 0, 12}},
      {MeasureMgr::eWorld, MeasureMgr::eSecondDeltaY, -4, {3, 0, 12}, {3, -4, 12}},
      {MeasureMgr::eWorld, distanceType, 13, {0, 0, 0}, {3, -4, 12}},
      {MeasureMgr::eOwnSystem, MeasureMgr::eDeltaX, 3, {0, 0, 0}, {3, 0, 0}},
      {MeasureMgr::eOwnSystem, MeasureMgr::eDeltaZ, 12, {3, -4, 0}, {3, -4, 12}},
      {MeasureMgr::eOtherSystem, MeasureMgr::eDeltaX, -4, {0, 0, 12}, {0, -4, 12}},
      {MeasureMgr::eOtherSystem, MeasureMgr::eDeltaY, -3, {0, -4, 12}, {3, -4, 12}},
  };
  for (const auto& c : cases) {
    SCOPED_TRACE(testing::Message() << c.system << " " << c.type);
    mgr.deltaCoordSystem(c.system);
    EXPECT_NEAR(measure(a, b, c.type), c.value, 1e-12);
    EXPECT_EQ(result.firstPoint, c.from);
    EXPECT_EQ(result.secondPoint, c.to);
  }

  const auto c = select(add(nullptr, L"c", Shape::ePoint, {4, 3, 0}));
  // The middle argument is the vertex. Seen from a, the directions (3, -4, 12) and (4, 3, 0) have
  // the product 12 - 12 = 0, a right angle.
  ASSERT_TRUE(mgr.measure(b, a, c, MeasureMgr::eThreePoints, result));
  EXPECT_NEAR(result.value, std::numbers::pi / 2, 1e-12);
  EXPECT_EQ(result.firstPoint, (TqGePoint3d{3, -4, 12}));
  // Refused in turn are a type that does not take three selections, a group in place of a point,
  // and an invalid selection.
  EXPECT_FALSE(mgr.measure(b, a, c, MeasureMgr::eDeltaZ, result));
  EXPECT_FALSE(mgr.measure(b, a, select(turned), MeasureMgr::eThreePoints, result));
  c->invalidate();
  EXPECT_FALSE(mgr.measure(b, a, c, MeasureMgr::eThreePoints, result));
}

TEST_F(MeasureMgrTest, ClientsContributeFiltersAndLoops) {
  struct Client : IMeasureClient {
    explicit Client(MeasureMgr::Filters own) : filters(std::move(own)) {}
    void onGetFilters(MeasureMgr::Filters& wanted) override { wanted = filters; }
    bool getLoopSelections(const StrongRef<LogicalSelection>& of, std::vector<StrongRef<Selection>>& loop) override {
      if (knowsLoops) loop.push_back(of);
      return knowsLoops;
    }
    MeasureMgr::Filters filters;
    bool knowsLoops = false;
  };
  using Type = MeasureMgr::ESelectionType;
  using List = std::vector<SelectionFilter*>;
  KindFilter points(Shape::ePoint, L"Points"), planes(Shape::ePlane, L"Planes");
  Client first({{Type(1), {&points}}, {Type(0x80000000), {&planes}}});
  mgr.initialize();
  {
    Client second({{Type(2), {&planes}}});
    // A new client's filters are not in the list until initialize asks for them.
    EXPECT_EQ(mgr.allFilters(), List{&points});
    mgr.initialize();
    EXPECT_EQ(mgr.allFilters(), (List{&points, &planes}));
    second.knowsLoops = true;
    std::vector<StrongRef<Selection>> loop;
    // The first client knows no loops, so the question has to go on to the second.
    EXPECT_TRUE(mgr.getLoopSelections(select(add(nullptr, L"a")), loop));
    EXPECT_EQ(loop.size(), 1u);
  }
  // The filters of the second client vanish together with it, without another initialize.
  EXPECT_EQ(mgr.allFilters(), List{&points});
  // The mask has the bits 2 and 0x80000000. The client behind bit 2 is gone, so just the planes of
  // the first one are left.
  mgr.selectionTypes(0x80000002);
  EXPECT_EQ(mgr.allFilters(), List{&planes});
  // Sets the types back for the tests that share the manager.
  mgr.selectionTypes(63);
}
}
}
