// The commands of the group "AssetMgt" that copy an asset into a document.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/TextCommands/TextCmdAssetMgt.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Utility/TextCommandUtility.h"
#include "Platform/Base/Status.h"

namespace Qv {
namespace {
// Returns true when at least one asset was copied. The reason for a failure is in the status, but
// an unchangeable target is refused before the copy starts. Hidden assets are left out, while
// references to assets outside the copy are kept.
bool copyInto(Document* target, Asset* asset, Status& status) {
  Utility::requireChangeable(target);
  Utility::initializeAsset(asset);
  return !DocumentMgr::get()
              ->copyAssetsToDocument({asset}, target, status, /*includeHidden*/ false,
                                     /*dropXAssetRefsOutsideCopy*/ false,
                                     /*copyBackReferenceLinks*/ false, nullptr)
              .empty();
}
}

TextCmdAssetMgtCopy::TextCmdAssetMgtCopy()
    : TextCommand(L"AssetMgt", L"Copy", L"<AssetName> <DocumentPath-From> [DocumentPath-To] Copy an asset", "%s%s") {}

TextCommandResult TextCmdAssetMgtCopy::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() != 2 && parameters.parameters() != 3)
    return {1, L"No asset name and document path specified on command line"};
  Document* const source = Utility::findOrOpenDocument(parameters[1]);
  // Without a third parameter the asset is copied within its own document.
  Document* const target = parameters.parameters() == 3 ? Utility::findOrOpenDocument(parameters[2]) : source;
  Asset* const asset = source->asset(parameters[0]);
  if (!asset) return {1, L"No asset found"};
  Status status;
  // The returned flag isn't needed here, because the status alone decides the result. The target
  // isn't saved.
  copyInto(target, asset, status);
  return Utility::resultOf(status);
}

TextCmdAssetMgtMove::TextCmdAssetMgtMove()
    : TextCommand(L"AssetMgt", L"Move", L"<AssetName> <DocumentPath-From> <DocumentPath-To> Move an asset", "%s%s%s") {}

TextCommandResult TextCmdAssetMgtMove::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() != 3) return {1, L"No asset name, document from/to paths specified on command line"};
  Document* const source = Utility::findOrOpenDocument(parameters[1]);
  Document* const target = Utility::findOrOpenDocument(parameters[2]);
  Asset* const asset = source->asset(parameters[0]);
  if (!asset) return {1, L"No asset found"};
  // Copy has no such checks on the source, but a move also takes the asset out of it.
  Utility::requireUnused(source);
  Utility::requireChangeable(source);
  Status status;
  // In this case nothing is copied, and erase() reports the reason.
  const bool cannotLeave = source->activeAsset() == asset || asset->lockCount() != 0;
  // The order of the operands matters: an asset that can't leave goes straight to erase() without
  // being copied. Otherwise the asset is erased only after a successful copy, so a failed copy
  // leaves it in the source.
  if (cannotLeave || copyInto(target, asset, status)) asset->erase(status);
  // After an error the source still has its asset, so it isn't marked as changed.
  if (!status.isError()) source->markDirty(/*newVersion*/ true);
  return Utility::resultOf(status);
}
}
