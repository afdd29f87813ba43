#include "DataModel/Asset/Impl/AssetMigrators.h"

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

namespace Qv {
AssetMigrators::AssetMigrators(Asset* asset) : m_pAsset(asset) {}
AssetMigrators::~AssetMigrators() = default;

// Whether the data that is still to be loaded is binary. The document's form tells only how the next save will write.
bool AssetMigrators::isStoredInBinary() const {
  for (const Segment* const segment : m_pAsset->impl()->allSegments())
    if (!segment->isTransient() && !segment->isBulkLoaded()) return segment->impl()->isStoredInBinary();
  return m_pAsset->document()->isBinary();
}

void AssetMigrators::create() {
  m_stage = EStage::eLoading;
  m_pTable.reset();
  if (!isStoredInBinary()) return;
  const AssetType* const type = m_pAsset->assetType();
  const auto newTable = [&](const std::vector<AssetMigrationInfo>& infos) {
    return std::make_unique<MigratorTable>(
        infos, type->maxMigratorNumbers(), m_maxNumbers, m_pAsset->impl()->isMigrating(),
        [this](const std::string& name) { return AssetMigrator::createRegisteredMigrator(name, m_pAsset); });
  };
  m_pTable = newTable(type->assetMigrationInfos());
  if (!m_pDelayedTable) m_pDelayedTable = newTable(type->delayedAssetMigrationInfos());
}

AssetMigrator* AssetMigrators::find(MigratorTable* table, const std::string& name) {
  Migrator* const migrator = table ? table->migrator(name, /*runsWhenAsked*/ true) : nullptr;
  if (!migrator) QV_CHECK(table && table->isDeclared(name), "itr != assetMigratorMaps.end()");
  return static_cast<AssetMigrator*>(migrator);
}

bool AssetMigrators::hasDueMigrator(bool delayed) const {
  const auto& table = delayed ? m_pDelayedTable : m_pTable;
  return table && table->hasDueMigrator();
}

void AssetMigrators::run(bool delayed, Status& status) {
  if (!hasDueMigrator(delayed)) return;
  const MigrationStateValidator::Scope validator(m_pStateValidator);
  const Unrecorded unrecorded(m_nUnrecorded);
  (delayed ? m_pDelayedTable : m_pTable)->run(m_pAsset->document(), status);
}

// The asset's migrator numbers cover the normal and the delayed migrators. So they reach the numbers of the type only
// when the delayed migrators have run too.
void AssetMigrators::accept() {
  m_stage = EStage::eLoaded;
  AssetImpl* const asset = m_pAsset->impl();
  bool isChanged = asset->isMigrating() || (m_pTable && !m_pTable->executedMigrators().empty());
  for (const Segment* const segment : asset->allSegments()) isChanged |= segment->impl()->acceptMigration();
  if (isChanged) asset->markChangedByMigration();
  if (hasDueMigrator(/*delayed*/ true)) return raiseToExecuted();
  m_maxNumbers.raiseTo(m_pAsset->assetType()->maxMigratorNumbers());
  if (!m_pAsset->document()->impl()->migrators().isNeeded()) drop(/*keepDelayed*/ true);
}

void AssetMigrators::raiseToExecuted() {
  MigratorTable::raiseToExecuted(m_maxNumbers, {m_pTable.get(), m_pDelayedTable.get()});
}

void AssetMigrators::abandon() {
  drop();
  m_stage = EStage::eNone;
}

void AssetMigrators::runDelayed(Status& status) {
  if (m_stage != EStage::eLoaded) return;
  m_stage = EStage::eRunningDelayed;
  ScopedStatusMerger running(status);
  if (hasDueMigrator(/*delayed*/ true)) {
    const DMDocumentTransactor::Migrating migrating(m_pAsset->document());
    run(/*delayed*/ true, running);
    if (running.isError()) raiseToExecuted();
    m_pAsset->impl()->markChangedByMigration();
  }
  m_stage = running.isError() ? EStage::eFailed : EStage::eNone;
  if (running.isError())
    m_pAsset->document()->impl()->migrators().fail(running);
  else
    m_maxNumbers.raiseTo(m_pAsset->assetType()->maxMigratorNumbers());
}

// Migrators and helpers may own entities. When these entities are deleted here, that isn't recorded for an undo.
void AssetMigrators::drop(bool keepDelayed) {
  const Unrecorded unrecorded(m_nUnrecorded);
  m_pTable.reset();
  if (!keepDelayed) m_pDelayedTable.reset();
  const std::vector<Segment*>& segments = m_pAsset->impl()->allSegments();
  for (const Segment* const segment : segments) segment->impl()->clearSegmentMigrators();
  m_pAsset->document()->impl()->migrators().forgetEntities(m_pAsset);
  for (const Segment* const segment : segments) segment->impl()->clearMigrationHelpers();
}

Unrecorded AssetMigrators::unrecorded() { return Unrecorded(m_nUnrecorded); }
}
