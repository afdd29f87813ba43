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

  // The transform from the coordinates of the path's leaf to those of the world. It is the product of all transforms
  // along the path.
  static void getTransform(const ObjectPath& path, TqGeMatrix3d& transform);
  // Returns the transform of this object, with which the path begins. `remainingPath` is the path without this object
  // and without all others for which the transform accounts. False when the object has no transform.
  bool extractTransform(const ObjectPath& path, TqGeMatrix3d& transform, ObjectPath& remainingPath) const {
    return onExtractTransform(path, transform, remainingPath);
  }

protected:
  ILogicalSelectionTransform() = default;
  virtual bool onExtractTransform(const ObjectPath& path, TqGeMatrix3d& transform, ObjectPath& remainingPath) const = 0;
};
}
