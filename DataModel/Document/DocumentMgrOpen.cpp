// Opens documents. If a document is open already, the functions return it.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/DelayDocumentClosing.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/Package/DocumentManifest.h"
#include "DataModel/Document/Impl/Package/ManifestLoaders.h"
#include "DataModel/Document/TopLevelDocumentBeingOpened.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/RelationshipGraph/RelationshipGraphUtility.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/NetworkDrive.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Time.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Events/Tasks.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace {
Document* topLevelDocumentOf(const std::shared_ptr<DocumentNode>& node) {
  for (Document* const document : DocumentMgr::get()->document(node))
    if (!document->openedForReference()) return document;
  return nullptr;
}

// Finds the copy of the file that has to be opened for a reference. False when no copy can be made. Then `source` is
// the file itself, which may be missing.
bool findSourceForReference(const std::wstring& path, const std::shared_ptr<DocumentNode>& node, std::wstring& source) {
  source = LinkUtility::absolutePath(path);
  if (!node || node->filePath().empty())
    return LinkUtility::redirectFileForReference(path, source, LinkUtility::contextFolderNameDefault);
  source = RelationshipGraphUtility::redirectForReference(node);
  if (!source.empty()) return true;
  source = node->filePath();
  return false;
}

// Adds warnings about assets whose add-in is missing, since no save will write changes in them.
void tellOfMissingAddIns(const Document* document, Status& status) {
  for (const Asset* const asset : document->impl()->collectAllAssets())
    if (asset->isAddInMissing())
      status.addWarning(
          formatText(L"An add-in that asset %1% needs is missing. No save will change the asset.", asset->name()));
}
}

std::vector<Document*> DocumentMgr::document(const std::shared_ptr<DocumentNode>& node) const {
  if (!node) return {};
  const std::wstring id = ToIString(node->uniqueId());
  std::vector<Document*> documents;
  if (LinkUtility::isLineageURI(node->uniqueId()) || isValidUUID(id))
    documentsByLineage(id, &documents, /*includeOpening*/ false, /*skipOpenedForReference*/ false);
  else
    documents = documentsByUrl(id, /*includeOpening*/ false, /*skipOpenedForReference*/ false);
  const bool followDerived = !documents.empty() && RelationshipGraphUtility::hasDeriveDocumentNode(node);
  std::erase_if(documents, [&](Document* candidate) {
    const auto graph = RelationshipGraphUtility::createRG(candidate, followDerived);
    return !graph || !graph->getRootNode()->isSame(node, /*deep*/ true);
  });
  return documents;
}

Document* DocumentMgr::open(const std::wstring& path, Status& status, std::shared_ptr<RelationshipGraph> graph) {
  return open(path, /*noUI*/ false, /*noGraphics*/ false, status, std::move(graph));
}

Document* DocumentMgr::open(const std::wstring& path, bool noUI, bool noGraphics, Status& status,
                            std::shared_ptr<RelationshipGraph> graph) {
  static const UniqueString* const timer = UniqueString::find("DocumentMgr::open", true);
  const Clock clock(timer);
  const GeneralTaskDisabler noTasks;
  ErrorCodeDefMgr::get()->clearErrorCode();
  const std::shared_ptr<DocumentNode> node = graph ? graph->getRootNode() : nullptr;
  const std::wstring nodePath = node ? node->filePath() : std::wstring();
  bool alreadyOpen = false;
  const std::wstring& file = nodePath.empty() ? path : nodePath;
  Document* const document = m_pImpl->open({file, file, node, noUI, noGraphics}, status, alreadyOpen);
  if (document && !alreadyOpen) {
    tellOfMissingAddIns(document, status);
    const TopLevelDocumentBeingOpened topLevel(document);
    document->impl()->postOpen();
  }
  return document;
}

Document* DocumentMgr::openForReference(const std::wstring& path, Status& status, std::shared_ptr<DocumentNode> node) {
  return openForReference(path, /*noUI*/ false, /*noGraphics*/ false, status, std::move(node));
}

Document* DocumentMgr::openForReference(const std::wstring& path, bool noUI, bool noGraphics, Status& status,
                                        std::shared_ptr<DocumentNode> node) {
  static const UniqueString* const timer = UniqueString::find("DocumentMgr::openForReference", true);
  const Clock clock(timer);
  const GeneralTaskDisabler noTasks;
  const std::wstring original = LinkUtility::originalFilePath(LinkUtility::absolutePath(path));
  std::wstring source;
  bool canReference = false;
  if (!catchInto(status, L"Got an unknown exception when loading document.",
                 [&] { canReference = findSourceForReference(path, node, source); }))
    return nullptr;
  if (!canReference && LinkUtility::fileExists(source)) {  // if the file is missing, the open reports that
    status.addError(formatText(L"No copy of %1% can be made for the reference.", original));
    return nullptr;
  }
  bool alreadyOpen = false;
  Document* const document = m_pImpl->openForReference(
      {LinkUtility::absolutePath(source), original, node, noUI, noGraphics}, status, alreadyOpen);
  if (document && alreadyOpen) {
    document->impl()->use().cancelClose();
    const Irrevocable irrevocable;
    catchAndAlert([&] { document->impl()->updateContextsBelow(); });
    DocumentEvent event(document, Event::eAfter);
    DocumentEventSource::get()->fireDocumentSharedForRead(&event);
  } else if (document) {
    document->impl()->postOpen();
  }
  return document;
}

// The file is used as a template: it is opened, and becomes a new document without a path and with a new identifier.
Document* DocumentMgr::create(const std::wstring& templatePath, Status& status) {
  QV_CHECK(!templatePath.empty());
  Document* const document = DocumentImpl::makeByOpen({templatePath, templatePath}, status);
  if (!QV_CHECK(document, "false")) return nullptr;
  m_pImpl->addDocument(document, /*path*/ nullptr, /*newIdentity*/ true, /*timeStamp*/ {});
  const TopLevelDocumentBeingOpened topLevel(document);
  document->impl()->postOpen();
  return document;
}

Document* DocumentMgrImpl::findForOpen(const FileRequest& file) const {
  const std::wstring time = DocumentImpl::timeStamp(file.node);
  const bool isLatestWanted = file.node && Utility::openAsLatestEnabled();
  Document* document = nullptr;
  if (Utility::openAtTimeEnabled() && (!time.empty() || isLatestWanted))
    document = documentByPathAndTime(file.path, time);
  else if (isLatestWanted)
    document = topLevelDocumentOf(file.node);
  else
    document = unlessOutdated(this->document(file.path));
  if (!document) return nullptr;
  DocumentImpl::Flags& flags = document->impl()->flags();
  flags.noGraphics = flags.noGraphics && file.noGraphics;
  flags.noUI = flags.noUI && file.noUI;
  document->impl()->use().enterWindow();
  return document;
}

Document* DocumentMgrImpl::findForReference(const std::wstring& path, Status& status,
                                            const std::shared_ptr<DocumentNode>& node) const {
  Document* const document = unlessOutdated(this->document(path));
  if (document && node && node->xRefFilePath().empty()) node->xRefFilePath(path);
  if (!document && Utility::openAsLatestEnabled() && !node && !status.matchingNote("openForReferenceWithoutRG").first)
    status.add(StatusCode::makeNote(L"openForReference must be called with DocumentNode when OpenAsLatest is enabled",
                                    "openForReferenceWithoutRG"));
  return document;
}

Document* DocumentMgrImpl::open(const FileRequest& file, Status& status, bool& alreadyOpen) {
  QV_CHECK(!file.path.empty(), "!origFilePath.empty()");
  NetworkDrive::refreshName(ToHString(file.path));
  Document* const document = findForOpen(file);
  alreadyOpen = document != nullptr;
  return alreadyOpen ? document : openFile(file, status, DocumentImpl::timeStamp(file.node));
}

Document* DocumentMgrImpl::openForReference(const FileRequest& file, Status& status, bool& alreadyOpen) {
  Document* const document = findForReference(file.path, status, file.node);
  alreadyOpen = document != nullptr;
  if (alreadyOpen) return document;
  Document* const opened = openFile(file, status, {});
  if (opened) opened->impl()->use().leaveWindow();
  return opened;
}

Document* DocumentMgrImpl::openFile(const FileRequest& file, Status& status, const std::wstring& time) {
  Document* const document = DocumentImpl::makeByOpen(file, status);
  if (document) addDocument(document, &file.path, /*newIdentity*/ false, time);
  return document;
}

std::pair<bool, std::string> DocumentMgr::readDocumentGuidFromDisk(const std::wstring& path) {
  if (!ZipPackage::IsZipPackage(path)) return {false, ""};
  Status status;
  const std::unique_ptr<ZipPackage> package = ZipPackage::open(path, status);
  if (!QV_CHECK(package)) return {false, ""};
  const ZipPart* const part = package->getRoot()->getPart(L"Manifest.dat");
  DocumentManifest manifest;
  try {
    if (!part || !DocumentManifestLoader::load(part, manifest)) return {false, ""};
  } catch (const std::exception&) {
    return {false, ""};  // the manifest is incomplete
  }
  return {true, HStringfromUuid(manifest.m_docIdentifier)};
}

bool DocumentMgr::getAllAssetTypeFromDoc(const std::wstring& path, std::set<std::string>& typeIdentifiers) const {
  boost::system::error_code error;
  if (!boost::filesystem::exists(path, error)) return false;
  typeIdentifiers.clear();
  Document* const document = bestDocument(path);
  if (const DelayDocumentClosing held(document); held.documentCloseDelayed()) {
    document->impl()->ask([&](const DocumentImpl& impl) {
      for (const Asset* const asset : impl.collectAllAssets()) typeIdentifiers.insert(asset->assetTypeIdentifier());
    });
    return true;
  }
  Status status;
  const std::unique_ptr<ZipPackage> package = ZipPackage::open(path, status);
  if (!package) return false;
  const ZipFolder* const root = package->getRoot();
  try {
    for (unsigned i = 0; i < root->folders(); ++i) {
      ZipPart* const manifest = root->folder(i)->getPart(L"Manifest.dat");
      std::string type;
      if (!QV_CHECK(manifest) || !AssetManifestLoader::getAssetTypeId(manifest, type)) return false;
      typeIdentifiers.insert(type);
    }
    return true;
  } catch (const std::exception&) {
    return false;  // a manifest is incomplete
  }
}
}
