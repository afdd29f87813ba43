#pragma once
#include "DataModel/Selection/MeasureMgr.h"
#include "Platform/Graph/GeometryEntities.h"

#include <memory>

namespace Qv {
// Measures a selection. The application's subclass moves the geometry of the selected object into the world with
// transform(), and calls MeasureUtil. A measurable doesn't keep its selection alive, so whoever makes one has to hold
// the selection meanwhile.
class Measurable {
public:
  using EMeasureMode = MeasureMgr::EMeasureMode;
  using EMeasureType = MeasureMgr::EMeasureType;
  using MeasureResult = MeasureMgr::MeasureResult;

  virtual ~Measurable() = 0;
  // By default, the functions with a mode call those without one, and those return false.
  virtual bool canMeasure(const Measurable* other, EMeasureType type, EMeasureMode mode) const;
  virtual bool canMeasure(EMeasureType type, EMeasureMode mode) const;
  virtual bool canMeasure(const Measurable* other, EMeasureType type) const;
  virtual bool canMeasure(EMeasureType type) const;
  virtual bool measure(const Measurable* other, EMeasureType type, EMeasureMode mode, MeasureResult& result) const;
  virtual bool measure(EMeasureType type, EMeasureMode mode, MeasureResult& result) const;
  virtual bool measure(const Measurable* other, EMeasureType type, MeasureResult& result) const;
  virtual bool measure(EMeasureType type, MeasureResult& result) const;
  // The transform from the selected object's coordinates to the world's.
  virtual const TqGeMatrix3d& transform() const { return m_transform; }
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS

  StrongRef<LogicalSelection> selection() const { return m_pSelection; }
  // The point in the world at which the selection was picked. The stored point counts only when there is no selection.
  const TqGePoint3d& hitPoint() const;
  void hitPoint(const TqGePoint3d& point) { m_hitPoint = point; }

protected:
  explicit Measurable(const StrongRef<LogicalSelection>& selection);  // may be null

  // The component of the distance for which the type asks, in the manager's delta coordinate system. When the type asks
  // for no component, this returns the distance itself.
  MeasureResult deltaXYZResult(const Measurable* other, EMeasureType type, const MeasureResult& result) const;
  // Splits a distance into its components along the axes of the transform. The axes are not normalised, so a scale
  // multiplies the values. The components form a chain from the first point to the second. Their order is from short to
  // long in eOwnSystem, from long to short in eOtherSystem, and z, x, y otherwise.
  static void splitResultByTransform(const MeasureResult& result, const TqGeMatrix3d& transform, MeasureResult& x,
                                     MeasureResult& y, MeasureResult& z);

private:
  LogicalSelection* m_pSelection;
  mutable TqGePoint3d m_hitPoint;
  TqGeMatrix3d m_transform;
};

// Further interfaces that a measurable may have. Its queryInterface returns them.

class IMeasurablePoint {
public:
  virtual ~IMeasurablePoint() = default;
  virtual const TqGePoint3d& point() const = 0;
  virtual bool measureThreePoints(const IMeasurablePoint* second, const IMeasurablePoint* third,
                                  MeasureMgr::MeasureResult& result) const = 0;
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS
};

class IMeasurableCurve {
public:
  virtual ~IMeasurableCurve() = default;
  virtual std::shared_ptr<TqGeCurve3d> curve() const = 0;  // may be null
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS
};

class IMeasurableSurface {
public:
  virtual ~IMeasurableSurface() = default;
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS
};
}
