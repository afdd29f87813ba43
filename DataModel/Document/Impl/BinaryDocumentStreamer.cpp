/*
 * Reads a document from the binary streams of its zip package and writes it back. Loading goes
 * from the document manifest to one manifest in each sub-folder of the root, then settles the
 * active asset, puts the assets in their stored order and finally looks at an extra part for a
 * software version. Saving writes the segments before the asset manifests, while the document
 * manifest and the properties have a step of their own. Errors are collected in the caller's
 * Status; exceptions are tracked, logged and passed on.
 */
#include "DataModel/Document/Impl/BinaryDocumentStreamer.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/ManifestLoaders.h"
#include "DataModel/Document/Impl/ManifestSavers.h"
#include "DataModel/Document/Impl/ManifestStreamCreators.h"
#include "DataModel/MultiThread/SegmentSaver.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/SoftwareVersion.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"

namespace Qv {
namespace {
// The part with this name is deleted when a binary manifest is written, so that a folder doesn't
// keep both forms.
constexpr const wchar_t* otherForm = L"Manifest.xml";
// Compared with the start of an exception's code, so it has to match the text used where that
// exception is thrown.
constexpr std::string_view newerFile = "Forward compatibility is not supported:";

// With an asset type there is a second entry, in a fixed category, that names the type.
void track(const wchar_t* category, const std::string& errorCode, const std::wstring& assetType = {}) {
  Utility::trackErrorCodes(category, L"ErrorCode", L"", errorCode);
  if (!assetType.empty()) Utility::trackErrorCodes(L"AssetInitializationError", L"AssetType", assetType, "");
}

void dumpError(const Document* document, const std::wstring& asset, const wchar_t* context,
               const std::wstring& detail) {
  AppLogMgr::appLog(AppLogMgr::eFailure, formatText(L"Document : %1%, Asset : %2% : %3% : %4%", document->displayName(),
                                                    asset, context, detail));
}

std::wstring message(const Document* document, const char* key, const char* text) {
  return formatText(StringTable::getLocalizedString("QvDataModel", std::string(key), std::string(text)),
                    Strings::sanitizeName(document->displayName()));
}

// What failed for want of a part of the package.
void addMissing(Status& status, const Document* document, const char* key, const char* text, const char* errorCode) {
  const std::wstring error = message(document, key, text);
  status.addError(error);
  track(L"DocumentOpen", errorCode);
  AppLogMgr::appLog(AppLogMgr::eFailure, error);
}

// Runs a step; its exception is reported and goes on. A file that is too new is no failure of the step.
template <class Step, class Report>
void reportingStep(const wchar_t* unknown, Report report, Step step) {
  // What leaves this function is either the original exception, rethrown with its type intact, or,
  // for anything that isn't an Exception or a std::exception, a new Exception with the text
  // `unknown`.
  try {
    step();
  } catch (const Exception& e) {
    if (!e.code().starts_with(newerFile)) report(e.message());
    throw;
  } catch (const std::exception& e) {
    report(ToIString(e.what()));
    throw;
  } catch (...) {
    report(L"Unknown exception");
    throw Exception(unknown);
  }
}
}

// Loading

void BinaryDocumentStreamer::doLoad(Status& status) {
  DocManifestStreamCreator streams(m_pDocument);
  const IBinaryReadStream* const stream = streams.openManifestStream();
  if (!stream)
    return addMissing(status, m_pDocument, "ErrorCreatingManifestStream",
                      "Could not create manifest streamer. Document: %1%", ErrorCodeDefMgr::MISSING_DOCUMENT_MANIFEST);
  // The properties are optional: without their stream the load goes on, and nothing is reported.
  if (const IBinaryReadStream* const properties = streams.openPropertyStream())
    m_pDocument->impl()->loadPropertiesData(properties);

  const auto report = [this](const std::wstring& detail) {
    track(L"DocumentOpen", ErrorCodeDefMgr::ERROR_LOADING_DOCUMENT_MANIFEST);
    dumpError(m_pDocument, L"", L"Error loading document manifest", detail);
  };
  DocumentManifestLoader manifest(m_pDocument, stream);
  reportingStep(L"Got an unknown exception when loading document manifest.", report, [&] { manifest.load(status); });
  // The step can fail in two ways. reportingStep sees only exceptions, so an error that the loader
  // has put into the status is reported here, through the same lambda.
  if (!QV_CHECK(!status.isError())) return report(status.toString());
  // Each sub-folder is read as an asset, so without one there is nothing to open.
  if (streams.folder()->folders() == 0)
    return addMissing(status, m_pDocument, "ErrorLoadingManifestStream", "No sub-folders in document. Document: %1%",
                      ErrorCodeDefMgr::MISSING_ASSET_MANIFEST);

  if (!loadAssets(status) || !chooseActiveAsset(status)) return;
  // The manifest gives the order as lists of names, so this has to wait until the asset manifests
  // have been read.
  m_pDocument->impl()->orderAssetsByName(manifest.visibleAssetNames(), /*hidden*/ false);
  m_pDocument->impl()->orderAssetsByName(manifest.hiddenAssetNames(), /*hidden*/ true);
  readAppStoreManifest();
}

bool BinaryDocumentStreamer::loadAssets(Status& status) {
  const auto report = [this](const std::wstring& detail) {
    track(L"DocumentOpen", ErrorCodeDefMgr::ERROR_LOADING_ASSET_MANIFEST);
    dumpError(m_pDocument, L"", L"Error loading asset manifest", detail);
  };
  const ZipFolder* const root = m_pDocument->impl()->zipPackage()->getRoot();
  std::vector<ZipFolder*> folders;  // the active asset's one may be renamed meanwhile
  for (unsigned i = 0; i < root->folders(); ++i) folders.push_back(root->folder(i));
  for (ZipFolder* const folder : folders) {
    const IBinaryReadStream* const stream = AssetManifestStreamCreator(folder).openManifestStream();
    // A folder without a manifest costs only a warning, and the other assets are still loaded.
    if (!QV_CHECK(stream)) {
      status.addWarning(message(m_pDocument, "ErrorCreatingAssetManifestStream",
                                "Could not create Asset Manifest streamer. Document: %1%"));
      continue;
    }
    reportingStep(L"Got an unknown exception when loading asset manifest.", report,
                  [&] { AssetManifestLoader(m_pDocument, stream, /*newGuids*/ false).load(status); });
    // doLoad has returned already if the status had an error before this loop. So an error found
    // here comes from the folder just read, and it ends the whole load.
    if (!status.isError()) continue;
    bugAlertInternal(std::string("Error while loading Asset"), __PRETTY_FUNCTION__, __FILE__, __LINE__);
    report(status.toString());
    return false;
  }
  return true;
}

// An asset that can't be edited for want of its add-in gives way to one that can.
bool BinaryDocumentStreamer::chooseActiveAsset(Status& status) {
  const std::vector<Asset*>& visible = m_pDocument->impl()->assets();
  if (!QV_CHECK(m_pDocument->activeAsset())) {
    if (!QV_CHECK(!visible.empty())) {
      status.addWarning(
          message(m_pDocument, "ErrorNoActiveAsset", "There is no active visible asset in document: %1%"));
      // The false makes doLoad end here, without ordering the assets or reading the app store
      // manifest.
      return false;
    }
    m_pDocument->activeAsset(visible.front());
  }
  if (!m_pDocument->activeAsset()->isAddInMissing()) return true;
  std::vector<Asset*> assets;
  m_pDocument->impl()->collectAllAssets(assets);
  // The visible assets come first in the list, so a hidden one is taken only when every visible
  // one lacks its add-in. If all assets lack theirs, the active asset stays as it is.
  const auto usable = std::find_if(assets.begin(), assets.end(), [](const Asset* a) { return !a->isAddInMissing(); });
  if (usable != assets.end()) m_pDocument->activeAsset(*usable);
  return true;
}

// appStoreManifest = ignored i32, revision uuid, software version i32. It holds for the first asset as it was then.
void BinaryDocumentStreamer::readAppStoreManifest() {
  const IBinaryReadStream* const stream =
      m_pDocument->impl()->zipPackage()->getRoot()->getPart(L"AppStoreManifest.dat");
  // Neither case is an error: the last saved software version just keeps its value.
  if (!stream || m_pDocument->assets() == 0) return;
  int ignored = 0, softwareVersion = 0;
  std::wstring revision;
  // The values have no names in the stream and must be read in this order. The first one is read
  // only to get to the revision behind it.
  stream->read(ignored);
  read(stream, revision);
  stream->read(softwareVersion);
  // A different revision means that the first asset has changed since the part was written, so its
  // version no longer applies.
  if (fromString(revision) == m_pDocument->asset(0u)->revisionGuid())
    m_pDocument->impl()->lastSavedSoftwareVersion(
        SoftwareVersion::versionInfo(static_cast<std::uint32_t>(softwareVersion)).versionNumber());
}

// Saving

void BinaryDocumentStreamer::doSave(Status& status) {
  std::vector<Asset*> all, assets;
  m_pDocument->impl()->collectAllAssets(all);
  if (all.empty()) return status.addError(L"The document has no assets: its file could not be opened again");
  // Sorts the assets before the first of them is written. Those without their add-in, or with
  // nothing to save, get no new manifest. One whose segments aren't loaded can't be written: if it
  // is dirty, the save fails here, since its change would be lost.
  for (Asset* const asset : all) {
    if (asset->isAddInMissing() || !SegmentSaver::isToBeSaved(asset)) continue;
    if (asset->segmentsLoaded())
      assets.push_back(asset);
    else if (QV_CHECK(asset->changeType() != EChangeType::eDirty))
      asset->clearChange();  // nothing but its version is old, and stays so
    else
      return status.addError(formatText(L"The data of asset %1% is not loaded", asset->name()));
  }
  // All assets are prepared before SegmentSaver runs, because it gets the whole document and not
  // one asset at a time.
  for (Asset* const asset : assets) {
    asset->impl()->preSave();
    asset->impl()->renumberSegmentFolders();
  }
  SegmentSaver(m_pDocument).save(status);
  // After a failure no manifest is written, so that none describes segments that didn't get into
  // the package.
  if (status.isError()) return;
  for (Asset* const asset : assets) {
    saveAssetManifest(asset, status);
    if (status.isError()) return;
  }
}

void BinaryDocumentStreamer::saveAssetManifest(Asset* asset, Status& status) {
  const auto report = [&](const std::wstring& detail) {
    track(L"DocumentSave", ErrorCodeDefMgr::ERROR_SAVING_ASSET_MANIFEST, asset->assetTypeName());
    dumpError(m_pDocument, asset->assetTypeName(), L"Error saving asset manifest", detail);
  };
  reportingStep(L"Got an unknown exception when saving asset manifest.", report, [&] {
    ZipFolder* const folder = asset->impl()->assetFolder(/*create*/ true);
    IBinaryWriteStream* const stream = AssetManifestStreamCreator(folder).createManifestStream();
    // Thrown inside the step, so that it is tracked and logged like an exception of the saver.
    if (!stream) throw Exception(L"The package has no place for the manifest");
    AssetManifestSaver(stream, asset, L"").save(status);
    // Comes after the save, so that an exception from the saver leaves the other form in place.
    folder->deletePart(otherForm);
  });
  // Waits for a manifest without errors, since the previous one may still need blobs that the new
  // one doesn't use.
  if (!status.isError()) asset->impl()->removeUnusedBlobsAfterSave(status);
}

void BinaryDocumentStreamer::doSaveDocumentManifest(Status& status) {
  DocManifestStreamCreator streams(m_pDocument);
  streams.folder()->deletePart(otherForm);
  DocumentManifestSaver(streams.createManifestStream(), m_pDocument).save(status);
  // The properties go into a stream of their own, which doLoad reads before the manifest.
  PropertyStreamSaver(streams.createPropertyStream(), m_pDocument).save(status);
}
}
