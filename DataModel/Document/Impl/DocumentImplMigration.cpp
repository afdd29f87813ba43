// The migrators of a document, which run once, at its first use. Migration/Migrator.h tells the whole way.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetAdapter.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveDisabler.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Migration/DocumentMigrator.h"
#include "DataModel/Migration/Impl/MigratorTable.h"
#include "DataModel/Migration/Impl/Unrecorded.h"
#include "DataModel/MultiThread/AssetDataLoader.h"
#include "DataModel/Transactor/DMDocumentTransactor.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Text.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <list>
#include <utility>

namespace Qv {
bool DocumentImpl::updatedFromOlderVersion() {
  if (m_bUpdatedFromOlderVersion) return true;
  const std::vector<Asset*> assets = collectAllAssets();
  if (std::any_of(assets.begin(), assets.end(), [](const Asset* asset) { return asset->isMigrating(); }))
    markUpdatedFromOlderVersion();
  return m_bUpdatedFromOlderVersion;
}

// The table

// A type that only stands in for an unknown one has nothing to say about the document's numbers.
void DocumentImpl::createDocumentMigrators() {
  m_pathBeforeMigration = m_pDocument->absolutePath();
  if (!m_pDocumentType || m_unknownType || !isBinary()) {
    m_bNeedsMigration = false;
    return;
  }
  m_pDocumentMigrators = new MigratorTable(
      m_pDocumentType->documentMigrationInfos(), m_pDocumentType->maxMigratorNumbers(), m_maxMigratorNumbers,
      updatedFromOlderVersion(),
      [this](const std::string& name) { return DocumentMigrator::createRegisteredMigrator(name, m_pDocument); });
  m_migrationStage = EMigrationStage::eWaiting;
}

DocumentMigrator* DocumentImpl::documentMigrator(const std::string& name) {
  MigratorTable* const table = m_pDocumentMigrators;
  Migrator* const migrator = table ? table->migrator(name, /*runsWhenAsked*/ false) : nullptr;
  if (!migrator) QV_CHECK(table && table->isDeclared(name), "false");
  return static_cast<DocumentMigrator*>(migrator);
}

void DocumentImpl::forgetEntitiesToMigrate(const Asset* asset) {
  if (m_pDocumentMigrators)
    m_pDocumentMigrators->forgetEntities([asset](const Entity* entity) { return entity->asset() == asset; });
}

void DocumentImpl::clearDocumentMigrators() { delete std::exchange(m_pDocumentMigrators, nullptr); }

bool DocumentImpl::hasDueMigrator() const {
  return awaitsMigrators() && m_migrationStage != EMigrationStage::eFailed && m_pDocumentMigrators &&
         m_pDocumentMigrators->hasDueMigrator();
}

bool DocumentImpl::needsMigration() const {
  return m_bNeedsMigration || m_migrationStage == EMigrationStage::eRunningMigrators || hasDueMigrator();
}

// The run

// The migration waits while an asset can't be completed now: it is not announced yet, or somebody is loading it.
bool DocumentImpl::canMigrateNow(bool force) const {
  if (m_migrationStage != EMigrationStage::eWaiting || m_bDocumentClosing) return false;
  if (!force && m_pDocument->nonOrvidaCADFile()) {
    QV_CHECK(m_assets.size() == 1);
    if (!m_assets.empty() && !m_assets.front()->fullyInitialized()) return false;
  }
  const std::vector<Asset*> assets = collectAllAssets();
  return std::all_of(assets.begin(), assets.end(),
                     [](const Asset* asset) { return asset->impl()->canInitializeNow(); });
}

void DocumentImpl::documentMigrateIfNeed(Status& status, bool force) {
  if (!canMigrateNow(force)) return;
  m_migrationStage = EMigrationStage::eLoadingAssets;
  const Busy busy(this);
  const AutoSaveDisabler noAutoSave(m_pDocument);
  const bool isNeeded = needsMigration();
  ScopedStatusMerger migrating(status);
  catchInto(migrating, L"Got an unknown exception when migrating data.", [&] {
    if (isNeeded) initializeAllAssets(migrating);
    if (!migrating.isError()) migrateReferencedDocuments(migrating);
  });
  if (!migrating.isError() && hasDueMigrator()) migrating += m_migrationFailure;  // they would meet half-converted data

  const bool isLost = migrating.isError() && hasDueMigrator();  // what the assets have handed over goes unconverted
  if (isNeeded && !migrating.isError() && !runDocumentMigrators(migrating)) return giveUpMigration(migrating);
  if (isLost) return giveUpMigration(migrating);
  m_migrationStage = EMigrationStage::eNone;
  m_maxMigratorNumbers.raiseTo(m_pDocumentType->maxMigratorNumbers());
  if (!isNeeded) return;
  dropAllMigrators();
  if (migrating.isError()) return;
  m_bMigrated = m_bMigrated || m_bUpdatedFromOlderVersion;
  m_bUpdatedFromOlderVersion = false;
  DocumentEvent event(m_pDocument, Event::eAfter);
  DocumentEventSource::get()->fireDocumentMigratorCompleted(&event);
}

void DocumentImpl::initializeAllAssets(Status& status) {
  std::vector<Asset*> assets = collectAllAssets();
  QV_CHECK(AssetUtil::sortAssets(assets));
  std::reverse(assets.begin(), assets.end());  // each before those that refer to it, otherwise in their order
  for (Asset* const asset : assets) {
    if (!AssetUtil::isValidAsset(asset, false)) continue;  // a receiver has closed it
    ScopedStatusMerger initializing(status);
    asset->impl()->fullyInitializeIfNeeded(initializing);
    asset->impl()->runDelayedMigrators(initializing);  // when its own initialisation has led here
    if (!initializing.isError() || !asset->adapter() || !asset->adapter()->isRequiredForFileLoad()) continue;
    QV_ALERT(formatText(L"Failed to fully initialize asset: %1% Error : %2%", asset->name(), initializing.toString()));
    return;
  }
}

void DocumentImpl::migrateReferencedDocuments(Status& status) const {
  std::vector<Document*> documents;
  for (const Asset* const asset : collectAllAssets())
    for (unsigned i = 0; i < asset->refdAssets(); ++i)
      if (const Asset* const target = asset->refdAsset(i)) documents.push_back(target->document());
  migrateDocuments(documents, /*force*/ false, status);
}

void DocumentImpl::migrateDocuments(const std::vector<Document*>& documents, bool force, Status& status) {
  for (const Document* const document : documents)  // a migrator may close those that follow
    if (DocumentMgr::get()->isValid(document, /*acceptOpening*/ false))
      document->impl()->documentMigrateIfNeed(status, force);
}

// A number is stored only with what its migrator has done, and nothing tells which assets that is in.
bool DocumentImpl::runDocumentMigrators(Status& status) {
  if (!hasDueMigrator()) return true;
  m_migrationStage = EMigrationStage::eRunningMigrators;
  const Unrecorded unrecorded(m_nUnrecorded);
  const DMDocumentTransactor::Migrating migrating(m_pDocument);
  m_pDocumentMigrators->run(status);
  if (status.isError()) MigratorTable::raiseToExecuted(m_maxMigratorNumbers, {m_pDocumentMigrators});
  m_executedMigrators = m_pDocumentMigrators->executedMigrators();
  for (const Asset* const asset : collectAllAssets()) asset->impl()->markChangedByMigration();
  m_bMigrated = true;
  return !status.isError();
}

// Objects of an asset that loads later may still ask for a migrator, so the table stays while there is such an asset.
void DocumentImpl::dropAllMigrators() {
  m_bNeedsMigration = false;
  const Unrecorded unrecorded(m_nUnrecorded);
  const std::vector<Asset*> assets = collectAllAssets();
  if (std::all_of(assets.begin(), assets.end(), [](const Asset* asset) { return asset->segmentsLoaded(); }))
    clearDocumentMigrators();
  for (const Asset* const asset : assets) asset->impl()->dropMigrators();
}

void DocumentImpl::giveUpMigration(const Status& status) {
  m_migrationStage = EMigrationStage::eFailed;
  migrationFailed(status);
  dropAllMigrators();
}

void DocumentImpl::migrationFailed(const Status& status) {
  if (!m_migrationFailure.isError()) m_migrationFailure = status;
}

void DocumentImpl::loadAllPersistedSegments(const std::vector<Document*>& documents, Status& status) {
  std::list<Busy> busy;
  std::list<AutoSaveDisabler> noAutoSave;
  for (Document* const document : documents) {
    busy.emplace_back(document->impl());
    noAutoSave.emplace_back(document);
  }
  ScopedStatusMerger loading(status);
  AssetDataLoader loader(documents);
  loader.load(loading);
  loader.finishLoad(loading);
  if (!loading.isError()) migrateDocuments(documents, /*force*/ true, loading);
}

// Before a save

// Assets that were only loaded have current members, while migrators still wait for their helpers.
bool DocumentImpl::isMigrationUnfinished() const {
  const bool awaitsDocument = hasDueMigrator() || m_migrationStage == EMigrationStage::eRunningMigrators;
  const std::vector<Asset*> assets = collectAllAssets();
  return std::any_of(assets.begin(), assets.end(), [&](const Asset* asset) {
    return asset->impl()->isLoadingOrMigrating() || asset->impl()->hasDueMigrator(/*delayed*/ true) ||
           (awaitsDocument && asset->isOnDisk() && asset->segmentsLoaded());
  });
}

void DocumentImpl::finishMigration(Status& status) {
  if (!isMigrationUnfinished()) return;
  ScopedStatusMerger finishing(status);
  AssetDataLoader(m_pDocument).finishLoad(finishing);
  documentMigrateIfNeed(finishing, /*force*/ true);
  if (!finishing.isError() && isMigrationUnfinished())
    finishing.addError(formatText(L"%1% can't be saved while it is being migrated.", displayName()));
}

// Another place is allowed, so that the user's work can be rescued.
void DocumentImpl::checkWriteAfterFailedMigration(const std::wstring& path, Status& status) const {
  if (!m_migrationFailure.isError()) return;
  boost::system::error_code error;
  if (!boost::filesystem::equivalent(path, m_pathBeforeMigration, error))
    return status.addWarning(formatText(L"%1% is only partly converted, because its migration failed. %2%",
                                        displayName(), m_migrationFailure.toString()));
  status.addError(formatText(L"%1% can't be saved over its file, because its migration failed.", displayName()));
  status += m_migrationFailure;
}
}
