/*
 * Walks a path from its front and multiplies the transforms that its objects extract.
 */
#include "DataModel/Selection/ILogicalSelectionTransform.h"

#include "Platform/Base/BugAlert.h"
#include "Platform/Objects/InterfaceOf.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(ILogicalSelectionTransform, "Qv::ILogicalSelectionTransform")
ILogicalSelectionTransform::~ILogicalSelectionTransform() = default;

void ILogicalSelectionTransform::getTransform(const ObjectPath& wholePath, TqGeMatrix3d& transform) {
  TqGeMatrix3d accumulated;
  ObjectPath path = wholePath;
  while (!path.empty()) {
    const auto* const front = interfaceOf<ILogicalSelectionTransform>(path.front());
    TqGeMatrix3d step;
    ObjectPath remainingPath;
    // An extraction that leaves the path unchanged would repeat forever, so it counts as no
    // transform and its step is dropped.
    if (front && front->extractTransform(path, step, remainingPath) && QV_CHECK(remainingPath != path)) {
      QV_CHECK(remainingPath.empty() || remainingPath.front() != path.front());
      Utility::push_back(accumulated, step);
      path = remainingPath;
    } else {
      // An object that contributes nothing is skipped, so every round shortens the path.
      path.pop_front();
    }
  }
  transform = accumulated;
}
}
