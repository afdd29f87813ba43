// Opens a document by reading the manifests of its package. The assets stay half open, without their entities, until
// they are used.
#include "DataModel/Asset/Asset.h"
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/AutoSaveDisabler.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/Blob/Impl/ExternalFiles.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/DocumentMigrators.h"
#include "DataModel/Document/Impl/DocumentNest.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Document/Impl/Package/DocumentStreamer.h"
#include "DataModel/Document/Impl/Package/PackageCreators.h"
#include "DataModel/Document/Impl/Writing/CopiedDocumentLinks.h"
#include "DataModel/Document/TopLevelDocumentBeingOpened.h"
#include "DataModel/Document/TopLevelDocumentBeingReplaced.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/MultiThread/AssetDataLoader.h"
#include "DataModel/MultiThread/BlobFolderAndPartLoader.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Time.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Commands/UnitTest.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Objects/Operations.h"
#include "Platform/Streams/Files.h"

#include <algorithm>

namespace Qv {
namespace {
using Codes = ErrorCodeDefMgr;
constexpr const char* scope = "Qv::DocumentImpl::makeByOpen";

struct Failure {
  const char* key;
  const char* text;
  const char* errorCode;
  const char* analyticsCode;  // may be null
};
constexpr Failure noPackage{"pathNotValidZip", "The path %1% is not a valid zip package.",
                            Codes::DATA_MODEL_CORRUPTED_FILE, Codes::DATA_MODEL_INVALID_FILE_FORMAT};
constexpr Failure locked{
    "initializingFailed",
    "%1% could not be opened. It may be in-use by another program. Check the file usage or try again later.",
    Codes::DATA_MODEL_OPEN_FILE_LOCKED, Codes::DATA_MODEL_OPEN_FILE_LOCKED};
constexpr Failure empty{"MissingDataInFile", "File %1% could not be opened because it has missing data.",
                        Codes::DATA_MODEL_CORRUPTED_FILE, Codes::DATA_MODEL_BAD_FILE};
constexpr Failure notLoaded{"LoadFailed", "The file %1% could not be loaded.", Codes::DATA_MODEL_CORRUPTED_FILE,
                            nullptr};
constexpr Failure blobsNotLoaded{"BlobLoadFailed", "The blob data in file %1% could not be loaded.",
                                 Codes::DATA_MODEL_CORRUPTED_FILE, Codes::ERROR_LOADING_BLOBFOLDER_AND_PARTS};

std::wstring textOf(const Failure& failure, const std::wstring& name) {
  return formatText(StringTable::getLocalizedString("QvDataModel", std::string(failure.key), std::string(failure.text)),
                    name);
}

void report(const Failure& failure, const std::wstring& name, Status& status, const Status& cause = {}) {
  const std::wstring text = textOf(failure, name);
  StatusCode error = StatusCode::makeError(text);
  for (const StatusCode& code : cause.topLevelStatusCodes()) error.add(code);
  status.add(error);
  Codes::get()->setErrorCode(failure.errorCode);
  if (failure.analyticsCode) Utility::trackErrorCodes(L"DocumentOpen", L"ErrorCode", L"", failure.analyticsCode);
  AppLogMgr::appLogEx(AppLogMgr::eFailure, text, scope);
  QV_CHECK(false);
}

// Adds the exception that is being handled to the status.
void reportException(Status& status) {
  try {
    throw;
  } catch (const Exception& e) {
    QV_CHECK(Test::TestMgr::get()->testing(), "Qv::Test::TestMgr::testing()");
    status.add(StatusCode::makeError(e));
    std::string version;
    if (Codes::get()->errorCode().empty())
      Codes::get()->setErrorCode(Utility::isDocumentCompatibilityError(status, version)
                                     ? Codes::DATA_MODEL_UNSUPPORTED_NEW_SCHEMA
                                     : Codes::DATA_MODEL_CORRUPTED_FILE);
  } catch (const std::exception& e) {
    QV_CHECK(false);
    status.add(StatusCode::makeError(e));
    Codes::get()->setErrorCode(Codes::DATA_MODEL_CORRUPTED_FILE);
  } catch (...) {
    QV_CHECK(false);
    status.addError(L"Got an unknown exception when loading document.");
    Codes::get()->setErrorCode(Codes::DATA_MODEL_CORRUPTED_FILE);
    Utility::trackErrorCodes(L"DocumentOpen", L"ErrorCode", L"", Codes::UNKNOWN_EXCEPTION_FOR_FILE_OPEN);
  }
}

void fireOpenFailed(const std::wstring& parentFolderUrn, const std::wstring& lineage, const std::wstring& url,
                    bool recovery, const Status& status, const std::wstring& timeStamp) {
  DocumentOpenFailedEvent event(ToHString(parentFolderUrn), ToHString(lineage), ToHString(url), recovery, status,
                                timeStamp);
  DocumentEventSource::get()->fireDocumentOpenFailed(&event);
}

bool isRecoveryCopy(const std::wstring& path) {
  return AutoSaveOptionsGroup::get()->isInCrashRecoveryLocation(absolutePathOf(path));
}
}

std::wstring DocumentImpl::timeStamp(const std::shared_ptr<DocumentNode>& node) {
  return node && !node->isTip() ? ToIString(node->resolutionTime()) : std::wstring();
}

Document* DocumentImpl::makeByOpen(const FileRequest& file, Status& status) {
  DocumentNest nest(MultiThreadOptionGroup::multiThreadLoad());
  const DocumentNest::File& root = nest.addRoot(file);
  nest.open();
  status += root.status;
  if (root.document && root.document->impl()->m_flags.openedAsCopy && !root.document->openedForReference())
    catchAndAlert([&] { fixAuxLinksForCloudCopy(root.document); });
  return root.document;
}

Document* DocumentImpl::readFile(const FileRequest& file, const std::wstring& realPath, Status& status) {
  const auto& [path, originalPath, node, noUI, noGraphics] = file;
  Status opening;  // the caller gets these messages only if the open fails
  // An error here isn't reported yet. The following steps find the same error, except when the file isn't a package at
  // all.
  Status failure;
  const std::wstring absolutePath = absolutePathOf(path);
  std::unique_ptr<ZipPackage> package = ZipPackage::open(absolutePath, failure);
  if (Status reason; !package && !ZipPackage::IsZipPackage(path, &reason)) {
    // The user knows only the original, not the copy.
    const bool isTrueCopy = originalPath != path && haveSameBytes(path, originalPath);
    report(noPackage, isTrueCopy ? originalPath : path, opening, reason);
    AppLogMgr::appLogEx(AppLogMgr::eFailure, reason.toString(), scope);
    const DocumentMetaDataMgr* const metaData = DocumentMetaDataMgr::get();
    fireOpenFailed(metaData->parentFolderUrn(path), metaData->lineageUri(path), metaData->versionUri(path),
                   isRecoveryCopy(path), opening, timeStamp(node));
    status += opening;
    return nullptr;
  }
  Document* const document = new Document(nullptr, path);
  DocumentImpl* const impl = document->impl();
  const TopLevelDocumentBeingOpened topLevel(document);
  const ContextRGNodeForDocumentOpen contextNode(node);
  DocumentMgr::get()->impl()->addOpeningDocument(document, {absolutePath, realPath});
  impl->m_pZipPackage = std::move(package);
  impl->m_flags.noUI = noUI;
  impl->m_flags.noGraphics = noGraphics;
  if (node) impl->takeOver(*node);
  try {
    impl->startOpening(originalPath, timeStamp(node));
    impl->readPackage(opening);
    if (!opening.isError()) impl->noteOrigin();
    if (!opening.isError()) impl->m_pMigrators->create();  // receivers of events may load entities before postOpen()
  } catch (...) {
    reportException(opening);
    // The user may have opened another file that references this file.
    opening.addError(textOf(notLoaded, originalPath));
  }
  if (opening.isError()) {
    impl->openFailed(opening, timeStamp(node));
    status += opening;
    return nullptr;
  }
  if (opening.isWarning()) AppLogMgr::appLogEx(AppLogMgr::eWarning, opening.toString(), scope);
  return document;
}

void DocumentImpl::finishOpening() {
  QV_CHECK(!isDirty(/*askAdapters*/ false), "!pDocument->isDirty()");
  m_bOnDisk = true;
  m_bDocumentOpening = false;
  endOperation(/*failed*/ false);
}

void DocumentImpl::failOpening(Status& status, const std::wstring& timeStamp) {
  const std::string cause = Codes::get()->errorCode();
  report(notLoaded, Strings::sanitizeName(displayName()), status);
  if (!cause.empty()) Codes::get()->setErrorCode(cause);
  openFailed(status, timeStamp);
}

void DocumentImpl::discardOpening() {
  const Irrevocable irrevocable;
  endOperation(/*failed*/ true);
  startClosingOperation();
  fireClosed();
  dropUnregistered();
}

void DocumentImpl::takeOver(const DocumentNode& node) {
  if (!QV_CHECK(Utility::openWithRGEnabled())) return;
  set(&Guarded::composition, node.composition());
  set(&Guarded::resolutionTime, node.resolutionTime());
  set(&Guarded::gated, node.isSelfGated());
}

void DocumentImpl::startOpening(const std::wstring& originalPath, const std::wstring& timeStamp) {
  m_bDocumentOpening = true;
  m_operation.emplace(OperationContext::eDocumentOpening,
                      StringTable::getLocalizedString("QvDataModel", "lclzDocumentOpening", "Document is opening..."),
                      m_pDocument,
                      StringTable::getLocalizedString("QvDataModel", "lclzDocumentOpened", "Document has opened..."));
  if (m_path != originalPath) return this->originalPath(originalPath);
  DocumentEvent event(m_pDocument, m_path, Event::eBefore);
  event.timeStamp(timeStamp);
  DocumentEventSource::get()->fireTopLevelDocumentOpening(&event);
}

void DocumentImpl::readPackage(Status& status) {
  const std::wstring name = Strings::sanitizeName(displayName());
  // Reads the package again if the file has changed meanwhile. A receiver of the event may have replaced it. Or another
  // process has done so, before the external files were held.
  do {
    if (!m_pZipPackage || !m_pZipPackage->readsFileAt(m_absolutePath)) {
      m_pZipPackage = OpenPackageCreator().create(m_pDocument, status);
      DocumentMgr::get()->impl()->addOpeningDocument(m_pDocument,
                                                     {m_absolutePath, DocumentMgrImpl::fileKey(m_absolutePath)});
    }
    if (!m_pZipPackage) return report(locked, name, status);
  } while (m_pExternalFiles->holdFilesOf(m_pDocument, *m_pZipPackage) && !m_pZipPackage->readsFileAt(m_absolutePath));
  if (m_pZipPackage->getOnDiskFileCount() == 0) return report(empty, name, status);
  DocumentStreamerFactory::get().streamer(m_pDocument)->load(status);
  if (status.isError()) return report(notLoaded, name, status);
  Status loadingBlobs;  // the loader overwrites the status that it is given, so it gets its own one
  m_pDocument->loadAllBlobFoldersAndParts(loadingBlobs);
  status += loadingBlobs;
  if (status.isError()) return report(blobsNotLoaded, name, status);
  if (!DocumentMgr::get()->impl()->consumeDocumentTag(m_pDocument, lineageUrl())) return;
  m_flags.openedAsCopy = true;
  const std::wstring lineage = lineageUrl();
  if (lineage.empty())
    m_pIdentifierOfCopy =
        DocumentMgr::get()->impl()->identifierOfCopy(LinkUtility::realPath(LinkUtility::originalPathOf(m_pDocument)));
  identifier(lineage.empty() ? *m_pIdentifierOfCopy : UuidGenerator::generateSeededUuid(lineage),
             /*updateRegistry*/ false);
}

void DocumentImpl::noteOrigin() {
  m_bRecovered = isRecoveryCopy(m_absolutePath);
  // The file of a copy doesn't list its own version, since no save has written it.
  if (!m_bRecovered && m_previouslySavedVersions.empty()) m_previouslySavedVersions.push_back(m_currentVersion);
  if (!m_bRecovered) return;
  m_backupVersion = m_currentVersion;
  const std::wstring lineage = AutoSaveController::get()->getLineageIdFromAutoSavedFile(m_absolutePath);
  if (!lineage.empty()) lineageId(lineage);
}

// Deletes the document.
void DocumentImpl::openFailed(const Status& status, const std::wstring& timeStamp) {
  const Irrevocable irrevocable;
  endOperation(/*failed*/ true);
  AppLogMgr::appLogEx(AppLogMgr::eFailure, status.toString(), scope);
  startClosingOperation();
  fireClosed();
  fireOpenFailed(parentFolderUrn(), lineageId(), url(), isRecoveryCopy(m_absolutePath), status, timeStamp);
  dropUnregistered();
}

void DocumentImpl::dropUnregistered() {
  DocumentMgrImpl* const mgr = DocumentMgr::get()->impl();
  mgr->removeOpeningDocument(m_pDocument);
  mgr->removeDocumentTag(m_pDocument);
  m_bDocumentOpening = false;
  finalClose();
}

// If the new top-level document replaces another document, links to the old document are changed to the new one. This
// isn't done for the links of references. Their targets are assets of the old document, which the references keep open.
void DocumentImpl::followReplacement() {
  const Document* const replaced = TopLevelDocumentBeingReplaced::topLevelDocumentBeingReplaced();
  if (!replaced || !linkMgr()) return;
  const std::set<Document*> opened = TopLevelDocumentBeingOpened::topLevelDocuments();
  QV_CHECK(opened.size() == 1, "topLevelDocsBeingOpened.size() == 1");
  if (opened.empty() || *opened.begin() == m_pDocument) return;
  const LinkMgrImpl* const links = linkMgr()->impl();
  for (const std::shared_ptr<LinkInfo>& link : {links->linkInfo(replaced), links->transientLinkInfo(replaced)})
    if (link && !links->hasReferenceWith(link->name()) && !LinkUtility::isIndirectLink(link))
      link->pointAt(*opened.begin());
}

void DocumentImpl::postOpen(bool isRoot) {
  const Busy busy(this);
  {
    // The document is open now, so the caller must get it, even if the application throws.
    const Irrevocable irrevocable;
    forEachAsset([](Asset* asset) { asset->notifyOfHalfOpen(); });
    DocumentEvent event(m_pDocument, Event::eAfter);
    if (m_pDocumentType) DocumentEventSource::get()->fireDocumentHalfOpened(&event);
  }
  if (std::any_of(m_assets.begin(), m_assets.end(), [](const Asset* asset) { return asset->fullyInitialized(); })) {
    // A receiver has used an asset before the others existed. So the migrators run now. If they fail, the next save
    // reports that.
    Status status;
    m_pMigrators->runIfNeeded(status, /*force*/ true);
  }
  const Irrevocable irrevocable;
  if (isRoot) catchAndAlert([this] { updateContextsBelow(); });
  if (isRoot) catchAndAlert([this] { DocumentMgrImpl::rescueWorkOfContexts(m_pDocument); });
  followReplacement();
  if (GeneralOptionGroup::isOpenAsDirty() && !m_assets.empty()) m_assets.front()->markDirty(/*newRevision*/ true);
}

// Loads all entities of the documents. Even when everything is loaded already, this briefly changes what their
// histories record.
void DocumentImpl::loadAllPersistedSegments(const std::vector<Document*>& all, Status& status) {
  std::list<Writing> busy;  // while these objects live, no other thread can take one of the documents
  std::list<AutoSaveDisabler> noAutoSave;
  std::vector<Document*> documents;
  ScopedStatusMerger loading(status);
  for (Document* const document : all) {
    busy.emplace_back(document->impl());
    if (const std::wstring refusal = Occupation::refusal(Occupation::eFill, document); !refusal.empty()) {
      loading.addError(refusal);
      continue;
    }
    documents.push_back(document);
    noAutoSave.emplace_back(document);
  }
  AssetDataLoader loader(documents);
  loader.load(loading);
  loader.finishLoad(loading);
  if (!loading.isError()) DocumentMigrators::runIfNeeded(documents, /*force*/ true, loading);
}

void Document::loadAllPersistedSegments(Status& status) { DocumentImpl::loadAllPersistedSegments({this}, status); }

void Document::loadAllPersistedSegments(const std::vector<Document*>& documents, Status& status) {
  DocumentImpl::loadAllPersistedSegments(documents, status);
}

void Document::loadAllBlobFoldersAndParts(Status& status) {
  static const UniqueString* const timer = UniqueString::find("DocumentImpl::loadAllBlobFoldersAndParts", true);
  const Clock clock(timer);
  BlobFolderAndPartLoader(this).load(status);
}
}
