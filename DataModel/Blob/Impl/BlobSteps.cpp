/*
 * Moves blob content between loose files and the parts of a zip folder, and reports blobs that
 * fail to load. The asset may be null throughout: what depends on it is then skipped or left
 * blank.
 */
#include "DataModel/Blob/Impl/BlobSteps.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/ZipFolder.h"

namespace Qv {
ZipPart* storeBlobFile(const Asset* asset, ZipFolder& folder, const std::wstring& file, const std::wstring& partName) {
  // The flag is read once, before the copy starts. So the gate can stop only the copy of an
  // auto-save, not that of an ordinary save.
  const bool isBackup = asset && asset->isAutoSaving();
  return folder.createPartFromFile(file, partName, [isBackup] { return isBackup && AutoSaveGate::isCancelling(); });
}

bool extractBlobFile(const Asset* asset, const ZipFolder& folder, const std::wstring& partName,
                     const std::wstring& file) {
  if (folder.extractPartToFile(file, partName)) return true;
  // A missing part leads to no repair, only one that is there but can't be extracted.
  if (asset && folder.getPart(partName)) LinkUtility::repairCopyForNextOpen(asset->document());
  return false;
}

void trackBlobLoadError(const Asset* asset, const char* errorCode) {
  if (asset) Utility::trackErrorCodes(L"AssetInitializationError", L"AssetType", asset->assetTypeName(), "");
  Utility::trackErrorCodes(L"DocumentOpen", L"ErrorCode", L"", errorCode);
}

std::wstring blobLoadReport(const Asset* asset, const wchar_t* what, const Status& status) {
  return formatText(L"Document : %1%, Asset : %2%, %3% : %4%", asset ? asset->document()->displayName() : L"",
                    asset ? asset->assetTypeName() : L"", what, status.toString());
}
}
