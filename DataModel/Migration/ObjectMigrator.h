#pragma once
// The base of the migrators of segments and of assets. Entities and values hand themselves to these while they load.
#include "DataModel/Migration/Migrator.h"

namespace Qv {
class ValueMetaType;
class VisitorContext;

class ObjectMigrator : public Migrator {
public:
  // Any loading thread may call these two. They make the migrator run, whatever its number is. A value in a set or map
  // is ignored, since its address changes.
  void addEntity(const StrongRef<Entity>& entity);
  void addValueInstance(void* instance, ValueMetaType* metaType, const VisitorContext& context);
  // The values that were added, except those that have been deleted together with a helper since.
  std::set<void*> valueInstancesToMigrate();

protected:
  explicit ObjectMigrator(std::string name) : Migrator(std::move(name)) {}
};
}
