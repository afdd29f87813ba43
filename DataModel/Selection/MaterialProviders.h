#pragma once
// Providers through which a logical selection hands out its materials. The application derives from these classes and
// adds its own operations. Nobody deletes a provider through them.
#include "DataModel/Selection/Selection.h"
#include "Platform/Graph/Cloud.h"

namespace Qv {
class ObjectPath;

class IPhysicalMaterialProvider {
protected:
  ~IPhysicalMaterialProvider() = default;
};

class IVisualMaterialProvider {
public:
  // Unless it is overridden, the material does not depend on the path.
  virtual const VisualMaterial& visualMaterial(const ObjectPath*) const {
    return visualMaterialFor(nullptr, nullptr, nullptr);
  }
  // Each argument narrows the question, and may be null.
  virtual const VisualMaterial& visualMaterialFor(const ObjectPath* path, const Object* context,
                                                  const StrongRef<Selection>& selection) const = 0;

protected:
  ~IVisualMaterialProvider() = default;
};

class ITextureMappingProvider {
protected:
  ~ITextureMappingProvider() = default;
};
}
