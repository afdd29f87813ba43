// The migrators of a segment and the helpers of its objects. Migration/Migrator.h tells the whole way.
#include "DataModel/Migration/Impl/MigrationHelperTable.h"
#include "DataModel/Migration/Impl/MigratorTable.h"
#include "DataModel/Migration/MigrationHelper.h"
#include "DataModel/Migration/MigrationStateValidator.h"
#include "DataModel/Migration/SegmentMigrator.h"
#include "DataModel/Segment/Impl/SegmentBinaryMetaStreamer.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"

#include <memory>
#include <utility>

namespace Qv {
// ---- helpers ----

void SegmentImpl::registerMigrationHelper(void* instance, MetaType* metaType, MigrationHelper* helper) {
  QV_CHECK(instance, "pInstance != NULL");
  QV_CHECK(metaType, "pMetaType != NULL");
  QV_CHECK(helper, "helper != NULL");
  MigrationHelperTable* table = m_pMigrationHelpers;
  if (!table) {
    auto made = std::make_unique<MigrationHelperTable>();
    // Several threads may find no table at once, but only one can install its own. For a loser the
    // exchange writes the winner's pointer into table, and its own table is freed with made. So
    // all of them register in the same one.
    if (m_pMigrationHelpers.compare_exchange_strong(table, made.get())) table = made.release();
  }
  // A helper that was already there for this instance and type gives way to the new one, and only
  // then does the check report it.
  const auto replaced = table->exchange(instance, metaType, MigrationHelperTable::Helper(helper));
  QV_CHECK(!replaced,
           "m_migrationHelperMap.find(InstanceMetaTypePair(pInstance, pMetaType)) == m_migrationHelperMap.end()");
}

void SegmentImpl::unregisterMigrationHelper(void* instance, MetaType* metaType) {
  if (MigrationHelperTable* const table = m_pMigrationHelpers) table->take(instance, metaType);
}

// Takes the table away first. Entities that end with a helper unregister their own helpers, and must find no table
// then.
void SegmentImpl::clearMigrationHelpers() { delete m_pMigrationHelpers.exchange(nullptr); }

// ---- migrators ----

bool SegmentImpl::isBehind() const {
  // A migration that is already marked counts as behind, whatever the numbers say.
  return m_bMigrating || m_persistedMaxMigratorNumbers.isBehind(m_pType->maxMigratorNumbers());
}

void SegmentImpl::prepareSegmentMigrators() {
  // Old migrators go even if no new ones follow. Without a table, segmentMigrateIfNeed and
  // acceptMigration do nothing for this segment.
  clearSegmentMigrators();
  if (!isStoredInBinary()) return;
  // Must come before the next line, because it works out hasOlderTypes.
  findEntityMetaTypes();
  const bool isOlder = m_stored.hasOlderTypes || m_stored.streamVersion < SegmentBinaryMetaStreamer::currentVersion();
  m_pSegmentMigrators = new MigratorTable(
      m_pType->segmentMigrationInfos(), m_pType->maxMigratorNumbers(), m_persistedMaxMigratorNumbers,
      m_bMigrating || isOlder,
      [this](const std::string& name) { return SegmentMigrator::createRegisteredMigrator(name, m_pInterface); });
}

// May return null. For a declared name that is a quiet answer, while an undeclared name, or a
// segment without prepared migrators, is also reported. The cast holds because the table gets its
// migrators from SegmentMigrator::createRegisteredMigrator.
SegmentMigrator* SegmentImpl::segmentMigrator(const std::string& name) {
  Migrator* const migrator =
      m_pSegmentMigrators ? m_pSegmentMigrators->migrator(name, /*runsWhenAsked*/ true) : nullptr;
  if (!migrator)
    QV_CHECK(m_pSegmentMigrators && m_pSegmentMigrators->isDeclared(name),
             "No segment migrator is declared as " + name);
  return static_cast<SegmentMigrator*>(migrator);
}

void SegmentImpl::segmentMigrateIfNeed(Status& status) {
  if (!m_pSegmentMigrators) return;
  const MigrationStateValidator::Scope validator(m_pMigrationStateValidator);
  m_pSegmentMigrators->run(m_pInterface->document(), status);
  // A failed run may stop with work left over, so leftovers are reported only after success.
  if (!status.isError())
    QV_CHECK(!m_pSegmentMigrators->hasUnusedWork(),
             "pMigrator->entitesToMigrate().empty() && pMigrator->valueInstancesToMigrate().empty()");
}

bool SegmentImpl::acceptMigration() {
  if (!m_pSegmentMigrators) return false;
  // The numbers rise even if no migrator ran, so that isBehind doesn't find the segment behind
  // again on their account. The result still tells whether anything was migrated.
  m_persistedMaxMigratorNumbers.raiseTo(m_pType->maxMigratorNumbers());
  const bool isMigrated = m_bMigrating || !m_pSegmentMigrators->executedMigrators().empty();
  if (isMigrated) markMigrated();
  return isMigrated;
}

// The member is null before the table is deleted, so code that runs during the deletion finds no
// table. Calling this without a table is harmless.
void SegmentImpl::clearSegmentMigrators() { delete std::exchange(m_pSegmentMigrators, nullptr); }

void SegmentImpl::markMigrated() {
  // From here on isBehind depends on the migrator numbers alone, which acceptMigration has raised
  // beforehand.
  m_bMigrating = false;
  m_bMigrated = true;
}
}
