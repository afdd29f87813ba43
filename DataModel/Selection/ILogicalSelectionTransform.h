#pragma once
#include "Platform/Graph/Geometry.h"
#include "Platform/Objects/Object.h"
#include "Platform/Objects/ObjectPath.h"

namespace Qv {
// An object on a path that places what lies below it.
class ILogicalSelectionTransform {
public:
  virtual ~ILogicalSelectionTransform();
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS

  // The transform from the coordinates of the path's leaf to the world's: the product of all along the path.
  static void getTransform(const ObjectPath& path, TqGeMatrix3d& transform);
  // The path begins with this object. What remains of it lacks this object and whatever else the transform accounts
  // for. False when the object contributes no transform.
  bool extractTransform(const ObjectPath& path, TqGeMatrix3d& transform, ObjectPath& remainingPath) const {
    return onExtractTransform(path, transform, remainingPath);
  }

protected:
  ILogicalSelectionTransform() = default;
  virtual bool onExtractTransform(const ObjectPath& path, TqGeMatrix3d& transform, ObjectPath& remainingPath) const = 0;
};
}
