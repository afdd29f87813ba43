/*
 * Places a selected object in the world and splits measured distances into components along axes.
 * The constructor reads the transform from the selection's path once, and hitPoint and
 * deltaXYZResult then reach it through the virtual transform(). The base class measures nothing
 * itself. The coordinate system set in MeasureMgr decides both the axes of a split and the order
 * of its components.
 */
#include "DataModel/Selection/Measurable.h"

#include "DataModel/Selection/ILogicalSelectionTransform.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(Measurable, "Qv::Measurable")
QV_IMPLEMENT_INTERFACE(IMeasurablePoint, "Qv::IMeasurablePoint")
QV_IMPLEMENT_INTERFACE(IMeasurableCurve, "Qv::IMeasurableCurve")
QV_IMPLEMENT_INTERFACE(IMeasurableSurface, "Qv::IMeasurableSurface")

namespace {
// The output pointer moves with the value when two components are swapped, so reordering the chain
// can't put the x value into y. The value is signed.
struct Component {
  Component(const TqGeVector3d& axis, const TqGeVector3d& delta, MeasureMgr::MeasureResult& result)
      : value(axis.dotProduct(delta)), step(axis * value), output(&result) {}
  double value;
  TqGeVector3d step;
  MeasureMgr::MeasureResult* output;
};

void putShorterFirst(Component& first, Component& second) {
  if (first.step.length() > second.step.length()) std::swap(first, second);
}
}

// An invalid selection has an empty path, so the selection must be valid here for the transform to
// be found.
Measurable::Measurable(const StrongRef<LogicalSelection>& selection) : m_pSelection(selection.target()) {
  if (selection) ILogicalSelectionTransform::getTransform(selection->logicalPath(), m_transform);
}

// The destructor is pure virtual, but the destructors of subclasses still call it, so it needs
// this body.
Measurable::~Measurable() = default;

// A subclass that ignores the mode overrides only the version without it, and is still reached by
// MeasureMgr, which passes a mode.
bool Measurable::canMeasure(const Measurable* other, EMeasureType type, EMeasureMode) const {
  return canMeasure(other, type);
}
bool Measurable::canMeasure(EMeasureType type, EMeasureMode) const { return canMeasure(type); }
bool Measurable::canMeasure(const Measurable*, EMeasureType) const { return false; }
bool Measurable::canMeasure(EMeasureType) const { return false; }

bool Measurable::measure(const Measurable* other, EMeasureType type, EMeasureMode, MeasureResult& result) const {
  return measure(other, type, result);
}
bool Measurable::measure(EMeasureType type, EMeasureMode, MeasureResult& result) const { return measure(type, result); }
bool Measurable::measure(const Measurable*, EMeasureType, MeasureResult&) const { return false; }
bool Measurable::measure(EMeasureType, MeasureResult&) const { return false; }

// With a selection, each call computes the point anew and overwrites the stored one, to which the
// returned reference points.
const TqGePoint3d& Measurable::hitPoint() const {
  if (m_pSelection) m_hitPoint = transform() * m_pSelection->localHitPoint(LogicalSelection::eSelection);
  return m_hitPoint;
}

Measurable::MeasureResult Measurable::deltaXYZResult(const Measurable* other, EMeasureType type,
                                                     const MeasureResult& result) const {
  const MeasureMgr::EMeasureDeltaCoordSystem system = MeasureMgr::get()->deltaCoordSystem();
  TqGeMatrix3d axes;
  if (system == MeasureMgr::eOwnSystem) axes = transform();
  // Without another measurable, the axes stay the same as for eWorld.
  if (system == MeasureMgr::eOtherSystem && other) axes = other->transform();
  MeasureResult x, y, z;
  splitResultByTransform(result, axes, x, y, z);
  switch (type) {
    case MeasureMgr::eDeltaX:
    case MeasureMgr::eSecondDeltaX: return x;
    case MeasureMgr::eDeltaY:
    case MeasureMgr::eSecondDeltaY: return y;
    case MeasureMgr::eDeltaZ:
    case MeasureMgr::eSecondDeltaZ: return z;
    default: return result;
  }
}

void Measurable::splitResultByTransform(const MeasureResult& result, const TqGeMatrix3d& transform, MeasureResult& x,
                                        MeasureResult& y, MeasureResult& z) {
  TqGePoint3d origin;
  TqGeVector3d xAxis, yAxis, zAxis;
  transform.getCoordSystem(origin, xAxis, yAxis, zAxis);
  // The end is copied before the outputs are written, so result may be the same object as one of
  // them.
  const TqGePoint3d end = result.secondPoint;
  const TqGeVector3d delta = end - result.firstPoint;
  Component first(zAxis, delta, z), middle(xAxis, delta, x), last(yAxis, delta, y);
  const MeasureMgr::EMeasureDeltaCoordSystem system = MeasureMgr::get()->deltaCoordSystem();
  // With unit axes and a delta of (3, 1, 2), eOwnSystem gives the order y, z, x, and the chain
  // passes (0, 1, 0) and (0, 1, 2) on its way from the origin. eOtherSystem gives x, z, y.
  if (system == MeasureMgr::eOwnSystem) {
    putShorterFirst(first, last);
    putShorterFirst(middle, last);
    putShorterFirst(first, middle);
  } else if (system == MeasureMgr::eOtherSystem) {
    putShorterFirst(last, first);
    putShorterFirst(last, middle);
    putShorterFirst(middle, first);
  }

  TqGePoint3d point = result.firstPoint;
  for (const Component& component : {first, middle, last}) {
    component.output->value = component.value;
    component.output->firstPoint = point;
    point = point + component.step;
    component.output->secondPoint = point;
  }
  // The chain ends exactly at the measured point, without the rounding of the added steps.
  last.output->secondPoint = end;
}
}
