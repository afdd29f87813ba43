/*
 * Opens and saves the package of a document, whatever the format of its manifests; subclasses read
 * and write these, and the factory at the end chooses the subclass. A load reads the data in the
 * root, the document manifest and then each asset folder, and last sets the active asset and the
 * order. A save puts segments, asset manifests, the document manifest and the root data into the
 * package, checks that the result could be opened again, and only then replaces the file. The
 * steps share one Status, and an error in it ends a save before the file is replaced.
 */
#include "DataModel/Document/Impl/Package/DocumentStreamer.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Asset/Impl/ClosedAssets.h"
#include "DataModel/Document/ExternalLinkedFileMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Package/BinaryDocumentStreamer.h"
#include "DataModel/Document/Impl/Package/ManifestSavers.h"
#include "DataModel/Document/Impl/Package/ManifestStreamCreators.h"
#include "DataModel/Document/Impl/Package/XmlDocumentStreamer.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/MultiThread/SegmentSaver.h"
#include "DataModel/Stream/JsonDocReferenceUrnsStream.h"
#include "DataModel/Stream/XmlManifestStream.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "DataModel/Utility/ReportingStep.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/StreamEnd.h"

#include <map>
#include <set>

namespace Qv {
namespace {
void track(const wchar_t* category, const std::string& errorCode, const std::wstring& assetType = {}) {
  Utility::trackErrorCodes(category, L"ErrorCode", L"", errorCode);
  // The asset type goes out as a second, separate event, and only if the caller has given one.
  if (!assetType.empty()) Utility::trackErrorCodes(L"AssetInitializationError", L"AssetType", assetType, "");
}

// Throws when two assets would share a folder or a guid. A save writes an asset into the folder with its name. If the
// asset had been read from another folder, the file would then contain it twice.
void checkPlaces(const std::map<const Asset*, const ZipFolder*>& readFrom) {
  std::set<boost::uuids::uuid> guids;
  // If the folders A and B both hold a manifest with the name A, both assets lead to folder A. The
  // asset that was read from B then fails the first comparison.
  for (const auto& [asset, folder] : readFrom)
    if (asset->impl()->packageAssetFolder() != folder || !guids.insert(asset->guid()).second)
      throwCorrupt("two assets in one place");
}
}

DocumentStreamer::~DocumentStreamer() = default;

void DocumentStreamer::dumpError(const std::wstring& asset, const wchar_t* context, const std::wstring& detail) const {
  AppLogMgr::appLog(AppLogMgr::eFailure, formatText(L"Document : %1%, Asset : %2% : %3% : %4%",
                                                    m_pDocument->displayName(), asset, context, detail));
}

std::wstring DocumentStreamer::message(const char* key, const char* text) const {
  return formatText(StringTable::getLocalizedString("QvDataModel", std::string(key), std::string(text)),
                    Strings::sanitizeName(m_pDocument->displayName()));
}

// Reports that an open has failed because the package lacks a part.
void DocumentStreamer::addMissing(Status& status, const char* key, const char* text, const char* errorCode) const {
  const std::wstring error = message(key, text);
  status.addError(error);
  track(L"DocumentOpen", errorCode);
  AppLogMgr::appLog(AppLogMgr::eFailure, error);
}

// ---- Loading ----

void DocumentStreamer::load(Status& status) {
  JSONNode references;
  JsonDocReferenceUrnsStream(m_pDocument->impl()->zipPackage()->getRoot()).load(status, references);
  // Unreadable data alone doesn't end the open. The flag makes later saves leave the part as it
  // is, see isToBeWritten().
  m_pDocument->impl()->flags().referenceDataUnreadable = !references.isValid();
  if (references.isValid()) m_pDocument->setComponentReferenceData(references);
  loadProperties();
  if (const IBinaryReadStream* const redirections = DocManifestStreamCreator(m_pDocument).openRedirectionsStream())
    m_pDocument->impl()->loadRedirectionsStream(redirections, status);
  // An error in the reference data or the redirections ends the load here, before any manifest is
  // read.
  if (QV_CHECK(!status.isError(), "localStatus.isOk()")) doLoad(status);
}

void DocumentStreamer::loadProperties() {
  if (const IBinaryReadStream* const properties = DocManifestStreamCreator(m_pDocument).openPropertyStream())
    m_pDocument->impl()->loadPropertiesData(properties);
}

void DocumentStreamer::doLoad(Status& status) {
  const auto report = [this](const std::wstring& detail) {
    track(L"DocumentOpen", ErrorCodeDefMgr::ERROR_LOADING_DOCUMENT_MANIFEST);
    dumpError(L"", L"Error loading document manifest", detail);
  };
  AssetOrder names;
  // Tells a missing manifest from one that was found but could not be loaded. The first gets its
  // own error code below, the second shows in the status.
  bool isThere = false;
  reportingStep(L"Got an unknown exception when loading document manifest.", report,
                [&] { isThere = doLoadDocumentManifest(names, status); });
  if (!isThere)
    return addMissing(status, "ErrorCreatingManifestStream", "Could not create manifest streamer. Document: %1%",
                      ErrorCodeDefMgr::MISSING_DOCUMENT_MANIFEST);
  if (!QV_CHECK(!status.isError())) return report(status.toString());
  // Each asset has a folder in the root, so a root without folders has no asset that could be
  // opened.
  if (m_pDocument->impl()->zipPackage()->getRoot()->folders() == 0)
    return addMissing(status, "ErrorLoadingManifestStream", "No sub-folders in document. Document: %1%",
                      ErrorCodeDefMgr::MISSING_ASSET_MANIFEST);

  if (!loadAssets(status) || !chooseActiveAsset(status)) return;
  // The names come from the document manifest, but there is nothing to order until the assets are
  // loaded.
  m_pDocument->impl()->orderAssetsByName(names.visible, /*hidden*/ false);
  m_pDocument->impl()->orderAssetsByName(names.hidden, /*hidden*/ true);
}

bool DocumentStreamer::loadAssets(Status& status) {
  const auto report = [this](const std::wstring& detail) {
    track(L"DocumentOpen", ErrorCodeDefMgr::ERROR_LOADING_ASSET_MANIFEST);
    dumpError(L"", L"Error loading asset manifest", detail);
  };
  const ZipFolder* const root = m_pDocument->impl()->zipPackage()->getRoot();
  // This list is complete before any asset is read, since the folder of the active asset may be renamed then.
  std::vector<ZipFolder*> folders;
  for (unsigned i = 0; i < root->folders(); ++i) folders.push_back(root->folder(i));
  std::map<const Asset*, const ZipFolder*> places;
  for (ZipFolder* const folder : folders) {
    reportingStep(L"Got an unknown exception when loading asset manifest.", report, [&] {
      // A null asset without an error is left out of the map, so this folder doesn't stop the
      // open.
      if (const Asset* const asset = doLoadAssetManifest(folder, status)) places.emplace(asset, folder);
    });
    // The first error ends the loop, and the remaining folders are not read.
    if (!status.isError()) continue;
    QV_ALERT("Error while loading Asset");
    report(status.toString());
    return false;
  }
  // This stands outside reportingStep(), so its exception leaves load() and reaches the caller.
  checkPlaces(places);
  return true;
}

// If the add-in of the active asset is missing, another asset becomes the active one.
bool DocumentStreamer::chooseActiveAsset(Status& status) {
  const std::vector<Asset*>& visible = m_pDocument->impl()->assets();
  // Without an active asset, the first visible one takes its place. If none is visible, the result
  // is false but the status gets only a warning: the load doesn't fail for this, and doLoad() just
  // skips the ordering.
  if (!QV_CHECK(m_pDocument->activeAsset())) {
    if (!QV_CHECK(!visible.empty())) {
      status.addWarning(message("ErrorNoActiveAsset", "There is no active visible asset in document: %1%"));
      return false;
    }
    m_pDocument->activeAsset(visible.front());
  }
  if (!m_pDocument->activeAsset()->isAddInMissing()) return true;
  const std::vector<Asset*> assets = m_pDocument->impl()->collectAllAssets();
  // The search goes through collectAllAssets() and not only through the visible assets. If the
  // add-ins of all assets are missing, the active asset stays.
  const auto usable = std::find_if(assets.begin(), assets.end(), [](const Asset* a) { return !a->isAddInMissing(); });
  if (usable != assets.end()) m_pDocument->activeAsset(*usable);
  return true;
}

// ---- Saving ----

namespace {
// If a part could not be read, a save keeps it unchanged until the application sets new data.
bool isToBeWritten(const JSONNode& data, bool& isUnreadable) {
  // The flag is a reference and is cleared here as soon as there is data. Flag set and data empty:
  // the result is false, and the part stays. Flag set and data given: the result is true, and
  // later saves write too. Flag not set: the result is true even for empty data.
  isUnreadable = isUnreadable && data == JSONNode();
  return !isUnreadable;
}

// While an object of this class lives, the package lacks the folders of lost assets. The document keeps these assets in
// memory.
class WithoutLostAssets {
public:
  explicit WithoutLostAssets(const Document* document) : m_root(*document->impl()->zipPackage()->getRoot()) {
    // For an asset that is not lost the folder is null, and the code relies on removeFolder()
    // returning false for it. The folders are not deleted, because the destructor puts them back.
    for (const Asset* const asset : document->impl()->collectAllAssets())
      if (ZipFolder* const folder = asset->impl()->isLost() ? asset->impl()->packageAssetFolder() : nullptr;
          m_root.removeFolder(folder, /*deleteIt*/ false))
        m_folders.push_back(folder);
    const ClosedAssets& closed = document->impl()->closedAssets();
    // Closed assets can be lost too, but have no Asset object, so they are asked for through
    // ClosedAssets.
    for (const ClosedAssets::One& one : closed.all())
      if (ZipFolder* const folder = closed.isLost(one) ? closed.folder(one) : nullptr;
          m_root.removeFolder(folder, /*deleteIt*/ false))
        m_folders.push_back(folder);
  }
  ~WithoutLostAssets() {
    // As a destructor this also runs when the save fails or throws, so the document gets its
    // folders back in each case.
    for (ZipFolder* const folder : m_folders) m_root.addFolder(folder);
  }
  // A copy would add the same folders to the root a second time.
  WithoutLostAssets(const WithoutLostAssets&) = delete;
  WithoutLostAssets& operator=(const WithoutLostAssets&) = delete;

private:
  ZipFolder& m_root;
  std::vector<ZipFolder*> m_folders;
};
}

void DocumentStreamer::save(Status& status, const std::function<void()>& beforeReplace) {
  ZipPackage* const package = m_pDocument->impl()->zipPackage();
  doSave(status);
  if (status.isError()) return;
  // The document manifest contains the links, so unused ones must be gone before it is written.
  if (const LinkMgr* const links = LinkMgr::find(m_pDocument)) links->impl()->removeUnusedIndirectLinks();
  saveDocumentManifest(status);
  if (status.isError()) return;
  const JSONNode& references = *m_pDocument->impl()->componentReferenceData();
  if (isToBeWritten(references, m_pDocument->impl()->flags().referenceDataUnreadable))
    JsonDocReferenceUrnsStream(package->getRoot()).save(status, references);
  // This comes after the last event, since a receiver may delete external files. The status lists files that are
  // missing.
  for (Asset* const asset : m_pDocument->impl()->collectAllAssets())
    if (!asset->impl()->isLost()) asset->impl()->moveExternalFiles(status);
  m_pDocument->impl()->closedAssets().moveExternalFiles(status);
  // This has to come after all changes to the package and before the file is touched. It reports
  // through the status.
  checkBeforeReplace(status);
  if (status.isError()) return;
  // Must live until package->save() has returned, since the file must be written without these
  // folders. It is made after the last early return, so the steps above still see the complete
  // package.
  const WithoutLostAssets lost(m_pDocument);
  package->save(status, beforeReplace, mayLack);
  if (!status.isError()) return;
  Utility::trackErrorCodes(L"DocumentSave", L"ErrorCode", L"", ErrorCodeDefMgr::ERROR_SAVING_ZIP_PACKAGE);
  QV_ALERT("Error while saving zip package");
}

// Prevents that a good file is replaced by one that can't be opened. Each asset needs a folder of its own, and the
// manifest in this folder must have the name of the asset, since the next open finds the folder by that name.
void DocumentStreamer::checkBeforeReplace(Status& status) const {
  // The set begins with null. An asset without a folder therefore fails the insertion below just
  // like one that shares its folder.
  std::set<const ZipFolder*> folders{nullptr};
  std::set<boost::uuids::uuid> guids;
  // The guids of closed assets go in first, so that an open asset with the same guid is refused.
  for (const ClosedAssets::One& closed : m_pDocument->impl()->closedAssets().all()) guids.insert(closed.manifest.guid);
  for (const Asset* const asset : m_pDocument->impl()->collectAllAssets()) {
    if (asset->impl()->isLost()) continue;
    ZipFolder* const folder = asset->impl()->packageAssetFolder();
    // The order matters: the manifest is read only if the folder is neither null nor taken. If an
    // asset is now called B but the manifest in its folder still says A, the names differ and the
    // save ends with an error.
    if (!folders.insert(folder).second || !guids.insert(asset->guid()).second ||
        storedAssetName(folder) != asset->name())
      return status.addError(formatText(
          L"The asset %1% has no place of its own in the package: the file could not be opened again", asset->name()));
  }
}

void DocumentStreamer::doSave(Status& status) {
  std::vector<Asset*> assets, all = m_pDocument->impl()->collectAllAssets();
  // Lost assets leave the list with a warning instead of an error, so the others can still be
  // saved.
  std::erase_if(all, [&](Asset* asset) {
    if (!asset->impl()->isLost()) return false;
    status.addWarning(asset->impl()->lostText());
    asset->clearChange();  // no later save can write the asset either
    return true;
  });
  // Closed assets count as well, since their folders are in the package although no Asset object
  // exists.
  bool hasAssets = !all.empty();
  const ClosedAssets& closed = m_pDocument->impl()->closedAssets();
  for (const ClosedAssets::One& one : closed.all())
    if (closed.isLost(one))
      status.addWarning(closed.lostText(one));
    else
      hasAssets = true;
  if (!hasAssets) return status.addError(L"The document has no assets: its file could not be opened again");
  for (Asset* const asset : all) {
    // Assets that are skipped here keep the parts that the package already has for them.
    if (asset->isAddInMissing() || !SegmentSaver::isToBeSaved(asset)) continue;
    // An asset whose segments are not loaded can't be written. If it is dirty, the save must fail,
    // or its change would be lost without notice.
    if (asset->segmentsLoaded())
      assets.push_back(asset);
    else if (QV_CHECK(asset->changeType() != EChangeType::eDirty))
      asset->clearChange();  // The asset was to be saved only because its version is old. That can wait.
    else
      return status.addError(formatText(L"The data of asset %1% is not loaded", asset->name()));
  }
  // All segment folders get their numbers before SegmentSaver starts, since it writes the segments
  // of the whole document in one call.
  for (Asset* const asset : assets) asset->impl()->renumberSegmentFolders();
  SegmentSaver(m_pDocument).save(status);
  if (status.isError()) return;
  for (Asset* const asset : assets) {
    saveAssetManifest(asset, status);
    if (status.isError()) return;
    // Set only after the manifest has been written. On an error the asset concerned and those
    // after it keep their old version.
    asset->impl()->persistedVersion(Document::latestPersistedVersion());
  }
}

void DocumentStreamer::saveAssetManifest(Asset* asset, Status& status) {
  const auto report = [&](const std::wstring& detail) {
    track(L"DocumentSave", ErrorCodeDefMgr::ERROR_SAVING_ASSET_MANIFEST, asset->assetTypeName());
    dumpError(asset->assetTypeName(), L"Error saving asset manifest", detail);
  };
  // A new asset may have no folder yet, so it is created here.
  reportingStep(L"Got an unknown exception when saving asset manifest.", report,
                [&] { doSaveAssetManifest(asset, asset->impl()->assetFolder(/*create*/ true), status); });
  if (status.isError()) return;
  // Only a successful save may clear the mark and remove blobs. After an error the asset is still
  // waiting to be saved.
  asset->impl()->pendingSave(false);
  asset->impl()->removeUnusedBlobsAfterSave(status);
}

void DocumentStreamer::saveDocumentManifest(Status& status) {
  const auto report = [this](const std::wstring& detail) {
    Utility::trackErrorCodes(L"DocumentSave", L"ErrorCode", L"", ErrorCodeDefMgr::ERROR_SAVING_DOCUMENT_MANIFEST);
    AppLogMgr::appLog(AppLogMgr::eFailure, formatText(L"Document : %1% : Error saving document manifest : %2%",
                                                      m_pDocument->displayName(), detail));
  };
  reportingStep(L"Got an unknown exception when saving document manifest.", report, [&] {
    doSaveDocumentManifest(status);
    // The properties are a part of their own but belong to the same step, so a failure here is
    // reported like one of the manifest.
    if (isToBeWritten(*m_pDocument->impl()->properties(), m_pDocument->impl()->flags().propertiesUnreadable))
      PropertyStreamSaver(DocManifestStreamCreator(m_pDocument).createPropertyStream(), m_pDocument).save(status);
  });
  // An error that was noted in the status without an exception gets its report here.
  if (status.isError()) report(status.toString());
}

unsigned DocumentStreamer::latestVersion() { return Document::latestPersistedVersion(); }

bool DocumentStreamer::packageHasBinaryManifest(const ZipPackage* package) {
  return hasManifest(package->getRoot(), /*binary*/ true);
}

bool DocumentStreamer::mayLack(const std::string& part) {
  // The last extension is cut off: "Manifest.dat" and "Manifest.xml" both give "Manifest", so the
  // result is false. A name without a dot is compared whole, since rfind() then returns npos and
  // substr() takes everything.
  const std::string_view stem = std::string_view(part).substr(0, part.rfind('.'));
  return stem != "Manifest" && stem != "MetaStream" && stem != "BulkStream";
}

bool DocumentStreamer::isLost(const ZipFolder& folder) {
  // The empty suffix fits every name, so all parts are looked at. One lost part that mayLack()
  // doesn't excuse is enough to make the folder lost.
  return std::ranges::any_of(folder.partsThatEndWith({}), [](const ZipPart* part) {
    return !mayLack(ToHString(part->getName())) && part->content().isLost();
  });
}

bool DocumentStreamer::hasManifest(const ZipFolder* folder, bool binary) {
  // Only the presence of the part counts. Its contents are not read.
  return folder->getPart(binary ? IManifestStreamCreator::manifestFileName() : XmlManifestStream::manifestFileName());
}

// ---- Files to delete after the next save ----

ExternalLinkedFileMgr* DocumentStreamer::pendingFileDeletions() { return ExternalLinkedFileMgr::get(); }
// The entries are held by ExternalLinkedFileMgr and not by the streamer, so they outlast a
// streamer that the factory has made.
bool DocumentStreamer::addPendingFileDeletion(const Document* document, const std::wstring& path) {
  return pendingFileDeletions()->registerFile(document, path);
}
bool DocumentStreamer::removePendingFileDeletion(const Document* document, const std::wstring& path) {
  return pendingFileDeletions()->unregisterFile(document, path);
}
void DocumentStreamer::deletePendingFiles(const Document* document) { pendingFileDeletions()->deleteFiles(document); }
void DocumentStreamer::clearPendingFileDeletions(const Document* document) {
  pendingFileDeletions()->forgetFiles(document);
}

// ---- The factory ----

DocumentStreamerFactory& DocumentStreamerFactory::get() {
  // Made at the first call. The language guarantees that this happens once, even if several
  // threads call at the same time.
  static DocumentStreamerFactory factory;
  return factory;
}

// Each call makes a new streamer, which the caller owns. The format is a parameter, so it may
// differ from the one the document has now.
std::unique_ptr<DocumentStreamer> DocumentStreamerFactory::streamer(bool binary, Document* document) const {
  if (binary) return std::make_unique<BinaryDocumentStreamer>(document);
  return std::make_unique<XmlDocumentStreamer>(document);
}

std::unique_ptr<DocumentStreamer> DocumentStreamerFactory::streamer(Document* document) const {
  // Takes the format that the document has at the moment of the call.
  return streamer(document->impl()->isBinary(), document);
}
}
