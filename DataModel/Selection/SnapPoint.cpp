/*
 * Builds, compares and updates snap points by plain member assignment, without checking the axes
 * or paths passed in. What a setter leaves alone matters: a new point keeps an object path that is
 * already set, while a new x axis replaces its path as well.
 */
#include "DataModel/Selection/SnapPoint.h"

namespace Qv {
SnapPoint::SnapPoint(ESnapPointType type, const TqGePoint3d& point, const ObjectPath& objectPath,
                     const TqGeVector3d& zAxis, bool reducedTolerance, const ObjectPath& referenceObjectPath,
                     const TqGeVector3d& xAxis, const ObjectPath& xAxisObjectPath)
    : m_type(type),
      m_point(point),
      m_objectPath(objectPath),
      m_zAxis(zAxis),
      m_bReducedTolerance(reducedTolerance),
      m_referenceObjectPath(referenceObjectPath),
      m_xAxis(xAxis),
      m_xAxisObjectPath(xAxisObjectPath) {}

// The reduced-tolerance flag, the component transform and the tangent data are left out, so points
// that differ just in these are equal.
bool SnapPoint::operator==(const SnapPoint& other) const {
  return m_type == other.m_type && m_point.isEqualTo(other.m_point) && m_objectPath == other.m_objectPath &&
         m_referenceObjectPath == other.m_referenceObjectPath && m_xAxis.isEqualTo(other.m_xAxis) &&
         m_xAxisObjectPath == other.m_xAxisObjectPath && m_zAxis.isEqualTo(other.m_zAxis);
}

bool SnapPoint::isTangentSnapPoint() const {
  // Works by enumerator order, so a tangent type has to stand between these two.
  return m_type >= ESnapPointType::eFirstTangent && m_type <= ESnapPointType::eLastTangent;
}

void SnapPoint::pointAndObjectPath(const TqGePoint3d& point, const ObjectPath& path) {
  m_point = point;
  if (m_objectPath.empty()) m_objectPath = path;
}

void SnapPoint::xAxisPointandObjectPath(const TqGeVector3d& xAxis, const ObjectPath& path) {
  m_xAxis = xAxis;
  m_xAxisObjectPath = path;
}

// Copies only the parameters, since the state of a migration belongs to the other object.
void SnapPoint::tangentPointData(const TangentPointData& data) {
  m_tangentPointData = {data.tangentPointParam0(), data.tangentPointParam1(), data.tangentPointParam2()};
}
}
