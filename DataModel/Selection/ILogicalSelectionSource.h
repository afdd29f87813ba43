#pragma once
#include "DataModel/Selection/LogicalSelection.h"

namespace Qv {
// An object on a path that makes the selections of that path. When there are several, the final source nearest to the
// root makes them. If none is final, the source nearest to the leaf does.
class ILogicalSelectionSource {
public:
  virtual ~ILogicalSelectionSource();
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS

  // Makes a selection whose leaf is this object, or returns null. When this object isn't the leaf of the path, the path
  // is cut behind it.
  StrongRef<LogicalSelection> createLogicalSelection(const ObjectPath& path) { return onCreateLogicalSelection(path); }
  bool isFinalLogicalSelectionSource() const { return onIsFinalLogicalSelectionSource(); }
  void leafObjectPaths(const ObjectPath& path, std::vector<ObjectPath>& leaves) const {
    onLeafObjectPaths(path, leaves);
  }
  // A point that stands for the selection when it was not picked with the mouse. False when there is none.
  bool provideNominalHitInfo(const StrongRef<LogicalSelection>& selection, const TqGeMatrix3d& worldTransform,
                             TqGePoint3d& localPoint, TqGeMatrix3d& localToWorld) const {
    return onProvideNominalHitInfo(selection, worldTransform, localPoint, localToWorld);
  }
  bool canBeAddedToSelectionGroup(const ObjectPath& path) const { return onCanBeAddedToSelectionGroup(path); }
  bool isLeafObjectValid(const ObjectPath& path) const { return onIsLeafObjectValid(path); }
  void getCorrectedObjPath(const ObjectPath& path, ObjectPath& corrected) const {
    onGetCorrectedObjPath(path, corrected);
  }

protected:
  ILogicalSelectionSource() = default;
  virtual StrongRef<LogicalSelection> onCreateLogicalSelection(const ObjectPath& path) = 0;
  virtual bool onIsFinalLogicalSelectionSource() const { return false; }
  virtual void onLeafObjectPaths(const ObjectPath&, std::vector<ObjectPath>& /*leaves*/) const {}
  virtual bool onProvideNominalHitInfo(StrongRef<LogicalSelection>, const TqGeMatrix3d& /*worldTransform*/,
                                       TqGePoint3d& /*localPoint*/, TqGeMatrix3d& /*localToWorld*/) const {
    return false;
  }
  virtual bool onCanBeAddedToSelectionGroup(const ObjectPath&) const { return true; }
  virtual bool onIsLeafObjectValid(const ObjectPath&) const { return true; }
  virtual void onGetCorrectedObjPath(const ObjectPath& path, ObjectPath& corrected) const { corrected = path; }
};
}
