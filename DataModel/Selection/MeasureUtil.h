#pragma once
#include "DataModel/Selection/MeasureMgr.h"
#include "Platform/Graph/GeometryEntities.h"

namespace Qv {
// Distances and angles between picked geometry, for the application's measurables. All arguments are in one coordinate
// system. Angles are radians from 0 to pi, and the picks say on which side of the vertex each arm lies.
//
// The functions return false for a surface that is no plane, for an angle with a curve that is not straight, and for
// geometry without a length or a normal.
class MeasureUtil {
public:
  using MeasureResult = MeasureMgr::MeasureResult;

  // The unbounded line that carries a straight curve; a degenerate line for any other curve.
  static TqGeLine3d getLine(const TqGeCurve3d& curve);

  // Parallel lines give the angle 0 and no points. For skew lines, the third point is moved into the plane of the other
  // two.
  static bool getCurveCurveAngle(const TqGeCurve3d& curve1, const TqGePoint3d& pick1, const TqGeCurve3d& curve2,
                                 const TqGePoint3d& pick2, MeasureResult& result);
  // A line that is parallel or normal to the plane gives no points.
  static bool getCurveSurfaceAngle(const TqGeCurve3d& curve, const TqGePoint3d& pick1, const TqGeSurface& surface,
                                   const TqGePoint3d& pick2, MeasureResult& result);
  // Parallel planes give 0 and no points. Within 0.3 degrees of a right angle the normals decide, not the picks.
  static bool getSurfaceSurfaceAngle(const TqGeSurface& surface1, const TqGePoint3d& pick1, const TqGeSurface& surface2,
                                     const TqGePoint3d& pick2, MeasureResult& result);
  // False when two of the points coincide.
  static bool getPointPointPointAngle(const TqGePoint3d& a, const TqGePoint3d& vertex, const TqGePoint3d& c,
                                      double& angle);

  static bool getCurvePlaneDistance(const TqGeCurve3d& curve, const TqGeSurface& surface, MeasureResult& result);
  // The distance from the origin of the first plane to the second plane. With checkParallel, the result is false and
  // the distance 0 when the planes are not parallel enough.
  static bool getPlanePlaneDistance(const TqGeSurface& surface1, const TqGeSurface& surface2, MeasureResult& result,
                                    bool checkParallel);

  static bool planesAreCoplanar(const TqGePlane& a, const TqGePlane& b);
  static bool planesAreParallel(const TqGePlane& a, const TqGePlane& b);
  static bool planesAreParallelEnoughForDistanceMeasure(const TqGePlane& a, const TqGePlane& b);  // 0.005 degrees
  static bool planesArePerpendicular(const TqGePlane& a, const TqGePlane& b);
  // These two take the vectors as they are, without normalising them.
  static bool vectorsAreParallel(const TqGeVector3d& a, const TqGeVector3d& b);
  static bool vectorsArePerpendicular(const TqGeVector3d& a, const TqGeVector3d& b);
};
}
