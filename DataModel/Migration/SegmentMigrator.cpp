#include "DataModel/Migration/SegmentMigrator.h"

#include "DataModel/Migration/Impl/MigratorRegistry.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Segment/SegmentAdapter.h"

#include <utility>

namespace Qv {
SegmentMigrator::SegmentMigrator(std::string name) : ObjectMigrator(std::move(name)) {}

void SegmentMigrator::registerSegmentMigrator(const std::string& name, SegmentMigrator* (&factory)()) {
  MigratorRegistry<SegmentMigrator>::add(name, factory);
}

SegmentMigrator* SegmentMigrator::createRegisteredMigrator(const std::string& name, Segment* segment) {
  SegmentMigrator* const migrator = MigratorRegistry<SegmentMigrator>::create(name);
  if (migrator) migrator->segment(segment);
  return migrator;
}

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
