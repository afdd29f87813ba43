#include "DataModel/Migration/SegmentMigrator.h"

#include "DataModel/Migration/Impl/MigratorImpl.h"
#include "DataModel/Migration/Impl/MigratorRegistry.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Segment/SegmentAdapter.h"

#include <utility>

namespace Qv {
SegmentMigrator::SegmentMigrator(std::string name) : Migrator(std::move(name)) {}

void SegmentMigrator::registerSegmentMigrator(const std::string& name, SegmentMigrator* (&factory)()) {
  MigratorRegistry<SegmentMigrator>::add(name, factory);
}

SegmentMigrator* SegmentMigrator::createRegisteredMigrator(const std::string& name, Segment* segment) {
  SegmentMigrator* const migrator = MigratorRegistry<SegmentMigrator>::create(name);
  if (migrator) migrator->segment(segment);
  return migrator;
}

void SegmentMigrator::addEntity(const StrongRef<Entity>& entity) {
  impl()->addEntity(entity);
  markAsRequiredToRun();
}

void SegmentMigrator::addValueInstance(void* instance, ValueMetaType* metaType, const VisitorContext& context) {
  impl()->addValueInstance(instance, metaType, context);
}

std::set<void*> SegmentMigrator::valueInstancesToMigrate() { return impl()->valueInstancesToMigrate(); }

void SegmentMigrator::onPreMigrate() {
  if (m_pSegment && m_pSegment->adapter()) m_pSegment->adapter()->preMigrate(name());
}

void SegmentMigrator::onPostMigrate() {
  if (m_pSegment && m_pSegment->adapter()) m_pSegment->adapter()->postMigrate(name());
}

void SegmentMigrator::run() {
  onPreMigrate();
  migrate();
  onPostMigrate();
}
}
