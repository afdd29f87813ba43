#pragma once
// What the migrators of segments and assets have in common: entities and values hand themselves over while they load.
#include "DataModel/Migration/Migrator.h"

namespace Qv {
class ValueMetaType;
class VisitorContext;

class ObjectMigrator : public Migrator {
public:
  // These two may be called on any loading thread, and make the migrator run whatever its number says. A value in a
  // set or map has no lasting address and is not taken.
  void addEntity(const StrongRef<Entity>& entity);
  void addValueInstance(void* instance, ValueMetaType* metaType, const VisitorContext& context);
  // The values that were added, without those that have gone with a helper since.
  std::set<void*> valueInstancesToMigrate();

protected:
  explicit ObjectMigrator(std::string name) : Migrator(std::move(name)) {}
};
}
