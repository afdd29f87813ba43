/*
 * Gives the tests an entity that can be selected, measured, renamed and deleted. For an object
 * path a Shape makes a ShapeSelection, which makes a ShapeMeasurable unless the shape is a group;
 * that one carries the shape's numbers into the world and leaves most of the computing to
 * MeasureUtil. Groups supply the transform for what is below them. The numbers are read by
 * position and their sense depends on the kind: index 3 starts a segment's end or a normal, but is
 * a group's turn in degrees.
 */
#include "Tests/DataModel/Selection/Shape.h"

#include "DataModel/Request/GenericRequest.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Selection/Measurable.h"
#include "DataModel/Selection/MeasureUtil.h"
#include "DataModel/entity/EntityChange.h"
#include "Platform/Objects/InterfaceOf.h"

#include <algorithm>
#include <cmath>
#include <numbers>

namespace Qv::Shapes {
namespace {
// Measures a shape by its geometry in the world. When a curve and a plane are measured, only the curve can do it.
class ShapeMeasurable : public Measurable, public IMeasurablePoint, public IMeasurableCurve {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  explicit ShapeMeasurable(const StrongRef<LogicalSelection>& selection)
      : Measurable(selection), m_shape(*shapeOf(selection)), m_point(transform() * m_shape.pointAt(0)) {}

  using Measurable::canMeasure;
  using Measurable::measure;
  bool canMeasure(EMeasureType type) const override { return type == lengthType && m_shape.kind() == Shape::eSegment; }
  bool measure(EMeasureType, MeasureResult& result) const override {
    result = distanceTo(transform() * m_shape.pointAt(3));
    return true;
  }

  bool canMeasure(const Measurable* other, EMeasureType type) const override {
    const Shape::EKind own = m_shape.kind(), others = static_cast<const ShapeMeasurable*>(other)->m_shape.kind();
    if (own == Shape::ePoint || others == Shape::ePoint) return own == others && type != angleType;
    // So a plane is measured from a curve or a plane, two curves allow only an angle, and a plane
    // asked about a curve declines.
    return others == Shape::ePlane || (type == angleType && own != Shape::ePlane);
  }
  bool measure(const Measurable* other, EMeasureType type, MeasureResult& result) const override {
    const auto& that = *static_cast<const ShapeMeasurable*>(other);
    if (type == angleType) return measureAngle(that, result);
    if (m_shape.kind() == Shape::ePlane) return MeasureUtil::getPlanePlaneDistance(plane(), that.plane(), result, true);
    // curve() is null for points and planes. Planes are handled above, so what gets past this line
    // is two points.
    if (curve()) return MeasureUtil::getCurvePlaneDistance(*curve(), that.plane(), result);
    result = deltaXYZResult(other, type, distanceTo(that.m_point));
    return true;
  }

  const TqGePoint3d& point() const override { return m_point; }
  bool measureThreePoints(const IMeasurablePoint* second, const IMeasurablePoint* third,
                          MeasureResult& result) const override {
    return MeasureUtil::getPointPointPointAngle(m_point, second->point(), third->point(), result.value);
  }

  std::shared_ptr<TqGeCurve3d> curve() const override {
    if (m_shape.kind() == Shape::eSegment)
      return std::make_shared<TqGeLineSeg3d>(m_point, transform() * m_shape.pointAt(3));
    if (m_shape.kind() != Shape::eCircle) return nullptr;
    // Keeps the reference away from the normal. If the unit normal's x is 0.5 or more in size, its
    // y is at most sqrt(0.75), about 0.87, so the y axis is at least 30 degrees off; otherwise the
    // x axis is over 60 degrees off.
    const TqGeVector3d reference = std::abs(normal().normal().x) < 0.5 ? TqGeVector3d::kXAxis : TqGeVector3d::kYAxis;
    // Groups scale all axes alike, so the length of one transformed axis is the factor: radius 2
    // under a scale of 3 gives 6.
    const double radius = m_shape.number(6) * (transform() * TqGeVector3d::kXAxis).length();
    return std::make_shared<TqGeCircArc3d>(m_point, normal(), reference, radius, 0, 2 * std::numbers::pi);
  }

private:
  // Subtracting the origin makes a vector, which translation leaves alone. Its length follows the
  // scale, so it need not be a unit vector.
  TqGeVector3d normal() const { return transform() * (m_shape.pointAt(3) - TqGePoint3d::kOrigin); }
  TqGePlane plane() const { return {m_point, normal()}; }
  MeasureResult distanceTo(const TqGePoint3d& end) const { return {m_point.distanceTo(end), m_point, end, {}}; }
  bool measureAngle(const ShapeMeasurable& that, MeasureResult& result) const {
    if (!curve())
      return MeasureUtil::getSurfaceSurfaceAngle(plane(), hitPoint(), that.plane(), that.hitPoint(), result);
    if (that.curve())
      return MeasureUtil::getCurveCurveAngle(*curve(), hitPoint(), *that.curve(), that.hitPoint(), result);
    return MeasureUtil::getCurveSurfaceAngle(*curve(), hitPoint(), that.plane(), that.hitPoint(), result);
  }

  // This reference does not keep the shape alive. It is declared before m_point because m_point's
  // initializer reads it.
  const Shape& m_shape;
  const TqGePoint3d m_point;
};
QV_IMPLEMENT_INTERFACE(ShapeMeasurable, "Shapes::ShapeMeasurable", Measurable, IMeasurablePoint, IMeasurableCurve)

class ShapeSelection : public LogicalSelection {
public:
  explicit ShapeSelection(const ObjectPath& path) : LogicalSelection(path) {}

protected:
  Measurable* onMakeMeasurable() const override {
    return shapeOf(this)->kind() == Shape::eGroup ? nullptr : new ShapeMeasurable(this);
  }
};
}

QV_IMPLEMENT_INTERFACE(Shape, "Shapes::Shape", Entity, ILogicalSelectionSource, ILogicalSelectionTransform,
                       DataModel::IRenameTarget, DataModel::IDeletable)
QV_IMPLEMENT_ENTITY_CLASS(Shape, Entity, "", "Shapes.Shape", 0)

void Shape::initializeMemberSet(std::uint32_t, MemberSet* set) {
  set->addNewMember("name", &m_name);
  set->addNewMember("kind", &m_kind);
  set->addNewMember("numbers", &m_numbers);
  set->addNewMember("children", &m_children);
  set->addNewMember("parent", &m_parent);
}

Shape::Shape(Segment* segment, Shape* parent, const std::wstring& name, EKind kind, std::vector<double> numbers)
    : Entity(segment), m_name(name), m_kind(kind), m_numbers(std::move(numbers)), m_parent(parent) {
  initializeMemberSetIfNeeded();
}

Shape* Shape::add(Segment* segment, Shape* parent, const std::wstring& name, EKind kind, std::vector<double> numbers) {
  // Holds the new shape until the parent's list or the segment has it; the raw pointer returned
  // relies on that owner.
  const StrongRef<Shape> shape = created(new Shape(segment, parent, name, kind, std::move(numbers)));
  if (parent) {
    const EntityChange change(parent);
    parent->m_children.push_back(shape);
  } else {
    segment->addRoot(shape, "shape" + std::to_string(shape->id()));
  }
  return shape.target();
}

void Shape::remove() {
  // The parent's list may hold the last other reference, so this one keeps the shape alive until
  // the function ends.
  const StrongRef<Shape> self(this);
  if (Shape* const parent = m_parent.target()) {
    const EntityChange change(parent);
    std::erase(parent->m_children, self);
  } else {
    segment()->removeRoot(isRoot().second);
  }
}

ObjectPath Shape::path() {
  ObjectPath path = m_parent ? m_parent->path() : ObjectPath();
  path.push(this);
  return path;
}

Shape* shapeOf(const StrongRef<Selection>& selection) {
  const auto* const logical = interfaceOf<LogicalSelection>(selection.target());
  return logical ? interfaceOf<Shape>(logical->logicalPath().leaf()) : nullptr;
}

StrongRef<LogicalSelection> Shape::onCreateLogicalSelection(const ObjectPath& path) {
  ++selectionsMade;
  // The path may go on below this shape, so its end is cut off: group, edge becomes group when the
  // group is asked. This shape must be on the path, or the loop finds no place to stop.
  ObjectPath own = path;
  while (own.leaf() != this) own.pop();
  return StrongRefCreator<ShapeSelection>(new ShapeSelection(own));
}

bool Shape::onProvideNominalHitInfo(StrongRef<LogicalSelection>, const TqGeMatrix3d& world, TqGePoint3d& localPoint,
                                    TqGeMatrix3d& localToWorld) const {
  localPoint = kind() == eSegment ? pointAt(0) + (pointAt(3) - pointAt(0)) / 2 : pointAt(0);
  localToWorld = world;
  return true;
}

bool Shape::onExtractTransform(const ObjectPath& path, TqGeMatrix3d& transform, ObjectPath& remainingPath) const {
  if (kind() != eGroup) return false;
  const double turn = number(3) * std::numbers::pi / 180;
  // The scale is the fifth number and may be left out.
  const double scale = m_numbers.size() > 4 ? number(4) : 1;
  const TqGeVector3d x{std::cos(turn), std::sin(turn), 0}, y{-std::sin(turn), std::cos(turn), 0};
  transform.setCoordSystem(pointAt(0), x * scale, y * scale, TqGeVector3d::kZAxis * scale);
  remainingPath = path;
  remainingPath.pop_front();
  return true;
}

void Shape::onRename(const std::wstring& name) {
  const EntityChange change(this);
  m_name = name;
}

bool Shape::isUniqueName(const std::wstring& name) const {
  // A root has no siblings to compare with, so its name passes; the shape's own current name does
  // not count against it.
  return !m_parent || std::ranges::none_of(m_parent->m_children, [&](const StrongRef<Shape>& sibling) {
    return sibling.target() != this && sibling->m_name == name;
  });
}

Request* Shape::onProvideDeleteRequest(const ObjectPath&) const {
  // With a passive reference, a request that waits does not keep the shape alive, and does nothing
  // once it is gone.
  return new GenericRequest(asset(), [shape = PassiveRef<Shape>(this)](Status&) {
    if (shape) shape->remove();
  });
}
}
