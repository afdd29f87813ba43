// The commands of the group "AssetMgt" that copy an asset into a document.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/TextCommands/TextCmdAssetMgt.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Utility/ScriptedCall.h"
#include "DataModel/Utility/TextCommandUtility.h"
#include "Platform/Base/Status.h"

namespace Qv {
namespace {
bool copyInto(Document* target, Asset* asset, Status& status) {
  Utility::initializeAsset(asset);
  return !DocumentMgr::get()
              ->copyAssetsToDocument({asset}, target, status, /*includeHidden*/ false,
                                     /*dropXAssetRefsOutsideCopy*/ false,
                                     /*copyBackReferenceLinks*/ false, nullptr)
              .empty();
}
}

TextCmdAssetMgtCopy::TextCmdAssetMgtCopy()
    : TextCommand(L"AssetMgt", L"Copy", L"<AssetName> <DocumentPath-From> [DocumentPath-To] Copy an asset") {}

TextCommandResult TextCmdAssetMgtCopy::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() != 2 && parameters.parameters() != 3)
    return {1, L"No asset name and document path specified on command line"};
  Document* const source = Utility::findOrOpenDocument(parameters[1]);
  Document* const target = parameters.parameters() == 3 ? Utility::findOrOpenDocument(parameters[2]) : source;
  Status status;
  if (Asset* const asset = source->asset(parameters[0])) copyInto(target, asset, status);
  return {status.exitCode(), status.toString()};
}

TextCmdAssetMgtMove::TextCmdAssetMgtMove()
    : TextCommand(L"AssetMgt", L"Move", L"<AssetName> <DocumentPath-From> <DocumentPath-To> Move an asset") {}

TextCommandResult TextCmdAssetMgtMove::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() != 3) return {1, L"No asset name, document from/to paths specified on command line"};
  Document* const source = Utility::findOrOpenDocument(parameters[1]);
  Document* const target = Utility::findOrOpenDocument(parameters[2]);
  Asset* const asset = source->asset(parameters[0]);
  if (!asset) return {0, L""};
  ScriptedCall::refuseIn(source);
  Status status;
  const bool cannotLeave = source->activeAsset() == asset || asset->lockCount() != 0;  // then the erase says why
  if (cannotLeave || copyInto(target, asset, status)) asset->erase(status);
  if (!status.isError()) source->markDirty(/*newVersion*/ true);
  return {status.exitCode(), status.toString()};
}
}
