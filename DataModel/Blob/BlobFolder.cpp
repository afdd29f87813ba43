/*
 * Makes folders that hold one blob each, and loads, stores and extracts that blob's file. The
 * folder's name serves both as the serializer's identifier and as the name of the file inside the
 * zip folder. Loading goes through the serializer, which can call back into the two file methods
 * here. Without a zip folder these return false.
 */
#include "DataModel/Blob/BlobFolder.h"

#include "DataModel/Blob/Blob.h"
#include "DataModel/Blob/BlobMgr.h"
#include "DataModel/Blob/BlobSerializer.h"
#include "DataModel/Blob/Impl/BlobLists.h"
#include "DataModel/Blob/Impl/BlobSteps.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/ZipFolder.h"

namespace Qv {
BlobFolder* BlobFolder::make(Asset* asset, const std::wstring& name) {
  return make(asset, nullptr, name, /*lock*/ true);
}

BlobFolder* BlobFolder::make(Asset* asset, ZipFolder* zipFolder, const std::wstring& name, bool lock) {
  return BlobLists::listed(new BlobFolder(asset, zipFolder, name), lock);
}

BlobFolder* BlobFolder::make(CloningStream* stream, ZipFolder* zipFolder, const std::wstring& name, bool lock) {
  return BlobLists::listed(new BlobFolder(stream, zipFolder, name), lock);
}

// The blob's destructor sets m_pBlob to null, which is still valid here because members outlive
// the destructor's body.
BlobFolder::~BlobFolder() { delete m_pBlob; }

const std::wstring& BlobFolder::folderSuffix() {
  static const std::wstring suffix = L".BlobFolder";
  return suffix;
}

bool BlobFolder::deleteFromDisk() {
  // A folder that is marked as used keeps its data, so a sweep has to call markUnused() first.
  if (isUsed()) return false;
  deleteZipFolder();
  return true;
}

const BlobSerializer* BlobFolder::blobSerializer() const {
  return BlobMgr::get()->blobSerializer(foldedCase(ToHString(name())));
}

void BlobFolder::loadData(Status& status) {
  // A folder that has its blob isn't loaded again. An unknown serializer also ends the load, and
  // the lookup has then reported it already.
  const BlobSerializer* const serializer = m_pBlob ? nullptr : blobSerializer();
  if (!serializer) return;
  ScopedStatusMerger loading(status);
  serializer->load(asset(), this, loading);
  // Any result other than ok is logged as a failure, whereas BlobPart::loadData() reports warnings
  // separately.
  if (loading.isOk()) return;
  trackBlobLoadError(asset(), ErrorCodeDefMgr::ERROR_LOADING_BLOBFOLDER);
  AppLogMgr::appLogEx(AppLogMgr::eFailure, blobLoadReport(asset(), L"Error loading BlobFolder", loading),
                      "Qv::BlobFolder::loadData");
}

bool BlobFolder::createZipArchiveFromFile(const std::wstring& path) {
  return zipFolder() && storeBlobFile(asset(), *zipFolder(), path, name());
}

bool BlobFolder::extractZipArchiveToFile(const std::wstring& path) const {
  return zipFolder() && extractBlobFile(asset(), *zipFolder(), name(), path);
}

std::wstring BlobFolder::toString() const {
  return formatText(L"BlobFolder Name: %1%, Contains %2% sub-folders and %3% parts", name(),
                    zipFolder() ? zipFolder()->folders() : 0, zipFolder() ? zipFolder()->parts() : 0);
}
}
