#include "DataModel/Asset/TextCommands/TextCmdAssetMgt.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetSubType.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "Platform/Base/Text.h"

namespace Qv {
namespace {
// Opened when it isn't open yet; null with a status that says why.
Document* findDocument(const std::wstring& path, Status& status) {
  Document* document = DocumentMgr::get()->bestDocument(path);
  if (!document) document = DocumentMgr::get()->open(path, status, nullptr);
  return status.isOk() ? document : nullptr;
}

void markDirty(Asset* asset) {
  if (!asset->isDirty(/*askAdapter*/ false)) asset->markDirty(/*newRevision*/ true);
}

Asset* parentFor(const Document* document, const TextCommandParameters& parameters) {
  if (parameters.parameters() != 4) return document->activeAsset();
  Asset* const visible = document->asset(parameters[3]);
  return visible ? visible : document->hiddenAsset(parameters[3]);
}
}

TextCmdAssetMgtCreate::TextCmdAssetMgtCreate()
    : TextCommand(L"AssetMgt", L"Create",
                  L"<DocumentPath> <AssetTypeId> [<AssetName>] [<ParentAssetName>] [/Hidden] Create an asset in a "
                  L"document") {}

TextCommandResult TextCmdAssetMgtCreate::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() < 2) return {1, L"No document path and asset type id specified"};
  Status status;
  Document* const document = findDocument(parameters[0], status);
  if (!document) return {1, status.toString()};
  AssetType* const type = AssetTypeMgr::get()->assetType(ToHString(parameters[1]));
  if (!type) return {1, L"Invalid asset type id specified"};
  const bool named = parameters.parameters() > 2;
  if (named && document->asset(parameters[2])) return {1, L"Asset name is already in use"};
  if (named && !Asset::isValidName(parameters[2])) return {1, L"Invalid asset name specified"};
  const std::wstring name = named ? parameters[2] : document->uniqueAssetName(type->name());

  Asset* asset = nullptr;
  if (parameters.hasFlag(L"Hidden")) {
    Asset* const parent = parentFor(document, parameters);
    if (!parent) return {1, L"Creation of a hidden asset needs a parent asset"};
    asset = Asset::createHidden(document, parent, name, type, nullptr);
    if (asset) markDirty(parent);
  } else {
    asset = Asset::create(document, name, type, nullptr, AssetSubTypeMgr::get().defaultSubType());
  }
  if (!asset) return {1, L"Failed to create asset"};
  markDirty(asset);
  return {0, L""};
}
}
