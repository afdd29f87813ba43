// The steps in which a single document is saved: pre-save, write, and then post-save. If the save of another document
// fails, cancelSave() replaces post-save.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetAdapter.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Asset/Impl/ClosedAssets.h"
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/Blob/BlobPartFolder.h"
#include "DataModel/Blob/Impl/BlobLists.h"
#include "DataModel/Blob/Impl/ExternalFiles.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/DocumentMigrators.h"
#include "DataModel/Document/Impl/Package/DocumentStreamer.h"
#include "DataModel/Document/Impl/Writing/DocumentSaveContext.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Utility/ArchiveFolder.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/SoftwareVersion.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Events/Delivery.h"
#include "Platform/Objects/Operations.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <ranges>
#include <set>

namespace Qv {
namespace {
constexpr const wchar_t* unknownException = L"Got an unknown exception when saving document.";

// Whether the document has links to versions of cloud designs that the next open has to find.
bool opensCloudDesigns(const LinkMgr& manager) {
  const LinkMgr::Links links = manager.allLinkInfos();
  return std::ranges::any_of(std::views::values(links), [](const std::shared_ptr<LinkInfo>& link) {
    return link->linkType() >= LinkMgmtType::ELinkType::eAssociative && !link->versionUrn().empty() &&
           link->pathType() == LinkMgmtType::EPathType::eCloudFileItem;
  });
}

std::vector<ExternalRecord> externalRecordsOf(const std::set<Asset*>& assets, const std::wstring& base) {
  std::vector<ExternalRecord> records;
  for (const Asset* const asset : assets)
    for (IBlobFolder* const folder : asset->impl()->ownBlobLists().folders())
      if (const BlobPartFolder* const parts = BlobPartFolder::from(folder)) parts->addExternalRecords(base, records);
  return records;
}
}

const std::string& DocumentImpl::docSaveCancelKey() {
  static const std::string key = "DocSaveCancel";
  return key;
}

void DocumentImpl::noteOverwrittenFile() const {
  const bool isOverwritten = m_pZipPackage && (m_pZipPackage->isOverwritten() || m_pZipPackage->fileChangedByOthers());
  for (Asset* const asset : collectAllAssets()) asset->impl()->noteOverwrittenFile(isOverwritten);
}

// ---- Pre-save ----

void DocumentImpl::preSave(Status& status, DocumentSaveContext* context, const std::shared_ptr<NWReqInfo>& reqInfo) {
  QV_CHECK(OS::platformIsUIThread());
  const bool isSaveAs = !m_previousSavePath.empty() && m_previousSavePath != m_path;
  if (m_bCloud) DocumentMetaDataMgr::get()->removeCustomProperties(m_path);
  const bool isSaveAsSample = isSaveAs && DocumentMetaDataMgr::get()->isReadOnly(m_previousSavePath);
  DocumentEvent event(m_pDocument, isSaveAs, isSaveAsSample, Event::eBefore, reqInfo);
  DocumentEventSource::get()->fireDocumentPreSave(&event);
  if (event.cancelSave(status)) return;
  if (const std::wstring refusal = context->refusal(); !refusal.empty()) return status.addError(refusal);
  context->startSaving();
  if (!prepareParentFolder(status)) return;
  context->preSave(status);
  const auto version = SoftwareVersion::versionInfo(SoftwareVersion::currentSoftwareVersion());
  if (QV_CHECK(version.versionNumber() != 0)) m_nLastSavedSoftwareVersion = version.versionNumber();
  if (!m_backupVersion.is_nil()) m_previouslySavedVersions.push_back(std::exchange(m_backupVersion, {}));
  // Each saved state must have a version of its own. The document may still have the old version, after an undo or
  // redo, or when it was marked as changed without a new version.
  if (m_pDocument->isDescendedFrom(m_currentVersion)) m_currentVersion = UuidGenerator::generateRandomUuid();
  m_previouslySavedVersions.push_back(m_currentVersion);
  if (m_pZipPackage) m_pZipPackage->setFilePath(m_absolutePath);
  prepareAssetFolders();
}

// If a symbolic link in the path has changed, the path now leads to another file. Then relative links are adapted to
// the new place.
void DocumentImpl::followPath() {
  DocumentMgrImpl* const mgr = DocumentMgr::get()->impl();
  const std::wstring before = mgr->pathsOf(m_pDocument).file;
  mgr->remap(m_absolutePath, m_absolutePath);
  if (m_pLinkMgr && mgr->pathsOf(m_pDocument).file != before) linkMgr()->impl()->rebase();
}

bool DocumentImpl::prepareParentFolder(Status& status) const {
  namespace bfs = boost::filesystem;
  QV_CHECK(!m_path.empty());
  const bfs::path folder = bfs::path(m_absolutePath).parent_path();
  boost::system::error_code error;
  if (folder.empty() || bfs::is_directory(folder, error)) return true;
  bfs::create_directories(folder, error);
  if (bfs::is_directory(folder, error)) return true;
  status.addError(formatText(StringTable::getLocalizedString("QvDataModel", "docPreSaveCancelled",
                                                             "Document pre-save for %1% was canceled because parent "
                                                             "folder %2% didn't exist and couldn't be created"),
                             displayName(), folder.wstring()),
                  docSaveCancelKey());
  return false;
}

// Renames the folders of the assets if another asset is the active one now. Assets that will be written get a new
// preview.
void DocumentImpl::prepareAssetFolders() {
  for (Asset* const asset : collectAllAssets()) {
    if (asset->isAddInMissing()) continue;
    const ZipFolder* const folder = assetZipFolder(asset->impl()->folderName(), /*create*/ true);
    if (!asset->adapter() || !asset->fullyInitialized()) continue;
    if (asset->isDirty(/*askAdapter*/ true) || asset->isSmudge() || asset->impl()->isMigrated() || !folder ||
        folder->parts() == 0)
      asset->adapter()->savePreview();
  }
}

// ---- Write ----

void DocumentImpl::save(Status& status, DocumentSaveContext* context) {
  const OperationContextSetter operation(
      OperationContext::eDocumentSaving,
      StringTable::getLocalizedString("QvDataModel", "lclzDocumentSaving", "Document is saving..."), m_pDocument,
      StringTable::getLocalizedString("QvDataModel", "lclzDocumentSaved", "Document finished saving..."));
  try {
    context->beforeWrite();
    const std::wstring base = ExternalRecord::baseOf(m_pDocument);
    bool hasFiles = true;
    m_bKeepsForm = !m_bOnDisk && !canChangeForm();
    DocumentStreamerFactory::get().streamer(m_pDocument)->save(status, [&] {
      // After a failed saveAs(), a document may have got its old path back. But meanwhile it has made new copies of its
      // external files. So the file at the path is treated like the file of another document.
      const bool isOwnFile = !m_bPathNew && m_pZipPackage->readsFileAt(m_absolutePath);
      if (!isOwnFile) hasFiles = m_pExternalFiles->releaseAllOf(base);
      m_pExternalFiles->setAside(externalRecordsOf(m_detachedAssets, base), base);
      if (m_bPathNew) AutoSaveController::get()->documentGetsNewFile(m_pDocument);
      context->beforeReplace(isOwnFile);
    });
    if (!status.isError()) {
      context->fileReplaced();
      for (Asset* const asset : m_detachedAssets) asset->impl()->leaveReplacedFile();
      if (hasFiles) m_pExternalFiles->commit(base, *m_pZipPackage);
    }
  } catch (const std::exception& e) {
    status.add(StatusCode::makeError(e));
  } catch (...) {
    Utility::trackErrorCodes(L"DocumentSave", L"ErrorCode", L"", ErrorCodeDefMgr::UNKNOWN_EXCEPTION_FOR_FILE_SAVE);
    status.addError(unknownException);
  }
  if (status.isError()) {
    context->setSaveState(DocumentSaveContext::eSaveFailed);
    AppLogMgr::appLogEx(AppLogMgr::eFailure, L"Document save failed: " + status.toString(), "Qv::DocumentImpl::save");
  } else {
    markSaved();
  }
}

// Whether the package can change from XML to binary form, or back. It can't when it contains data that can't be written
// again, such as a closed asset, or data that would need a migration first.
bool DocumentImpl::canChangeForm() const {
  const ZipFolder* const root = m_pZipPackage->getRoot();
  if (!DocumentStreamer::hasManifest(root, /*binary*/ true) && !DocumentStreamer::hasManifest(root, /*binary*/ false))
    return true;
  std::vector<Asset*> assets = collectAllAssets();
  // An undo may bring these assets back.
  assets.insert(assets.end(), m_detachedAssets.begin(), m_detachedAssets.end());
  return m_pClosedAssets->all().empty() && !m_pMigrators->isNeeded() && !m_pMigrators->failure().isError() &&
         std::none_of(assets.begin(), assets.end(), [](const Asset* asset) {
           return asset->isAddInMissing() || asset->impl()->isMigrating() || asset->impl()->lacksSegments();
         });
}

// Writing an asset clears its marks. If an asset is marked now, it was changed after that or could not be written. Then
// the document still counts as changed.
void DocumentImpl::markSaved() {
  DocumentMgr::get()->impl()->fixDocumentByPath(m_pDocument, m_absolutePath);
  const std::vector<Asset*> assets = collectAllAssets();
  const auto isUnsaved = [](Asset* asset) {
    return asset->isAddInMissing() ? asset->impl()->hasUnwritableChanges() : asset->changeType() != EChangeType::eClean;
  };
  if (std::none_of(assets.begin(), assets.end(), isUnsaved))
    clearChange(/*newVersion*/ false);
  else
    renewChangeStamp();  // an undo must know that the other assets have been saved
  m_bOnDisk = true;
  m_bPathNew = false;
  m_nPersistedVersion = Document::latestPersistedVersion();
  for (Asset* const asset : assets)
    if (asset->impl()->isMigrated()) asset->impl()->clearMigrated();
  m_bMigrated = false;
}

bool DocumentImpl::notifyOfLinksToSave(Status& status) const {
  DocumentEvent event(m_pDocument, Event::eBefore);
  event.immediateFiringOnNonUIThread(true);
  DocumentEventSource::get()->fireDocumentLinksPresaved(&event);
  Status answer;
  if (!event.cancelSave(answer)) return true;
  status += answer;
  return false;
}

bool DocumentImpl::saveLinks(IBinaryWriteStream* stream, unsigned version, Status& status) {
  if (!notifyOfLinksToSave(status)) return false;
  const bool hasLinks = linkMgr() && linkMgr()->hasLinks();
  stream->write(hasLinks);
  if (hasLinks) linkMgr()->impl()->save(stream, version);
  return true;
}

bool DocumentImpl::saveLinks(const XMLNode& links, Status& status) {
  if (!notifyOfLinksToSave(status)) return false;
  if (!m_pLinkMgr) return true;
  linkMgr()->impl()->save(links);
  if (opensCloudDesigns(*m_pLinkMgr))
    status.addWarning(formatText(
        L"%1% references cloud designs, whose versions an XML file doesn't name. They may not be found when it opens.",
        displayName()));
  return true;
}

Asset* DocumentImpl::toBeSavedActiveAsset() const {
  Asset* asset = m_pActiveAsset;
  while (asset && !asset->isVisible()) asset = asset->parentAsset();
  if (m_pActiveAsset) QV_CHECK(asset, "pAsset");
  return asset;
}

// ---- Post-save ----

void DocumentImpl::postSave(Status& status, DocumentSaveContext* context, const std::shared_ptr<NWReqInfo>& reqInfo,
                            bool inBackground) {
  context->postSave(status);
  // This must come before the calls below, in which the application may register further files for deletion. These must
  // be deleted later, since the saved file still uses them.
  if (context->isSaveAs())
    DocumentStreamer::clearPendingFileDeletions(m_pDocument);
  else
    DocumentStreamer::deletePendingFiles(m_pDocument);
  for (Asset* const asset : collectAllAssets())
    if (asset->adapter()) catchInto(status, unknownException, [&] { asset->adapter()->postAssetSave(); });
  if (m_eChangeType == EChangeType::eClean)
    clearNeedsAutoSave();
  else
    markNeedsAutoSave();
  AutoSaveController::get()->documentHasBeenSaved(m_pDocument);
  m_bDocumentSaving = false;  // a receiver of the event may save the document again
  updateReadOnlyFlag();
  DocumentEvent event(m_pDocument, Event::eAfter, reqInfo);
  event.setSaveWithReference(context->saveWithReference());
  const bool wasRecovered = m_bRecovered.exchange(false);
  catchInto(status, unknownException, [&] {
    DocumentEventSource* const source = DocumentEventSource::get();
    if (inBackground)
      source->fireDocumentSavedInBackground(&event);
    else
      source->fireDocumentSaved(&event);
    if (wasRecovered) source->fireDocumentRenamed(&event);
  });
  m_previousSavePath = m_path;
  leaveArchive();
  ArchiveFolder::keepReferencedBy(collectAllAssets());
}

// Copies the preview of the active asset into the same asset of another file, which contains a version of this
// document.
bool Document::saveThumbnailToAutoVersionFile(const std::wstring& path) {
  QV_CHECK(boost::filesystem::exists(path), "bfs::exists(path)");
  Asset* const asset = activeAsset();
  if (!asset || !asset->adapter()) return false;
  // The open document would take the changed file for the work of another program.
  if (DocumentMgr::get()->document(path)) return false;
  asset->adapter()->savePreview();
  ZipFolder* const own = asset->impl()->assetFolder(/*create*/ true);
  Status status;
  const std::unique_ptr<ZipPackage> package = ZipPackage::open(path, status);
  if (!own || !package) return false;
  const std::wstring ending = foldedCase(Asset::activeSuffix() + Asset::folderExtension());
  for (unsigned i = 0; i < package->getRoot()->folders(); ++i) {
    ZipFolder* const folder = package->getRoot()->folder(i);
    if (!foldedCase(folder->getName()).ends_with(ending)) continue;
    const bool bOk = own->createFolder(L"Previews")->copyTo(folder);
    QV_CHECK(bOk);
    return package->save(status);
  }
  return false;
}

// ---- Cancel ----

void DocumentImpl::cancelSave(Status& contextStatus, const Status& saveStatus, DocumentSaveContext* context) {
  context->cancelSave(contextStatus);
  m_bDocumentSaving = false;
  const Irrevocable irrevocable;
  DocumentEvent event(m_pDocument, Event::eAfter);
  event.addStatus(saveStatus);
  DocumentEventSource::get()->fireDocumentSaveCanceled(&event);
}

void DocumentImpl::notifySaveFailed(const Status& status) {
  const Irrevocable irrevocable;
  DocumentEvent event(m_pDocument, Event::eAfter);
  event.addStatus(status);
  DocumentEventSource::get()->fireDocumentSaveFailed(&event);
}
}
