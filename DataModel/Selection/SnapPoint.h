/*
 * Holds the state of one snap point behind getters and setters. A setter changes just what it is
 * given, so a caller that moves the point to another place has to bring the paths, axes, transform
 * and tangent data up to date itself. Nothing here checks that the axes have unit length or are
 * perpendicular.
 */
#pragma once
#include "DataModel/MemberSet/TangentPointData.h"
#include "Platform/Graph/Cloud.h"
#include "Platform/Graph/Geometry.h"
#include "Platform/Objects/ObjectPath.h"

namespace Qv {
// A point that a selection offers for snapping, with the object that it lies on and a local frame. A plain value.
class SnapPoint {
public:
  explicit SnapPoint(ESnapPointType type = ESnapPointType::eDefault) : m_type(type) {}
  SnapPoint(ESnapPointType type, const TqGePoint3d& point, const ObjectPath& objectPath, const TqGeVector3d& zAxis,
            bool reducedTolerance, const ObjectPath& referenceObjectPath, const TqGeVector3d& xAxis,
            const ObjectPath& xAxisObjectPath);
  // With a declared destructor the class gets no implicit move operations, so moving a snap point
  // copies it.
  virtual ~SnapPoint() = default;
  // Compares type, point, axes and paths, within the global tolerance.
  bool operator==(const SnapPoint& other) const;

  ESnapPointType snapPointType() const { return m_type; }
  void snapPointType(ESnapPointType type) { m_type = type; }
  bool isTangentSnapPoint() const;

  TqGePoint3d point() const { return m_point; }
  void point(const TqGePoint3d& point) { m_point = point; }
  void pointAndObjectPath(const TqGePoint3d& point, const ObjectPath& path);  // a path that is already set stays
  ObjectPath objectPath() const { return m_objectPath; }
  ObjectPath referenceObjectPath() const { return m_referenceObjectPath; }
  void referenceObjectPath(const ObjectPath& path) { m_referenceObjectPath = path; }

  TqGeVector3d xAxis() const { return m_xAxis; }
  ObjectPath xAxisObjectPath() const { return m_xAxisObjectPath; }
  void xAxisPointandObjectPath(const TqGeVector3d& xAxis, const ObjectPath& path);
  // Leaves the x axis itself as it is, unlike the setter above.
  void xAxisReferenceObjectPath(const ObjectPath& path) { m_xAxisObjectPath = path; }
  TqGeVector3d zAxis() const { return m_zAxis; }
  void zAxis(const TqGeVector3d& zAxis) { m_zAxis = zAxis; }

  bool hasReducedTolerance() const { return m_bReducedTolerance; }
  void setReducedTolerance(bool reduced) { m_bReducedTolerance = reduced; }
  TqGeMatrix3d getSnappedCompOrigTransform() const { return m_snappedComponentTransform; }
  void setSnappedCompOrigTransform(const TqGeMatrix3d& transform) { m_snappedComponentTransform = transform; }
  // Hands out a reference, unlike the other getters, so it shows later changes and must not
  // outlive this object.
  const TangentPointData& tangentPointData() const { return m_tangentPointData; }
  void tangentPointData(const TangentPointData& data);

private:
  // Has no initializer, so each constructor must set it.
  ESnapPointType m_type;
  TqGePoint3d m_point;
  ObjectPath m_objectPath;
  // The defaults for the axes and the flag serve points made from a type alone; the long
  // constructor takes all three from its arguments.
  TqGeVector3d m_zAxis = TqGeVector3d::kZAxis;
  bool m_bReducedTolerance = false;
  ObjectPath m_referenceObjectPath;
  TqGeVector3d m_xAxis = TqGeVector3d::kXAxis;
  ObjectPath m_xAxisObjectPath;
  TqGeMatrix3d m_snappedComponentTransform;
  TangentPointData m_tangentPointData;
};
}
