// The migrators of an asset, and whether its data comes from an older version. Migration/Migrator.h tells the whole
// way.
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMigrators.h"
#include "DataModel/Migration/AssetMigrator.h"
#include "DataModel/Migration/Impl/MigratorTable.h"
#include "DataModel/Migration/Impl/Unrecorded.h"
#include "DataModel/Migration/MigrationStateValidator.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Transactor/DMDocumentTransactor.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"

#include <algorithm>
#include <utility>

namespace Qv {
// Marks

bool AssetImpl::isMigrating() {
  if (m_bMigrating) return true;
  if (std::none_of(m_segments.begin(), m_segments.end(), [](const Segment* segment) { return segment->isMigrating(); }))
    return false;
  m_bMigrating = true;
  m_changeType = EChangeType::eSmudge;
  return true;
}

bool AssetImpl::isMigrated() {
  m_bMigrated = m_bMigrated ||
                (!m_segments.empty() && std::all_of(m_segments.begin(), m_segments.end(), [](const Segment* segment) {
                  return segment->impl()->isMigrated();
                }));
  return m_bMigrated;
}

void AssetImpl::markMigrated() {
  m_bMigrated = true;
  m_bMigrating = false;
  for (Segment* const segment : m_segments)
    if (segment->isMigrating()) segment->impl()->markMigrated();
}

void AssetImpl::clearMigrated() {
  m_bMigrated = false;
  for (Segment* const segment : m_segments) segment->impl()->clearMigrated();
}

// No transaction tells what a migrator has changed, so saves and backups write the whole asset.
void AssetImpl::markChangedByMigration() {
  markMigrated();
  markChange(EChangeType::eSmudge, /*newRevision*/ false);
}

bool AssetImpl::isBehind() {
  return isMigrating() || m_persistedVersion < Document::latestPersistedVersion() ||
         m_maxMigratorNumbers.isBehind(m_pAssetType->maxMigratorNumbers()) ||
         std::any_of(m_segments.begin(), m_segments.end(),
                     [](const Segment* segment) { return !segment->isBulkLoaded() && segment->impl()->isBehind(); });
}

// Migrators

// The form of the document's next save says nothing about what there is to load.
bool AssetImpl::isStoredInBinary() const {
  for (const Segment* const segment : m_segments)
    if (!segment->isTransient() && !segment->isBulkLoaded()) return segment->impl()->isStoredInBinary();
  return m_pDocument->isBinary();
}

void AssetImpl::createAssetMigrators() {
  m_migrationStage = EMigrationStage::eLoading;
  clearAssetMigrators();
  if (!isStoredInBinary()) return;
  const auto newTable = [this](const std::vector<AssetMigrationInfo>& infos) {
    return new MigratorTable(
        infos, m_pAssetType->maxMigratorNumbers(), m_maxMigratorNumbers, isMigrating(),
        [this](const std::string& name) { return AssetMigrator::createRegisteredMigrator(name, m_pAsset); });
  };
  m_pAssetMigrators = newTable(m_pAssetType->assetMigrationInfos());
  if (!m_pDelayedAssetMigrators) m_pDelayedAssetMigrators = newTable(m_pAssetType->delayedAssetMigrationInfos());
}

AssetMigrator* AssetImpl::_assetMigrator(MigratorTable* table, const std::string& name) {
  Migrator* const migrator = table ? table->migrator(name, /*runsWhenAsked*/ true) : nullptr;
  if (!migrator) QV_CHECK(table && table->isDeclared(name), "itr != assetMigratorMaps.end()");
  return static_cast<AssetMigrator*>(migrator);
}

bool AssetImpl::hasDueMigrator(bool delayed) const {
  const MigratorTable* const table = delayed ? m_pDelayedAssetMigrators : m_pAssetMigrators;
  return table && table->hasDueMigrator();
}

void AssetImpl::runAssetMigrators(bool delayed, Status& status) {
  if (!hasDueMigrator(delayed)) return;
  const MigrationStateValidator::Scope validator(m_pMigrationStateValidator);
  const Unrecorded unrecorded(m_nUnrecorded);
  (delayed ? m_pDelayedAssetMigrators : m_pAssetMigrators)->run(status);
}

// The numbers count both lists, so they reach those of the type only after the delayed migrators.
void AssetImpl::acceptMigration() {
  m_migrationStage = EMigrationStage::eLoaded;
  bool isChanged = isMigrating() || (m_pAssetMigrators && !m_pAssetMigrators->executedMigrators().empty());
  for (const Segment* const segment : m_segments) isChanged |= segment->impl()->acceptMigration();
  if (isChanged) markChangedByMigration();
  if (hasDueMigrator(/*delayed*/ true))
    return MigratorTable::raiseToExecuted(m_maxMigratorNumbers, {m_pAssetMigrators, m_pDelayedAssetMigrators});
  m_maxMigratorNumbers.raiseTo(m_pAssetType->maxMigratorNumbers());
  if (!m_pDocument->impl()->migrators().isNeeded()) dropMigrators(/*keepDelayed*/ true);
}

void AssetImpl::abandonMigration() {
  dropMigrators();
  m_migrationStage = EMigrationStage::eNone;
}

void AssetImpl::runDelayedMigrators(Status& status) {
  if (m_migrationStage != EMigrationStage::eLoaded) return;
  m_migrationStage = EMigrationStage::eRunningDelayed;
  ScopedStatusMerger running(status);
  if (hasDueMigrator(/*delayed*/ true)) {
    const DMDocumentTransactor::Migrating migrating(m_pDocument);
    runAssetMigrators(/*delayed*/ true, running);
    if (running.isError())
      MigratorTable::raiseToExecuted(m_maxMigratorNumbers, {m_pAssetMigrators, m_pDelayedAssetMigrators});
    markChangedByMigration();
  }
  m_migrationStage = running.isError() ? EMigrationStage::eFailed : EMigrationStage::eNone;
  if (running.isError())
    m_pDocument->impl()->migrators().fail(running);
  else
    m_maxMigratorNumbers.raiseTo(m_pAssetType->maxMigratorNumbers());
}

void AssetImpl::clearAssetMigrators() { delete std::exchange(m_pAssetMigrators, nullptr); }
void AssetImpl::clearDelayedAssetMigrators() { delete std::exchange(m_pDelayedAssetMigrators, nullptr); }

void AssetImpl::clearMigrationHelpers() {
  for (const Segment* const segment : m_segments) segment->impl()->clearMigrationHelpers();
}

// Migrators and helpers hold entities that nobody else does. No undo may bring those back.
void AssetImpl::dropMigrators(bool keepDelayed) {
  const Unrecorded unrecorded(m_nUnrecorded);
  clearAssetMigrators();
  if (!keepDelayed) clearDelayedAssetMigrators();
  for (const Segment* const segment : m_segments) segment->impl()->clearSegmentMigrators();
  m_pDocument->impl()->migrators().forgetEntities(m_pAsset);
  clearMigrationHelpers();
}
}
