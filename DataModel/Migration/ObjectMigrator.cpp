/*
 * Passes entities and values on to the MigratorImpl. The values come back as a set of the caller's
 * own, which doesn't shrink when a value is deleted later.
 */
#include "DataModel/Migration/ObjectMigrator.h"

#include "DataModel/Migration/Impl/MigratorImpl.h"

namespace Qv {
void ObjectMigrator::addEntity(const StrongRef<Entity>& entity) {
  impl()->addEntity(entity);
  markAsRequiredToRun();
}

void ObjectMigrator::addValueInstance(void* instance, ValueMetaType* metaType, const VisitorContext& context) {
  impl()->addValueInstance(instance, metaType, context);
}

std::set<void*> ObjectMigrator::valueInstancesToMigrate() { return impl()->valueInstancesToMigrate(); }
}
