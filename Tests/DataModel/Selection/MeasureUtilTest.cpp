/*
 * Checks MeasureUtil's distances and angles, and the curve and plane operations next to them,
 * against figures whose answers can be worked out by hand. Each test runs twice, with toWorld as
 * constructed and with a turned frame far from the origin. Inputs go through toWorld before the
 * call and expected points before the comparison, so figures are written in local coordinates and
 * values must agree at both places.
 */
#include "DataModel/Selection/MeasureUtil.h"

#include <cmath>
#include <gtest/gtest.h>
#include <numbers>

namespace Qv {
namespace {
// Builds figures at one place of the world, and checks results against points of that place.
struct Place {
  using Point = TqGePoint3d;
  using Vector = TqGeVector3d;
  using Result = MeasureUtil::MeasureResult;
  static constexpr double degree = std::numbers::pi / 180;

  Point at(Point point) const { return toWorld * point; }
  TqGeLineSeg3d segment(Point start, Point end) const { return {at(start), at(end)}; }
  TqGeLine3d line(Point point, Vector direction) const { return {at(point), toWorld * direction}; }
  TqGePlane plane(Point point = {}, Vector normal = {0, 0, 1}) const { return {at(point), toWorld * normal}; }
  // An arc in the x-z plane. Its angles count from x towards z.
  TqGeCircArc3d upright(double height, double from, double to) const {
    // The arc's second axis is normal x reference = (0, -1, 0) x (1, 0, 0) = (0, 0, 1), so 90
    // degrees is the top. With radius 2 and height 5, the lowest point is at 270 degrees and z =
    // 3.
    return {at({0, 0, height}), toWorld * Vector{0, -1, 0}, toWorld * Vector{1, 0, 0}, 2, from * degree, to * degree};
  }
  void expectPoints(const Result& result, const std::vector<Point>& points) const {
    const Point found[] = {result.firstPoint, result.secondPoint, result.thirdPoint};
    // Only the points listed are compared, so an empty list checks none, while a single {} in it
    // stands for the origin. More than three would read past the end of found.
    for (std::size_t i = 0; i < points.size(); ++i)
      EXPECT_LT(found[i].distanceTo(at(points[i])), 1e-7) << "point " << i;
  }
  TqGeMatrix3d toWorld;
};

class MeasureUtilTest : public testing::TestWithParam<bool>, public Place {
protected:
  MeasureUtilTest() {
    // The three vectors are perpendicular and of length 1, since 4 + 4 + 1 = 9 and each is divided
    // by 3. The frame therefore turns and shifts without scaling, and expected lengths and angles
    // need no conversion.
    if (GetParam())
      toWorld.setCoordSystem({10000, -10000, 10000}, Vector{2, 2, 1} / 3, Vector{-2, 1, 2} / 3, Vector{1, -2, 2} / 3);
  }
};
INSTANTIATE_TEST_SUITE_P(AtTheOriginAndFarAway, MeasureUtilTest, testing::Bool());

TEST_P(MeasureUtilTest, DistancesOfCurvesFromAPlane) {
  const auto expect = [&](const char* name, const TqGeCurve3d& curve, double distance, std::vector<Point> points) {
    SCOPED_TRACE(name);
    Result result;
    ASSERT_TRUE(MeasureUtil::getCurvePlaneDistance(curve, plane(), result));
    EXPECT_NEAR(result.value, distance, 1e-9);
    // Ties the reported points to the number: the first two must be as far apart as the value
    // says.
    EXPECT_NEAR(result.firstPoint.distanceTo(result.secondPoint), distance, 1e-9);
    expectPoints(result, points);
  };
  expect("flat above", segment({100, 0, 1 + 100 * std::tan(degree)}, {0, 0, 1}), 1, {{0, 0, 1}, {0, 0, 0}});
  expect("flat through", segment({-50, 0, -50 * std::tan(5 * degree)}, {100, 0, 100 * std::tan(5 * degree)}), 0, {{}});
  expect("below", segment({1, 2, -3}, {1, 2, -7}), 3, {{1, 2, -3}, {1, 2, 0}});
  expect("parallel", segment({1, 0, 4}, {9, 0, 4}), 4, {{1, 0, 4}});
  expect("line", line({0, 0, 5}, {1, 0, 1}), 0, {{-5, 0, 0}});
  expect("circle above", upright(5, 0, 360), 3, {{0, 0, 3}});
  expect("circle below", upright(-5, 0, 360), 3, {{0, 0, -3}});
  // Heights are 5 + 2 sin(angle): 6 at 30 degrees and 5 at 180. The low point at 270 is outside
  // the arc, so the end is nearest.
  expect("arc, at its end", upright(5, 30, 180), 5, {{-2, 0, 5}});
  // The arc runs from 270 through 360 to 90. Its height 1 + 2 sin(angle) is zero at 210 and 330
  // degrees, and only 330 is on it, at x = 2 cos(330) = sqrt(3). The next arc holds 210 instead.
  expect("arc through", upright(1, 270, 90), 0, {{std::sqrt(3.0), 0, 0}});
  expect("arc through, on the other side", upright(1, 90, 270), 0, {{-std::sqrt(3.0), 0, 0}});
  expect("level circle", TqGeCircArc3d(at({0, 0, 2}), toWorld * Vector{0, 0, 1}, toWorld * Vector{1, 0, 0}, 3, 0, 1), 2,
         {{3, 0, 2}});
}

TEST_P(MeasureUtilTest, ClosestPointsOfSegmentsAndArcs) {
  EXPECT_EQ(segment({0, 0, 0}, {4, 0, 0}).closestPointTo(at({1, 5, 0})), at({1, 0, 0}));
  EXPECT_EQ(segment({0, 0, 0}, {4, 0, 0}).closestPointTo(at({9, 5, 0})), at({4, 0, 0}));
  EXPECT_EQ(upright(0, 0, 180).closestPointTo(at({0, 3, 7})), at({0, 0, 2}));
  EXPECT_EQ(upright(0, 0, 180).closestPointTo(at({-1, 0, -7})), at({-2, 0, 0}));
  EXPECT_EQ(upright(0, 0, 180).closestPointTo(at({0, 3, 0})), at({2, 0, 0}));
  EXPECT_TRUE(upright(0, 10, 370).isClosed());
  EXPECT_FALSE(upright(0, 10, 10).isClosed());
  EXPECT_FALSE(upright(0, 0, 359).isClosed());
}

TEST_P(MeasureUtilTest, AnglesOfLines) {
  const auto expect = [&](const char* name, Point through, Vector direction, Point pick1, Point pick2, double degrees,
                          std::vector<Point> points) {
    SCOPED_TRACE(name);
    Result result;
    ASSERT_TRUE(MeasureUtil::getCurveCurveAngle(segment({-7, 0, 0}, {9, 0, 0}), at(pick1), line(through, direction),
                                                at(pick2), result));
    EXPECT_NEAR(result.value, degrees * degree, 1e-11);
    expectPoints(result, points);
  };
  expect("right", {0, 5, 0}, {0, 1, 0}, {2, 0, 0}, {0, 3, 0}, 90, {{2, 0, 0}, {0, 0, 0}, {0, 3, 0}});
  expect("acute", {5, 5, 0}, {1, 1, 0}, {2, 1, 0}, {3, 3, 0}, 45, {{2, 0, 0}, {0, 0, 0}, {3, 3, 0}});
  expect("obtuse", {5, 5, 0}, {1, 1, 0}, {-2, 0, 0}, {3, 3, 0}, 135, {{-2, 0, 0}});
  // A pick at the vertex gives no side, so the arm is expected to run 1 along the segment's own
  // direction. A pick only 1e-5 away does choose a side, as the next case shows.
  expect("picked at the vertex", {5, 5, 0}, {1, 1, 0}, {0, 0, 0}, {3, 3, 0}, 45, {{1, 0, 0}});
  expect("picked beside the vertex", {5, 5, 0}, {1, 1, 0}, {1e-5, 0, 0}, {-1e-5, -1e-5, 0}, 135, {});
  expect("skew", {0, 0, 4}, {0, 1, 0}, {2, 0, 0}, {0, 3, 4}, 90, {{2, 0, 0}, {0, 0, 0}, {0, 3, 0}});
  // The line passes 3.3e-6 above the segment. That is more than the 1e-7 allowed by expectPoints,
  // so the third point has to be brought down to the vertex's level even 900 units out.
  expect("barely skew", {0.7, 0.7, 3.3e-6}, {1, 1, 0}, {2, 0, 0}, {900, 900, 0}, 45, {{2, 0, 0}, {}, {900, 900, 0}});
  expect("flat", {0, 0, 0}, {1, std::tan(0.01 * degree), 0}, {5, 0, 0}, {5, 0, 0}, 0.01, {});
  expect("parallel", {0, 1, 0}, {-1, 1e-7, 0}, {5, 0, 0}, {-5, 1, 0}, 0, {});
}

TEST_P(MeasureUtilTest, AnglesOfALineAndAPlane) {
  for (const double degrees : {0.0, 1.0, 30.0, 89.99999999 - 1e-7, 90.0}) {
    const Vector direction{std::cos(degrees * degree), 0, std::sin(degrees * degree)};
    const bool hasSides = degrees > 0 && degrees < 89;
    for (const double side : {1, -1}) {
      Result result;
      ASSERT_TRUE(MeasureUtil::getCurveSurfaceAngle(line({}, direction), at(Point{} + direction * 4), plane(),
                                                    at({3 * side, 2, 0}), result));
      // A pick on the far side of the foot asks for the supplement: 30 degrees become 150. At 0
      // both sides give 0.
      EXPECT_NEAR(result.value, (side < 0 && degrees > 0 ? 180 - degrees : degrees) * degree, 1e-11) << degrees;
      if (hasSides) expectPoints(result, {Point{} + direction * 4, {0, 0, 0}, {3 * side, 0, 0}});
    }
  }
}

TEST_P(MeasureUtilTest, AnglesOfPlanes) {
  // The second plane is the x-y plane turned about y.
  const auto expect = [&](double turn, double reach1, double reach2, double degrees) {
    SCOPED_TRACE(testing::Message() << turn << " " << reach1 << " " << reach2);
    const Vector up{std::cos(turn * degree), 0, std::sin(turn * degree)};
    Result result;
    ASSERT_TRUE(MeasureUtil::getSurfaceSurfaceAngle(plane({7, 1, 0}), at({reach1, 2, 0}),
                                                    plane(Point{} + up * 3, {-up.z, 0, up.x}),
                                                    at(Point{0, 5, 0} + up * reach2), result));
    EXPECT_NEAR(result.value, degrees * degree, 1e-11);
    if (turn < 1) return;
    // The second pick is at y = 5 but its point is expected at y = 2: it is slid along the common
    // edge, the y axis, to the level of the first pick.
    if (reach1 != 0 && reach2 != 0) expectPoints(result, {{reach1, 2, 0}, {0, 2, 0}, Point{0, 2, 0} + up * reach2});
    const Vector arm1 = result.firstPoint - result.secondPoint, arm2 = result.thirdPoint - result.secondPoint;
    EXPECT_NEAR(arm1.angleTo(arm2), result.value, 1e-8);
    EXPECT_GE(std::min(arm1.length(), arm2.length()), 1 - 1e-8);
  };
  expect(60, 4, 2, 60);
  expect(60, -4, 2, 120);
  expect(60, 0, 2, 120);
  expect(60, 4, 0, 60);
  expect(90, 4, 2, 90);
  expect(90, 0, 0, 90);
  expect(0.001, 4, 2, 0.001);
  expect(0, 4, 2, 0);
}

TEST_P(MeasureUtilTest, PlanesThatAreNearlyParallel) {
  const auto tilted = [&](double degrees) { return plane({0, 0, 3}, {std::tan(degrees * degree), 0, -1}); };
  Result result;
  EXPECT_TRUE(MeasureUtil::getPlanePlaneDistance(tilted(0.004), plane(), result, true));
  EXPECT_NEAR(result.value, 3, 1e-9);
  EXPECT_FALSE(MeasureUtil::getPlanePlaneDistance(tilted(0.006), plane(), result, true));
  EXPECT_EQ(result.value, 0);
  EXPECT_TRUE(MeasureUtil::getPlanePlaneDistance(tilted(40), plane(), result, false));
  expectPoints(result, {{0, 0, 3}, {0, 0, 0}});
  EXPECT_FALSE(MeasureUtil::planesAreCoplanar(tilted(0), plane()));
  EXPECT_TRUE(MeasureUtil::planesAreCoplanar(tilted(0), plane({8, 9, 3})));

  TqGeLine3d edge;
  // The tilt is 1e-6 radians, so the planes, 3 apart at x = 0, meet at about x = -3,000,000. Even
  // there the point has to lie within 1e-6 of both.
  ASSERT_TRUE(plane().intersectWith(tilted(1e-6 / degree), edge));
  EXPECT_NEAR(plane().heightOf(edge.pointOnLine()), 0, 1e-6);
  EXPECT_NEAR(tilted(1e-6 / degree).heightOf(edge.pointOnLine()), 0, 1e-6);
}

TEST_P(MeasureUtilTest, WhatCannotBeMeasuredIsRefused) {
  // dot has no direction and noPlane has no normal, so the calls that are given one of them have
  // to report failure.
  const TqGeLineSeg3d dot = segment({1, 1, 1}, {1, 1, 1}), edge = segment({0, 0, 1}, {1, 0, 2});
  const TqGePlane noPlane = plane({}, {0, 0, 0});
  Result result;
  EXPECT_FALSE(MeasureUtil::getCurveCurveAngle(dot, {}, edge, {}, result));
  EXPECT_FALSE(MeasureUtil::getCurveCurveAngle(edge, {}, upright(0, 0, 90), {}, result));
  EXPECT_FALSE(MeasureUtil::getCurveSurfaceAngle(dot, {}, plane(), {}, result));
  EXPECT_FALSE(MeasureUtil::getCurveSurfaceAngle(edge, {}, noPlane, {}, result));
  EXPECT_FALSE(MeasureUtil::getCurvePlaneDistance(dot, plane(), result));
  EXPECT_FALSE(MeasureUtil::getCurvePlaneDistance(edge, noPlane, result));
  EXPECT_FALSE(MeasureUtil::getSurfaceSurfaceAngle(plane(), {}, noPlane, {}, result));
  EXPECT_FALSE(MeasureUtil::getPlanePlaneDistance(noPlane, plane(), result, false));
  EXPECT_FALSE(MeasureUtil::planesAreParallel(noPlane, plane()));
  EXPECT_FALSE(MeasureUtil::getPointPointPointAngle(at({1, 0, 0}), at({}), at({1, 0, 0}), result.value));
}
}
}
