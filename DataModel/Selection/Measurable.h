#pragma once
#include "DataModel/Selection/MeasureMgr.h"
#include "Platform/Graph/GeometryEntities.h"

#include <memory>

namespace Qv {
// The view of a selection that measures. The application's subclass moves its geometry into the world with transform()
// and calls MeasureUtil. It does not keep the selection alive: whoever makes it holds the selection meanwhile.
class Measurable {
public:
  using EMeasureMode = MeasureMgr::EMeasureMode;
  using EMeasureType = MeasureMgr::EMeasureType;
  using MeasureResult = MeasureMgr::MeasureResult;

  virtual ~Measurable() = 0;
  // The forms with a mode call those without one, and these answer false.
  virtual bool canMeasure(const Measurable* other, EMeasureType type, EMeasureMode mode) const;
  virtual bool canMeasure(EMeasureType type, EMeasureMode mode) const;
  virtual bool canMeasure(const Measurable* other, EMeasureType type) const;
  virtual bool canMeasure(EMeasureType type) const;
  virtual bool measure(const Measurable* other, EMeasureType type, EMeasureMode mode, MeasureResult& result) const;
  virtual bool measure(EMeasureType type, EMeasureMode mode, MeasureResult& result) const;
  virtual bool measure(const Measurable* other, EMeasureType type, MeasureResult& result) const;
  virtual bool measure(EMeasureType type, MeasureResult& result) const;
  // From the selected object's coordinates to the world's.
  virtual const TqGeMatrix3d& transform() const { return m_transform; }
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS

  StrongRef<LogicalSelection> selection() const { return m_pSelection; }
  // Where the selection was picked, in the world. The stored point counts only when there is no selection.
  const TqGePoint3d& hitPoint() const;
  void hitPoint(const TqGePoint3d& point) { m_hitPoint = point; }

protected:
  explicit Measurable(const StrongRef<LogicalSelection>& selection);  // may be null

  // The component of a distance that the type asks for, in the manager's delta coordinate system. For a type that asks
  // for none, the distance itself.
  MeasureResult deltaXYZResult(const Measurable* other, EMeasureType type, const MeasureResult& result) const;
  // Splits a distance along the axes of the transform, which are not normalised: a scale multiplies the values. The
  // components form a chain from the first point to the second: from short to long in eOwnSystem, from long to short in
  // eOtherSystem, else z, x, y.
  static void splitResultByTransform(const MeasureResult& result, const TqGeMatrix3d& transform, MeasureResult& x,
                                     MeasureResult& y, MeasureResult& z);

private:
  LogicalSelection* m_pSelection;
  mutable TqGePoint3d m_hitPoint;
  TqGeMatrix3d m_transform;
};

// Further interfaces that a measurable may have. Its queryInterface answers them.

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
