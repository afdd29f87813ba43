#pragma once
// The entity that the tests and the bench of selections pick, measure, rename and delete.
#include "DataModel/Interfaces/Capabilities.h"
#include "DataModel/Interfaces/IRenameTarget.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Selection/ILogicalSelectionSource.h"
#include "DataModel/Selection/ILogicalSelectionTransform.h"
#include "DataModel/Selection/MeasureMgr.h"
#include "DataModel/entity/ConcreteEntityMetaType.h"
#include "Platform/Graph/Cloud.h"

namespace Qv::Shapes {
// The measurements that shapes support, besides the components of a distance and the angle of three points.
constexpr auto distanceType = MeasureMgr::EMeasureType(1);
constexpr auto angleType = MeasureMgr::EMeasureType(2);
constexpr auto lengthType = MeasureMgr::EMeasureType(3);  // the length of one segment

class Shape : public Entity,
              public ILogicalSelectionSource,
              public ILogicalSelectionTransform,
              public DataModel::IRenameTarget,
              public DataModel::IDeletable,
              public CommonData::IDerivedEntity {
  QV_ENTITY_CLASS(Shape)

public:
  // The kinds of shapes, each with its numbers.
  enum EKind {
    // The numbers of a group are x, y, z, the degrees by which it turns about z, and perhaps a scale. A negative scale
    // mirrors.
    eGroup,
    ePoint,    // x y z
    eSegment,  // two points
    eCircle,   // centre, normal, radius
    ePlane     // point, normal
  };
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

  // Makes a shape that its parent owns. Without a parent it becomes a root of the segment.
  static Shape* add(Segment* segment, Shape* parent, const std::wstring& name, EKind kind, std::vector<double> numbers);
  Shape(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }
  void remove();  // deletes the shape, with all below it

  EKind kind() const { return EKind(m_kind); }
  double number(std::size_t index) const { return m_numbers.at(index); }
  TqGePoint3d pointAt(std::size_t index) const { return {number(index), number(index + 1), number(index + 2)}; }
  const std::vector<StrongRef<Shape>>& children() const { return m_children; }
  ObjectPath path();

  static inline int selectionsMade = 0;
  bool isFinalSource = false;

protected:
  std::wstring onToString() override { return m_name; }

private:
  Shape(Segment* segment, Shape* parent, const std::wstring& name, EKind kind, std::vector<double> numbers);
  StrongRef<LogicalSelection> onCreateLogicalSelection(const ObjectPath& path) override;
  bool onIsFinalLogicalSelectionSource() const override { return isFinalSource; }
  bool onProvideNominalHitInfo(StrongRef<LogicalSelection>, const TqGeMatrix3d& world, TqGePoint3d& localPoint,
                               TqGeMatrix3d& localToWorld) const override;
  bool onExtractTransform(const ObjectPath& path, TqGeMatrix3d& transform, ObjectPath& remainingPath) const override;
  bool onCanRename() const override { return m_name != L"Fixed"; }
  std::wstring onRenameText() const override { return m_name; }
  void onRename(const std::wstring& name) override;
  bool isUniqueName(const std::wstring& name) const override;
  Request* onProvideDeleteRequest(const ObjectPath& path) const override;

  std::wstring m_name;
  int m_kind = eGroup;
  std::vector<double> m_numbers;
  std::vector<StrongRef<Shape>> m_children;
  PassiveRef<Shape> m_parent;
};

// The selected shape; null for an invalid selection.
Shape* shapeOf(const StrongRef<Selection>& selection);
}
