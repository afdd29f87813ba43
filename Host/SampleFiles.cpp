#include "Host/SampleFiles.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Status.h"
#include "Platform/Streams/Files.h"

namespace Host {
namespace {
using namespace Qv;

// Makes a design as it was stored before browser segments were. They are only written while their feature flag is on.
void makeDesign(const std::wstring& path, bool withForeignAsset, Status& status) {
  Document* const document = DocumentMgr::get()->create(AssetTypeMgr::get()->assetType("OrvidaAssetType"), status, L"");
  if (!document) return;
  if (withForeignAsset) {  // its browser segment belongs to another add-in
    AssetType* const type = AssetType::unitTestAssetType();
    Asset::create(document, document->uniqueAssetName(type), type)->initDefaultSegments();
  }
  document->path(path);
  document->save(status, nullptr);
  document->close();
}
}

void makeSampleFile(const std::wstring& name, const std::wstring& path) {
  Status status;
  for (const wchar_t* design :
       {L"BrepSelectionUtilGetTangentialSnapsCone.ovx", L"simboltconnector.ovx", L"SampleDesign4.ovx"})
    if (name == design) makeDesign(path, /*withForeignAsset*/ false, status);
  if (name == L"3DMill_1.ovx") makeDesign(path, /*withForeignAsset*/ true, status);
  if (name == L"SampleFile2.sat") writeFileAside(path, "", status);  // only its name matters
  if (!status.isOk()) AppLogMgr::appLog(AppLogMgr::eFailure, status.toString());
}
}
