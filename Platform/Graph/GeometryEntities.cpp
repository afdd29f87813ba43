/*
 * Implements lines, segments, circular arcs and planes, with closest points, projections and
 * intersections. Directions and normals are made unit length on construction, so dot products with
 * them are distances; a zero vector stays zero and makes the entity degenerate. Lines and segments
 * share footOf() and crossingOf(), which give a distance along the direction, and differ in
 * whether that distance is clamped. Each isKindOf() checks its own id and then asks its base
 * class.
 */
#include "Platform/Graph/GeometryEntities.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace {
constexpr double c_halfTurn = std::numbers::pi;
constexpr double c_fullTurn = 2 * std::numbers::pi;
constexpr double c_parallel = TqGeContext::gTol.equalVector();

// False for the direction of a zero vector, which is zero, and for that of an infinite vector, which is not a number.
bool isUnit(const TqGeVector3d& direction) { return direction.length() > 0.5; }

// Brings an angle into the range from 0 up to a full turn. For -pi/2 the floor is -1, which gives
// 3pi/2; for 5pi/2 it is 1, which gives pi/2.
double withinOneTurn(double angle) { return angle - c_fullTurn * std::floor(angle / c_fullTurn); }
}

TqGeEntity3d::~TqGeEntity3d() = default;
bool TqGeEntity3d::isKindOf(EntityId id) const { return id == kEntity3d; }

bool TqGeCurve3d::isKindOf(EntityId id) const { return id == kCurve3d || TqGeEntity3d::isKindOf(id); }
bool TqGeCurve3d::isClosed(const TqGeTol&) const { return false; }

// ---- lines and segments ----

TqGeLinearEnt3d::TqGeLinearEnt3d(const TqGePoint3d& point, const TqGeVector3d& direction)
    : m_point(point), m_direction(direction.normal()) {}

bool TqGeLinearEnt3d::isKindOf(EntityId id) const { return id == kLinearEnt3d || TqGeCurve3d::isKindOf(id); }
bool TqGeLinearEnt3d::isDegenerate() const { return !isUnit(m_direction); }
void TqGeLinearEnt3d::getLine(TqGeLine3d& line) const { line = TqGeLine3d(m_point, m_direction); }

bool TqGeLinearEnt3d::isParallelTo(const TqGeLinearEnt3d& other, const TqGeTol& tolerance) const {
  // Opposite directions count as parallel too.
  return m_direction.isEqualTo(other.m_direction, tolerance) || m_direction.isEqualTo(-other.m_direction, tolerance);
}

// The signed distance from m_point to the foot of the perpendicular. For a line along x through
// the origin, the point (3, 4, 0) gives 3.
double TqGeLinearEnt3d::footOf(const TqGePoint3d& point) const { return (point - m_point).dotProduct(m_direction); }

double TqGeLinearEnt3d::crossingOf(const TqGePlane& plane) const {
  const double slope = m_direction.dotProduct(plane.normal());
  // Solves height + distance * slope = 0: a height of 6 and a slope of -0.5 give 12. On a parallel
  // line all points are equally far from the plane, so 0 picks m_point and avoids dividing by
  // nearly zero.
  return std::abs(slope) <= c_parallel ? 0 : -plane.heightOf(m_point) / slope;
}

TqGeLine3d::TqGeLine3d() : TqGeLine3d(TqGePoint3d::kOrigin, TqGeVector3d::kXAxis) {}
TqGeLine3d::TqGeLine3d(const TqGePoint3d& point, const TqGeVector3d& direction) : TqGeLinearEnt3d(point, direction) {}
bool TqGeLine3d::isKindOf(EntityId id) const { return id == kLine3d || TqGeLinearEnt3d::isKindOf(id); }
TqGePoint3d TqGeLine3d::closestPointTo(const TqGePoint3d& point) const { return pointAt(footOf(point)); }
TqGePoint3d TqGeLine3d::closestPointTo(const TqGePlane& plane) const { return pointAt(crossingOf(plane)); }

// The cross product keeps the digits that 1 - cos^2 loses at flat angles.
TqGePoint3d TqGeLine3d::closestPointTo(const TqGeLine3d& other, TqGePoint3d& pointOnOther) const {
  const TqGeVector3d across = direction().crossProduct(other.direction());
  // Stays 0 for parallel lines, where any point is as good as another.
  double distance = 0;
  if (across.length() > c_parallel) {
    const TqGeVector3d offset = other.pointOnLine() - pointOnLine();
    // Take this line as the x axis and the other through (3, 0, 5) along y. Then across is (0, 0,
    // 1), the inner cross product is (-5, 0, 3), and the distance is 3.
    distance = offset.crossProduct(other.direction()).dotProduct(across) / across.dotProduct(across);
  }
  const TqGePoint3d point = pointAt(distance);
  pointOnOther = other.closestPointTo(point);
  return point;
}

// The line is not projected by subtracting its part along the normal: that would tilt the projection of a steep line
// out of the plane.
TqGeLine3d TqGeLine3d::project(const TqGePlane& plane) const {
  const TqGeVector3d normal = plane.normal();
  // For the direction (0.6, 0, 0.8) and the normal z, the inner product is (0, -0.6, 0) and the
  // outer one (0.6, 0, 0), which the constructor scales to (1, 0, 0). A line at a right angle to
  // the plane has no direction left and becomes degenerate.
  return {plane.closestPointTo(pointOnLine()), normal.crossProduct(direction().crossProduct(normal))};
}

// The base class scales the direction to unit length, so the length is kept separately. Positions
// on the segment run from 0 to m_length.
TqGeLineSeg3d::TqGeLineSeg3d(const TqGePoint3d& start, const TqGePoint3d& end)
    : TqGeLinearEnt3d(start, end - start), m_length(start.distanceTo(end)) {}

bool TqGeLineSeg3d::isKindOf(EntityId id) const { return id == kLineSeg3d || TqGeLinearEnt3d::isKindOf(id); }

bool TqGeLineSeg3d::isDegenerate() const {
  return TqGeLinearEnt3d::isDegenerate() || m_length <= TqGeContext::gTol.equalPoint();
}

TqGePoint3d TqGeLineSeg3d::closestPointTo(const TqGePoint3d& point) const {
  // On a segment of length 10, a foot at 12 becomes 10, the end point, and one at -2 becomes the
  // start.
  return pointAt(std::clamp(footOf(point), 0.0, m_length));
}

TqGePoint3d TqGeLineSeg3d::closestPointTo(const TqGePlane& plane) const {
  // The distance to the plane shrinks steadily towards the crossing, so if the segment stops
  // short, the nearer end is right. A parallel segment gives its start.
  return pointAt(std::clamp(crossingOf(plane), 0.0, m_length));
}

// ---- arcs ----

TqGeCircArc3d::TqGeCircArc3d(const TqGePoint3d& centre, const TqGeVector3d& normal, const TqGeVector3d& reference,
                             double radius, double startAngle, double endAngle)
    : m_centre(centre),
      m_yAxis(normal.crossProduct(reference).normal()),
      m_radius(radius),
      m_startAngle(startAngle),
      m_sweep(endAngle < startAngle ? withinOneTurn(endAngle - startAngle)
                                    : std::min(endAngle - startAngle, c_fullTurn)) {
  // The reference need not be at a right angle to the normal. With the normal z and the reference
  // (1, 0, 1), the y axis is (0, 1, 0) and this gives (1, 0, 0). A reference along the normal
  // leaves both axes zero, and the arc is degenerate.
  m_xAxis = m_yAxis.crossProduct(normal.normal());
}

bool TqGeCircArc3d::isKindOf(EntityId id) const { return id == kCircArc3d || TqGeCurve3d::isKindOf(id); }

bool TqGeCircArc3d::isDegenerate() const {
  // Written as a negated "greater than", so that values that are not numbers count as degenerate
  // too.
  return !(isUnit(m_xAxis) && m_radius * m_sweep > TqGeContext::gTol.equalPoint());
}

bool TqGeCircArc3d::isClosed(const TqGeTol& tolerance) const {
  // The half turn keeps a very short arc, whose ends also lie within the tolerance, from counting
  // as closed.
  return !isDegenerate() && m_sweep > c_halfTurn &&
         pointAt(m_startAngle).isEqualTo(pointAt(m_startAngle + m_sweep), tolerance);
}

TqGePoint3d TqGeCircArc3d::pointAt(double angle) const {
  return m_centre + (m_xAxis * std::cos(angle) + m_yAxis * std::sin(angle)) * m_radius;
}

// Measures from the start angle, so arcs across angle 0 work. From 3pi/2 to pi/2 the sweep is pi:
// angle 0 lies pi/2 after the start and is swept, while angle pi lies 3pi/2 after it and is not.
bool TqGeCircArc3d::sweeps(double angle) const { return withinOneTurn(angle - m_startAngle) <= m_sweep; }

TqGePoint3d TqGeCircArc3d::closestPointTo(const TqGePoint3d& point) const {
  const double x = (point - m_centre).dotProduct(m_xAxis);
  const double y = (point - m_centre).dotProduct(m_yAxis);
  const TqGePoint3d start = pointAt(m_startAngle);
  // A point on the axis of the circle is equally far from the whole arc and has no usable angle,
  // so the start is returned.
  if (std::hypot(x, y) <= TqGeContext::gTol.equalPoint()) return start;
  if (const double angle = std::atan2(y, x); sweeps(angle)) return pointAt(angle);
  const TqGePoint3d end = pointAt(m_startAngle + m_sweep);
  // Outside the sweep the nearer end is closest; a tie gives the start.
  return point.distanceTo(end) < point.distanceTo(start) ? end : start;
}

// The height at the angle t is centreHeight + amplitude * cos(t - peak). Its absolute value is least where it is zero,
// at an extreme, or at an end of the arc.
TqGePoint3d TqGeCircArc3d::closestPointTo(const TqGePlane& plane) const {
  const double x = m_xAxis.dotProduct(plane.normal());
  const double y = m_yAxis.dotProduct(plane.normal());
  // The circle is parallel to the plane, so all its points are equally far. Leaving here also
  // keeps the division by the amplitude below away from zero.
  if (std::hypot(x, y) <= c_parallel) return pointAt(m_startAngle);
  const double centreHeight = plane.heightOf(m_centre);
  const double amplitude = m_radius * std::hypot(x, y);
  const double peak = std::atan2(y, x);
  const auto distanceAt = [&](double angle) { return std::abs(centreHeight + amplitude * std::cos(angle - peak)); };

  const double endAngle = m_startAngle + m_sweep;
  // The ends are compared first, since they are nearest when both zeros lie outside the sweep.
  double best = distanceAt(endAngle) < distanceAt(m_startAngle) ? endAngle : m_startAngle;
  // A circle that misses the plane has no zeros. The clamp then gives the nearer extreme.
  const double toZero = std::acos(std::clamp(-centreHeight / amplitude, -1.0, 1.0));
  // The zeros lie evenly about the peak. A centre height of 1 and an amplitude of 2 give
  // acos(-0.5), so 2pi/3 to either side. With a centre height of 5 the ratio -2.5 is clamped to
  // -1, and both angles meet at the lowest point, at height 3.
  for (const double angle : {peak + toZero, peak - toZero})
    if (sweeps(angle) && distanceAt(angle) < distanceAt(best)) best = angle;
  return pointAt(best);
}

// ---- planes ----

bool TqGeSurface::isKindOf(EntityId id) const { return id == kSurface || TqGeEntity3d::isKindOf(id); }

TqGePlanarEnt::TqGePlanarEnt(const TqGePoint3d& point, const TqGeVector3d& normal)
    : m_point(point), m_normal(normal.normal()) {}
bool TqGePlanarEnt::isKindOf(EntityId id) const { return id == kPlanarEnt || TqGeSurface::isKindOf(id); }
bool TqGePlanarEnt::isDegenerate() const { return !isUnit(m_normal); }

TqGePlane::TqGePlane() : TqGePlane(TqGePoint3d::kOrigin, TqGeVector3d::kZAxis) {}
TqGePlane::TqGePlane(const TqGePoint3d& point, const TqGeVector3d& normal) : TqGePlanarEnt(point, normal) {}
bool TqGePlane::isKindOf(EntityId id) const { return id == kPlane || TqGePlanarEnt::isKindOf(id); }
// Signed: positive on the side that the normal points to.
double TqGePlane::heightOf(const TqGePoint3d& point) const { return (point - pointOnPlane()).dotProduct(normal()); }
TqGePoint3d TqGePlane::closestPointTo(const TqGePoint3d& point) const { return point - normal() * heightOf(point); }

// A point of the line is found in this plane: from pointOnPlane(), at a right angle to the line, as far as the other
// plane.
bool TqGePlane::intersectWith(const TqGePlane& other, TqGeLine3d& line, const TqGeTol& tolerance) const {
  const TqGeVector3d along = normal().crossProduct(other.normal());
  // The length is the sine of the angle between the planes. Parallel, equal or degenerate planes
  // end here, and the caller's line is left unchanged.
  if (!(along.length() > tolerance.equalVector())) return false;
  const TqGeVector3d towards = along.crossProduct(normal());
  // For this plane z = 0 through the origin and the other x = 3 with normal x, along is y and
  // towards is x. The origin's height over the other plane is -3, so steps is 3 and the line
  // passes through (3, 0, 0).
  const double steps = -other.heightOf(pointOnPlane()) / towards.dotProduct(other.normal());
  line = TqGeLine3d(pointOnPlane() + towards * steps, along);
  return true;
}

TqGePoint3d TqGePoint3d::project(const TqGePlane& plane, const TqGeVector3d& direction) const {
  // A vector has no position, so the point is turned into an offset from a point of the plane,
  // projected along the direction, and moved back.
  return plane.pointOnPlane() + (*this - plane.pointOnPlane()).project(plane.normal(), direction);
}
