#include "DataModel/Document/DocumentMgr.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetSubType.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/DocumentMigrators.h"
#include "DataModel/MultiThread/DocumentSaver.h"
#include "DataModel/Utility/DataModelUuidGenerator.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"

#include <boost/filesystem/path.hpp>

namespace Qv {
namespace {
template <class Fits>
std::vector<Document*> selectDocuments(const DocumentMgrImpl* impl, Fits fits) {
  std::vector<Document*> documents;
  impl->forEachDocument([&](Document* document) {
    if (fits(document)) documents.push_back(document);
  });
  return documents;
}

template <class Fits>
void selectAssets(const DocumentMgrImpl* impl, Fits fits, std::vector<Asset*>& assets) {
  impl->forEachAssetInMemory([&](Asset* asset) {
    if (fits(asset)) assets.push_back(asset);
  });
}

template <class Fits>
DocumentType* findType(const DocumentMgrImpl* impl, Fits fits) {
  for (DocumentType* const type : impl->documentTypes())
    if (fits(type)) return type;
  return nullptr;
}

bool isLive(const Asset* asset) { return asset->impl()->belongsToDocument(); }
}

DocumentMgr::DocumentMgr() : m_pImpl(new DocumentMgrImpl) {}

DocumentMgr::~DocumentMgr() {
  onPreDeletion();
  delete m_pImpl;
}

DocumentMgr* DocumentMgr::get() {
  static DocumentMgr mgr;
  return &mgr;
}

const char* DocumentMgr::factoryId() const { return vtok::core::Documents::classType(); }

// ---- Lookups ----

unsigned DocumentMgr::documents() const { return m_pImpl->documentCount(); }

Document* DocumentMgr::document(unsigned index) const {
  Document* const document = m_pImpl->document(index);
  QV_CHECK(document, "false");
  return document;
}

Document* DocumentMgr::document(const std::wstring& path) const { return m_pImpl->document(path); }

std::pair<unsigned, Document*> DocumentMgr::document(const boost::uuids::uuid& identifier, unsigned n) const {
  const std::vector<Document*> found = m_pImpl->documents(identifier);
  return {static_cast<unsigned>(found.size()), n < found.size() ? found[n] : nullptr};
}

std::vector<Document*> DocumentMgr::documents(const boost::uuids::uuid& identifier) const {
  return m_pImpl->documents(identifier);
}

Document* DocumentMgr::documentByLineage(const std::wstring& lineageId, unsigned index) const {
  Document* const document = m_pImpl->documentByLineage(lineageId, index);
  QV_CHECK(document, "index < documentsByLineage(lineageId)");
  return document;
}

unsigned DocumentMgr::documentsByLineage(const std::wstring& lineageId, std::vector<Document*>* documents,
                                         bool includeOpening, bool skipOpenedForReference) const {
  return m_pImpl->documentsByLineage(lineageId, documents, includeOpening, skipOpenedForReference);
}

std::vector<Document*> DocumentMgr::documentsByUrl(const std::wstring& url, bool includeOpening,
                                                   bool skipOpenedForReference) const {
  return m_pImpl->documentsByUrl(url, includeOpening, skipOpenedForReference);
}

Document* DocumentMgr::documentByPathAndTime(const std::wstring& path, const std::wstring& time) const {
  return m_pImpl->documentByPathAndTime(path, time);
}

const Document* DocumentMgr::documentByVersionAndTime(const std::wstring& versionUrn, const std::wstring& time) const {
  return m_pImpl->documentByVersionAndTime(versionUrn, time);
}

Document* DocumentMgr::documentByPathHash(std::uint64_t hash) const { return m_pImpl->documentByPathHash(hash); }
Document* DocumentMgr::documentBySessionWideId(unsigned id) const { return m_pImpl->documentBySessionWideId(id); }

std::wstring DocumentMgr::documentTimestamp(const Document* document) const {
  return m_pImpl->documentTimestamp(document);
}

Document* DocumentMgr::bestDocument(const std::wstring& pathOrName) const { return m_pImpl->bestDocument(pathOrName); }
unsigned DocumentMgr::indexOf(const Document* document) const { return m_pImpl->indexOf(document); }

bool DocumentMgr::isValid(const Document* document, bool acceptOpening) const {
  return document && m_pImpl->isValid(document, acceptOpening);
}

std::vector<Document*> DocumentMgr::dirtyDocuments() const {
  return selectDocuments(m_pImpl, [](const Document* document) { return document->isDirty(/*askAdapters*/ false); });
}

std::vector<Document*> DocumentMgr::dirtyForAutosaveDocuments() const {
  return selectDocuments(m_pImpl, [](const Document* document) { return document->needsAutoSave(); });
}

std::set<std::string> DocumentMgr::lineageUrls() const {
  std::set<std::string> urls;
  m_pImpl->forEachDocument([&](const Document* document) {
    if (const std::wstring url = document->lineageUrl(); !url.empty()) urls.insert(ToHString(url));
  });
  return urls;
}

// ---- Assets in memory and what could not be closed ----

void DocumentMgr::getAssetsInMemory(std::vector<Asset*>& assets, bool onlyLive) const {
  if (onlyLive)
    selectAssets(m_pImpl, isLive, assets);
  else
    assets = m_pImpl->assetsInMemory();
}

void DocumentMgr::getUnreferencedAssets(std::vector<Asset*>& assets) const {
  const auto isUnreferenced = [](const Asset* asset) { return !isLive(asset) || asset->lockCount() == 0; };
  selectAssets(m_pImpl, isUnreferenced, assets);
}

void DocumentMgr::getLeakedAssetsInMemory(std::vector<Asset*>& assets) const { assets = m_pImpl->leakedAssets(); }
std::vector<Document*> DocumentMgr::getLeakedDocsInMemory() const { return m_pImpl->leakedDocuments(); }

// ---- Document types ----

void DocumentMgr::registerType(DocumentType* type) {
  QV_CHECK(type->extensions().empty() || !documentType(type->extension()),
           "documentType(pDocumentType->extension()) == NULL || pDocumentType->extensions().empty()");
  m_pImpl->registerType(type);
}

void DocumentMgr::unregisterType(DocumentType* type) { m_pImpl->unregisterType(type); }
unsigned DocumentMgr::documentTypes() const { return static_cast<unsigned>(m_pImpl->documentTypes().size()); }
DocumentType* DocumentMgr::documentType(unsigned index) const { return m_pImpl->documentTypes()[index]; }

DocumentType* DocumentMgr::documentType(const std::string& identifier) const {
  return findType(m_pImpl, [&](const DocumentType* type) { return type->matchesByIdentifier(identifier); });
}

DocumentType* DocumentMgr::documentType(const std::wstring& extension) const {
  return findType(m_pImpl, [&](const DocumentType* type) { return type->matchesByExtension(extension); });
}

DocumentType* DocumentMgr::documentType(const AssetType* assetType) const {
  if (!QV_CHECK(assetType, "pAssetType")) return nullptr;
  QV_CHECK(!assetType->defaultDocType().empty(), "!pAssetType->defaultDocType().empty()");
  return documentType(assetType->defaultDocType());
}

DocumentType* DocumentMgr::documentType(const AssetType* assetType, const std::wstring& path) const {
  const std::wstring extension = boost::filesystem::path(path).extension().wstring();
  for (const wchar_t* const byExtension : {L".o2t", L".osch", L".obrd", L".oprj", L".olbr"})
    if (equalIgnoreCase(extension, byExtension)) return documentType(extension);
  return assetType ? documentType(assetType) : documentType(extension);
}

// ---- Creation ----

Document* DocumentMgr::create(AssetType* assetType, Status& status, std::wstring extension) {
  return create(assetType, AssetSubTypeMgr::get().defaultSubType().get(), status, std::move(extension));
}

Document* DocumentMgr::create(AssetType* assetType, const AssetSubType* subType, Status& status,
                              std::wstring extension) {
  return m_pImpl->create(assetType, subType, status, extension);
}

Document* DocumentMgr::create(std::optional<boost::uuids::uuid> identifier) { return m_pImpl->create(identifier); }

// ---- Maintenance ----

void DocumentMgr::remap(const std::wstring& oldPath, const std::wstring& newPath) { m_pImpl->remap(oldPath, newPath); }

bool DocumentMgr::validate(std::wstring& report) const {
  return m_pImpl->validate(/*alsoOpenedForReference*/ false, report);
}

// ---- Saving and closing ----

void DocumentMgr::save(const std::vector<Document*>& documents, Status& status) {
  DocumentSaver(documents, /*inBackground*/ false, /*saveAsLatest*/ false).save(status, nullptr);
}

void DocumentMgr::saveInBackground(const std::vector<Document*>& documents, Status& status) {
  DocumentSaver(documents, /*inBackground*/ true, /*saveAsLatest*/ false).save(status, nullptr);
}

void DocumentMgr::remove(const Document* document) { m_pImpl->remove(document); }

void DocumentMgr::writeToDiskAsANewDocument(const std::vector<Asset*>& assets, DocumentType* type,
                                            const std::wstring& path, Status& status, bool includeHidden,
                                            bool dropXAssetRefsOutsideSave, bool omitLinks) {
  m_pImpl->writeToDiskAsANewDocument(assets, type, path, status, includeHidden, dropXAssetRefsOutsideSave, omitLinks);
}

std::vector<Asset*> DocumentMgr::copyAssetsToDocument(const std::vector<Asset*>& assets, Document* target,
                                                      Status& status, bool includeHidden,
                                                      bool dropXAssetRefsOutsideCopy, bool copyBackReferenceLinks,
                                                      AssetUuidGenerator* generator) {
  return m_pImpl->copyAssetsToDocument(assets, target, status, includeHidden, dropXAssetRefsOutsideCopy,
                                       copyBackReferenceLinks, std::unique_ptr<AssetUuidGenerator>(generator));
}

unsigned DocumentMgr::closeUnreferencedAssets() {
  std::vector<Asset*> assets;
  getUnreferencedAssets(assets);
  for (Asset* const asset : AssetUtil::sortedForClose(assets))  // closing one asset may close others
    if (AssetUtil::isValidAsset(asset, /*inUseOnly*/ false) && asset->lockCount() == 0 &&
        !asset->document()->impl()->migrators().needsAllAssets())
      asset->close();
  return static_cast<unsigned>(assets.size());
}

void DocumentMgr::addRecoveredXRefPath(const std::wstring& path) { m_pImpl->addRecoveredXRefPath(path); }
void DocumentMgr::removeRecoveredXRefPath(const std::wstring& path) { m_pImpl->removeRecoveredXRefPath(path); }
std::set<std::wstring> DocumentMgr::getAllRecoveredXRefs() const { return m_pImpl->recoveredXRefPaths(); }
}
