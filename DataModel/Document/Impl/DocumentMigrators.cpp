#include "DataModel/Document/Impl/DocumentMigrators.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetAdapter.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Asset/Impl/AssetMigrators.h"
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

namespace Qv {
DocumentMigrators::DocumentMigrators(Document* document) : m_pDocument(document) {}
DocumentMigrators::~DocumentMigrators() = default;

// ---- The table ----

// Makes the table of migrators. If the document's type is unknown here, another type only replaces it, and its numbers
// mean nothing for the document.
void DocumentMigrators::create() {
  m_pathBefore = m_pDocument->absolutePath();
  DocumentImpl* const document = m_pDocument->impl();
  const DocumentType* const type = document->documentType();
  if (!type || document->unknownType() || !document->isBinary()) {
    m_bRequired = false;
    return;
  }
  m_pTable = std::make_unique<MigratorTable>(
      type->documentMigrationInfos(), type->maxMigratorNumbers(), m_maxNumbers, document->updatedFromOlderVersion(),
      [this](const std::string& name) { return DocumentMigrator::createRegisteredMigrator(name, m_pDocument); });
  m_stage = EStage::eWaiting;
}

DocumentMigrator* DocumentMigrators::find(const std::string& name) {
  Migrator* const migrator = m_pTable ? m_pTable->migrator(name, /*runsWhenAsked*/ false) : nullptr;
  if (!migrator) QV_CHECK(m_pTable && m_pTable->isDeclared(name), "false");
  return static_cast<DocumentMigrator*>(migrator);
}

// Warns when the file says that a migrator has run, but an older program has added data for it since.
void DocumentMigrators::warnOfUnusedWork(Status& status) const {
  if (m_pTable && m_pTable->hasUnusedWork())
    status.addWarning(
        formatText(L"What an older version has added to %1% is converted only in part.", m_pDocument->displayName()));
}

void DocumentMigrators::forgetEntities(const Asset* asset) {
  if (m_pTable) m_pTable->forgetEntities([asset](const Entity* entity) { return entity->asset() == asset; });
}

bool DocumentMigrators::hasDueMigrator() const {
  return isPending() && m_stage != EStage::eFailed && m_pTable && m_pTable->hasDueMigrator();
}

bool DocumentMigrators::needsAllAssets() const {
  return hasDueMigrator() || (!m_executed.empty() && m_pDocument->isMigrated());
}

bool DocumentMigrators::isNeeded() const {
  return m_bRequired || m_stage == EStage::eRunningMigrators || hasDueMigrator();
}

// ---- The run ----

// The migration has to wait while an asset can't be initialized: because it isn't announced yet, or because somebody is
// loading it.
bool DocumentMigrators::canRunNow(bool force) const {
  const DocumentImpl* const document = m_pDocument->impl();
  if (m_stage != EStage::eWaiting || document->isClosing()) return false;
  if (!force && m_pDocument->nonOrvidaCADFile()) {
    const std::vector<Asset*>& visible = document->assets();
    QV_CHECK(visible.size() == 1);
    if (!visible.empty() && !visible.front()->fullyInitialized()) return false;
  }
  const std::vector<Asset*> assets = document->collectAllAssets();
  return std::all_of(assets.begin(), assets.end(),
                     [](const Asset* asset) { return asset->impl()->canInitializeNow(); });
}

namespace {
// When the number of a migrator is saved, all assets are treated as converted. But an asset with a missing add-in can't
// be saved, so it would never be converted. That is an error.
void checkAddIns(const Document* document, Status& status) {
  for (const Asset* const asset : document->impl()->collectAllAssets())
    if (asset->isAddInMissing())
      status.addError(formatText(L"%1% can't be converted: an add-in that its asset %2% needs is missing",
                                 document->displayName(), asset->name()));
}
}

void DocumentMigrators::runIfNeeded(Status& status, bool force) {
  if (!canRunNow(force)) return;
  m_stage = EStage::eLoadingAssets;
  const DocumentImpl::Busy busy(m_pDocument->impl());
  const AutoSaveDisabler noAutoSave(m_pDocument);
  const bool isNeeded = this->isNeeded();
  ScopedStatusMerger migrating(status);
  catchInto(migrating, L"Got an unknown exception when migrating data.", [&] {
    if (isNeeded) initializeAllAssets(migrating);
    if (!migrating.isError()) runReferencedDocuments(migrating);
  });
  if (!migrating.isError() && hasDueMigrator()) {
    migrating += m_failure;  // the migrators would find data that was only partly converted
    checkAddIns(m_pDocument, migrating);
  }

  // Then the data that assets have handed over to the migrators isn't converted.
  const bool isLost = migrating.isError() && hasDueMigrator();
  if (isNeeded && !migrating.isError() && !runMigrators(migrating)) return giveUp(migrating);
  if (isLost) return giveUp(migrating);
  m_stage = EStage::eNone;
  m_maxNumbers.raiseTo(m_pDocument->documentType()->maxMigratorNumbers());
  if (!isNeeded) return;
  dropAll();
  if (migrating.isError()) return;
  m_pDocument->impl()->endUpdateFromOlderVersion();
  DocumentEvent event(m_pDocument, Event::eAfter);
  DocumentEventSource::get()->fireDocumentMigratorCompleted(&event);
}

void DocumentMigrators::initializeAllAssets(Status& status) {
  std::vector<Asset*> assets = m_pDocument->impl()->collectAllAssets();
  QV_CHECK(AssetUtil::sortAssets(assets));
  std::reverse(assets.begin(), assets.end());  // each asset comes before those that reference it
  for (Asset* const asset : assets) {
    if (!AssetUtil::isValidAsset(asset, false)) continue;  // a receiver has closed the asset
    ScopedStatusMerger initializing(status);
    asset->impl()->fullyInitializeIfNeeded(initializing);
    // For the asset whose initialization has led here: the call above skips it.
    asset->impl()->migrators().runDelayed(initializing);
    if (!initializing.isError() || !asset->adapter() || !asset->adapter()->isRequiredForFileLoad()) continue;
    QV_ALERT(formatText(L"Failed to fully initialize asset: %1% Error : %2%", asset->name(), initializing.toString()));
    return;
  }
}

void DocumentMigrators::runReferencedDocuments(Status& status) const {
  std::vector<Document*> documents;
  for (const Asset* const asset : m_pDocument->impl()->collectAllAssets())
    for (const Asset* const target : asset->impl()->targets()) documents.push_back(target->document());
  runIfNeeded(documents, /*force*/ false, status);
}

void DocumentMigrators::runIfNeeded(const std::vector<Document*>& documents, bool force, Status& status) {
  for (const Document* const document : documents)  // a migrator may close the documents that follow
    if (DocumentMgr::get()->isValid(document, /*acceptOpening*/ false))
      document->impl()->migrators().runIfNeeded(status, force);
}

// Runs the migrators. Their numbers may be saved only together with their changes. Nobody knows which assets they have
// changed, so all assets are marked.
bool DocumentMigrators::runMigrators(Status& status) {
  if (!hasDueMigrator()) return true;
  m_stage = EStage::eRunningMigrators;
  const Unrecorded unrecorded(m_nUnrecorded);
  const DMDocumentTransactor::Migrating migrating(m_pDocument);
  m_pTable->run(m_pDocument, status);
  if (status.isError()) MigratorTable::raiseToExecuted(m_maxNumbers, {m_pTable.get()});
  m_executed = m_pTable->executedMigrators();
  m_pDocument->impl()->forEachAsset([](const Asset* asset) { asset->impl()->markChangedByMigration(); });
  m_pDocument->impl()->markMigrated();
  return !status.isError();
}

// The table is kept as long as some assets aren't loaded, since their entities may still ask for a migrator.
void DocumentMigrators::dropAll() {
  m_bRequired = false;
  const Unrecorded unrecorded(m_nUnrecorded);
  const std::vector<Asset*> assets = m_pDocument->impl()->collectAllAssets();
  if (std::all_of(assets.begin(), assets.end(), [](const Asset* asset) { return asset->segmentsLoaded(); }))
    m_pTable.reset();
  m_pDocument->impl()->forEachAsset([](const Asset* asset) { asset->impl()->migrators().drop(); });
}

void DocumentMigrators::giveUp(const Status& status) {
  m_stage = EStage::eFailed;
  fail(status);
  dropAll();
}

void DocumentMigrators::fail(const Status& status) {
  if (!m_failure.isError()) m_failure = status;
}

// ---- Before a save ----

// True while the migration hasn't finished. The members of loaded entities are in the current form. But the data that
// migrators still have to convert is in helpers, which no save writes.
bool DocumentMigrators::isUnfinished() const {
  const bool awaitsDocument = hasDueMigrator() || m_stage == EStage::eRunningMigrators;
  const std::vector<Asset*> assets = m_pDocument->impl()->collectAllAssets();
  return std::any_of(assets.begin(), assets.end(), [&](const Asset* asset) {
    return asset->impl()->migrators().isLoadingOrMigrating() ||
           asset->impl()->migrators().hasDueMigrator(/*delayed*/ true) ||
           (awaitsDocument && asset->isOnDisk() && asset->segmentsLoaded());
  });
}

void DocumentMigrators::finish(Status& status) {
  if (!isUnfinished()) return;
  ScopedStatusMerger finishing(status);
  AssetDataLoader(m_pDocument).finishLoad(finishing);
  runIfNeeded(finishing, /*force*/ true);
  if (!finishing.isError() && isUnfinished())
    finishing.addError(formatText(L"%1% can't be saved while it is being migrated.", m_pDocument->displayName()));
}

// Writing to another place is allowed, so that the user can rescue his work.
void DocumentMigrators::checkWriteAfterFailure(const std::wstring& path, Status& status) const {
  if (!m_failure.isError()) return;
  const std::wstring name = m_pDocument->displayName();
  boost::system::error_code error;
  if (!boost::filesystem::equivalent(path, m_pathBefore, error))
    return status.addWarning(
        formatText(L"%1% is only partly converted, because its migration failed. %2%", name, m_failure.toString()));
  status.addError(formatText(L"%1% can't be saved over its file, because its migration failed.", name));
  status += m_failure;
}
}
