/*
 * Computes angles and distances between lines, curves, planes and points given in one common
 * coordinate system. Curves are first reduced to infinite lines and surfaces to planes, and what
 * can't be reduced makes the function return false. Picked points don't change the geometry but
 * choose which of two supplementary angles is meant, and where the arms end. Parallel cases are
 * settled early, because they have no vertex. These, and a line at a right angle to a plane, set
 * only the value and leave the points as they were.
 */
#include "DataModel/Selection/MeasureUtil.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace Qv {
namespace {
constexpr double c_pi = std::numbers::pi;
// Limits the length of a cross product and the size of a dot product. For unit vectors these are
// the sine and the cosine of the angle.
constexpr double c_zeroProduct = 1e-10;
constexpr TqGeTol c_parallelLines(1e-10, 1e-6);
// In radians, which is 0.005 degrees.
constexpr double c_parallelEnough = 8.726646259971648e-05;
// In radians, about 0.57 degrees. It only decides between an angle and its supplement, and doesn't
// limit the exactness of the result.
constexpr double c_sameAngle = 0.01;
constexpr double c_shortestArm = 1.0;

// Null for another surface, and for a plane without a normal.
const TqGePlane* asPlane(const TqGeSurface& surface) {
  const bool isPlane = surface.isKindOf(TqGeEntity3d::kPlane) && !surface.isDegenerate();
  return isPlane ? static_cast<const TqGePlane*>(&surface) : nullptr;
}

// A zero vector has zero products with all others, so without this test it would pass as both
// parallel and perpendicular.
bool haveNormals(const TqGePlane& a, const TqGePlane& b) { return !a.isDegenerate() && !b.isDegenerate(); }

// The direction leads away from the vertex. Its length need not be the distance to the end.
struct Arm {
  TqGePoint3d end;
  TqGeVector3d direction;
};

// The arm from the vertex to the foot of the pick. Its direction is the line's own, since two points that lie close
// together give no exact one.
Arm armOnLine(const TqGeLine3d& line, const TqGePoint3d& vertex, const TqGePoint3d& pick) {
  const TqGePoint3d foot = line.closestPointTo(pick);
  const TqGeVector3d direction = line.direction();
  // A foot on the vertex tells no side, so the line's own direction is taken and the end is moved
  // off the vertex.
  if (foot.isEqualTo(vertex)) return {foot + direction, direction};
  // With the vertex at the origin and the direction (1, 0, 0), a pick at (-5, 2, 0) has its foot
  // at (-5, 0, 0), and the arm points along (-1, 0, 0).
  return {foot, (foot - vertex).dotProduct(direction) < 0 ? -direction : direction};
}

// When the pick lies on the line where the planes meet, it tells no direction. Then the arm lies in its plane, and is
// as long as the other arm.
Arm armInPlane(const TqGePlane& plane, const TqGePlane& otherPlane, const TqGePoint3d& foot, const Arm& otherArm) {
  // The other normal, projected into this plane, is perpendicular to the edge where the planes
  // meet, as an arm has to be.
  const TqGeVector3d direction = otherPlane.normal().project(plane.normal(), plane.normal());
  // The other arm may have no length either, when both picks lie on the edge. The minimum keeps
  // the end off the edge.
  return {foot + direction.normal() * std::max(c_shortestArm, otherArm.direction.length()), direction};
}

// The normals give the exact angle. The arms only tell whether that or its supplement is meant.
double angleOfPlanes(const TqGePlane& plane1, const TqGePlane& plane2, double angleOfArms) {
  if (MeasureUtil::planesArePerpendicular(plane1, plane2)) return c_pi / 2;
  const double angle = plane1.normal().angleTo(-plane2.normal());
  const double supplement = c_pi - angle;
  // If the normals are 60 degrees apart, the angle is 120 and the supplement 60. Arms at 60
  // degrees pick the supplement. Arms that fit neither leave the angle, and so do arms that fit
  // both, close to 90 degrees.
  const bool picksSupplement =
      std::abs(angleOfArms - angle) > c_sameAngle && std::abs(angleOfArms - supplement) < c_sameAngle;
  return picksSupplement ? supplement : angle;
}

void setDistanceToPlane(const TqGePoint3d& point, const TqGePlane& plane, MeasureUtil::MeasureResult& result) {
  result.firstPoint = point;
  result.secondPoint = plane.closestPointTo(point);
  // The height is signed by the side of the plane, and a distance is not.
  result.value = std::abs(plane.heightOf(point));
}
}

TqGeLine3d MeasureUtil::getLine(const TqGeCurve3d& curve) {
  // The line starts without a direction and stays degenerate when the curve isn't straight.
  // Callers test for that.
  TqGeLine3d line(TqGePoint3d::kOrigin, TqGeVector3d());
  const auto* const straight = dynamic_cast<const TqGeLinearEnt3d*>(&curve);
  if (straight && !straight->isDegenerate()) straight->getLine(line);
  return line;
}

// ---- angles ----

bool MeasureUtil::getCurveCurveAngle(const TqGeCurve3d& curve1, const TqGePoint3d& pick1, const TqGeCurve3d& curve2,
                                     const TqGePoint3d& pick2, MeasureResult& result) {
  const TqGeLine3d line1 = getLine(curve1);
  const TqGeLine3d line2 = getLine(curve2);
  if (line1.isDegenerate() || line2.isDegenerate()) return false;
  // Lines that run in opposite directions also give 0, not 180 degrees.
  if (line1.isParallelTo(line2, c_parallelLines)) {
    result.value = 0;
    return true;
  }
  TqGePoint3d vertex2;
  // Lines that meet have one common vertex. Skew lines have one on each line, where they come
  // closest.
  const TqGePoint3d vertex1 = line1.closestPointTo(line2, vertex2);
  const Arm arm1 = armOnLine(line1, vertex1, pick1);
  const Arm arm2 = armOnLine(line2, vertex2, pick2);
  // For lines that cross at 60 degrees, the result is 60 or 120, depending on the sides of the
  // vertex on which the picks lie.
  result.value = arm1.direction.angleTo(arm2.direction);
  result.firstPoint = arm1.end;
  result.secondPoint = vertex1;
  // The gap between skew lines is normal to both. The direction of a short gap is not exact, so the arm is moved by the
  // gap rather than projected.
  result.thirdPoint = vertex1 == vertex2 ? arm2.end : arm2.end - (vertex2 - vertex1);
  return true;
}

bool MeasureUtil::getCurveSurfaceAngle(const TqGeCurve3d& curve, const TqGePoint3d& pick1, const TqGeSurface& surface,
                                       const TqGePoint3d& pick2, MeasureResult& result) {
  const TqGePlane* const plane = asPlane(surface);
  const TqGeLine3d line = getLine(curve);
  if (!plane || line.isDegenerate()) return false;
  // Such a line would project to a single point, which gives no second arm.
  if (vectorsAreParallel(line.direction(), plane->normal())) {
    result.value = c_pi / 2;
    return true;
  }
  if (vectorsArePerpendicular(line.direction(), plane->normal())) {
    result.value = 0;
    return true;
  }
  // The line and its projection meet where the line passes through the plane, so that is the
  // vertex. At a slope of 30 degrees the result is 30 or 150, depending on the picks.
  return getCurveCurveAngle(line, pick1, line.project(*plane), pick2, result);
}

bool MeasureUtil::getSurfaceSurfaceAngle(const TqGeSurface& surface1, const TqGePoint3d& pick1,
                                         const TqGeSurface& surface2, const TqGePoint3d& pick2, MeasureResult& result) {
  const TqGePlane* const plane1 = asPlane(surface1);
  const TqGePlane* const plane2 = asPlane(surface2);
  if (!plane1 || !plane2) return false;
  if (planesAreParallel(*plane1, *plane2)) {
    result.value = 0;
    return true;
  }
  TqGeLine3d edge;
  if (!plane1->intersectWith(*plane2, edge)) return false;
  const TqGePoint3d foot1 = edge.closestPointTo(pick1);
  const TqGePoint3d foot2 = edge.closestPointTo(pick2);
  // Each arm runs from the foot of its own pick, so both are perpendicular to the edge, though
  // they may start at different places on it.
  Arm arm1{pick1, pick1 - foot1};
  Arm arm2{pick2, pick2 - foot2};
  if (arm1.direction.isZeroLength()) arm1 = armInPlane(*plane1, *plane2, foot1, arm2);
  // The first arm may have been replaced just before, so this has to come second. When both picks
  // lie on the edge, both arms become one unit long.
  if (arm2.direction.isZeroLength()) arm2 = armInPlane(*plane2, *plane1, foot2, arm1);
  result.value = angleOfPlanes(*plane1, *plane2, arm2.direction.angleTo(arm1.direction));
  result.firstPoint = arm1.end;
  result.secondPoint = foot1;
  // Moves the second arm along the edge to the first foot, so that both share a vertex. With the z
  // axis as the edge and feet at heights 0 and 7, an end at (0, 4, 7) becomes (0, 4, 0).
  result.thirdPoint = TqGeLine3d(foot1, arm2.direction).closestPointTo(arm2.end);
  return true;
}

bool MeasureUtil::getPointPointPointAngle(const TqGePoint3d& a, const TqGePoint3d& vertex, const TqGePoint3d& c,
                                          double& angle) {
  // Two equal ends are refused as well, and the angle is then left as it was.
  if (a == vertex || c == vertex || a == c) return false;
  angle = (c - vertex).angleTo(a - vertex);
  return true;
}

// ---- distances ----

bool MeasureUtil::getCurvePlaneDistance(const TqGeCurve3d& curve, const TqGeSurface& surface, MeasureResult& result) {
  const TqGePlane* const plane = asPlane(surface);
  if (!plane || curve.isDegenerate()) return false;
  // The first point lies on the curve where it comes closest to the plane, and the second is its
  // foot on the plane.
  setDistanceToPlane(curve.closestPointTo(*plane), *plane, result);
  return true;
}

bool MeasureUtil::getPlanePlaneDistance(const TqGeSurface& surface1, const TqGeSurface& surface2, MeasureResult& result,
                                        bool checkParallel) {
  const TqGePlane* const plane1 = asPlane(surface1);
  const TqGePlane* const plane2 = asPlane(surface2);
  if (!plane1 || !plane2) return false;
  // Without this check, the distance between tilted planes depends on the reference point of the
  // first plane, and changes when the two are exchanged.
  if (checkParallel && !planesAreParallelEnoughForDistanceMeasure(*plane1, *plane2)) {
    result.value = 0;
    return false;
  }
  setDistanceToPlane(plane1->pointOnPlane(), *plane2, result);
  return true;
}

// ---- classification ----

bool MeasureUtil::planesAreCoplanar(const TqGePlane& a, const TqGePlane& b) {
  // Parallel planes coincide when a point of one lies on the other. The planes z = 0 and z = 3
  // fail here.
  return planesAreParallel(a, b) && b.closestPointTo(a.pointOnPlane()) == a.pointOnPlane();
}

bool MeasureUtil::planesAreParallel(const TqGePlane& a, const TqGePlane& b) {
  return haveNormals(a, b) && vectorsAreParallel(a.normal(), b.normal());
}

bool MeasureUtil::planesAreParallelEnoughForDistanceMeasure(const TqGePlane& a, const TqGePlane& b) {
  const double angle = a.normal().angleTo(b.normal());
  // Normals that point in opposite directions count as parallel too. Planes tilted by 0.003
  // degrees pass here but fail planesAreParallel, which is much stricter.
  return haveNormals(a, b) && std::min(angle, c_pi - angle) < c_parallelEnough;
}

bool MeasureUtil::planesArePerpendicular(const TqGePlane& a, const TqGePlane& b) {
  return haveNormals(a, b) && vectorsArePerpendicular(a.normal(), b.normal());
}

bool MeasureUtil::vectorsAreParallel(const TqGeVector3d& a, const TqGeVector3d& b) {
  // The length grows with both vectors, so the limit means an angle only for unit vectors.
  // Opposite vectors count as parallel.
  return a.crossProduct(b).length() < c_zeroProduct;
}

bool MeasureUtil::vectorsArePerpendicular(const TqGeVector3d& a, const TqGeVector3d& b) {
  // This needs unit vectors too, since short ones would pass at other angles.
  return std::abs(a.dotProduct(b)) < c_zeroProduct;
}
}
