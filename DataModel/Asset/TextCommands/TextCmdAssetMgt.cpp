/*
 * Text commands that create, delete, rename and unhide assets, close unreferenced ones, list the
 * asset types and switch migrations on or off. Each command checks its parameters, finds the
 * document and the asset or type, makes the change and returns a code with a text: 0 for success,
 * 1 for a refusal. The shared helpers may throw an Exception instead of returning a result.
 * Changed assets are marked dirty, but only Delete, and Rename with its flag, also save the
 * document.
 */
#include "DataModel/Asset/TextCommands/TextCmdAssetMgt.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Utility/Lock.h"
#include "DataModel/Utility/TextCommandUtility.h"
#include "Platform/Base/SoftwareVersion.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TestFiles.h"

namespace Qv {
namespace {
// The document at the path in parameter 1, or the latest document without a path. Null when there is none.
Document* documentOfAsset(const TextCommandParameters& parameters) {
  // A failure to find or open the document becomes null here, so that the calling command can
  // answer with its own message.
  try {
    return parameters[1].empty() ? Utility::getLatestDocument() : Utility::findOrOpenDocument(parameters[1]);
  } catch (const Exception&) {
    return nullptr;
  }
}

// Throws an exception with the reason when the document could not be saved.
void saveOrThrow(Document* document) {
  // This check comes before the save, so a document without a path never gets as far as save().
  if (document->path().empty()) throw Exception(L"You need to specify a path to save the document to.");
  Status status;
  // A failed save with a status that is still ok means that the save was cancelled. Otherwise the
  // status holds the reason.
  if (!document->save(status, nullptr)) throw Exception(status.isOk() ? L"The save was cancelled" : status.toString());
}

// Checks the parameters that both migration commands share and returns the type. It never returns
// null, since each failure throws. The version is parsed only to validate it: the three numbers
// are dropped, and the callers pass on the text itself.
AssetType* typeForMigration(const TextCommandParameters& parameters) {
  if (parameters.parameters() != 2) throw Exception(L"No asset type or software version specified on command line");
  AssetType* const type = AssetTypeMgr::get()->bestAssetType(ToHString(parameters[0]));
  if (!type) throw Exception(L"Invalidate asset type name!");
  unsigned majorNumber = 0, minorNumber = 0, buildNumber = 0;
  if (!SoftwareVersion::parseVersionString(ToHString(parameters[1]), majorNumber, minorNumber, buildNumber))
    throw Exception(L"Invalidate software version!");
  return type;
}

// An asset that is already dirty is left alone, so that a further change doesn't ask for another
// new revision. The adapter isn't asked here, so only the asset's own state counts.
void markDirty(Asset* asset) {
  if (!asset->isDirty(/*askAdapter*/ false)) asset->markDirty(/*newRevision*/ true);
}

// The parent's name is the fourth parameter and counts only when there are exactly four. With
// three parameters the active asset becomes the parent. A name that fits both a visible and a
// hidden asset gives the visible one. The result is null when the name is unknown or no asset is
// active, and callers must check for that.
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
  Document* const document = Utility::findOrOpenDocument(parameters[0]);
  Utility::requireChangeable(document);
  AssetType* const type = AssetTypeMgr::get()->assetType(ToHString(parameters[1]));
  if (!type) return {1, L"Invalid asset type id specified"};
  const bool named = !parameters[2].empty();
  if (named && document->asset(parameters[2])) return {1, L"Asset name is already in use"};
  if (named && !Asset::isValidName(parameters[2])) return {1, L"Invalid asset name specified"};
  // Without a name, the document derives a unique one from the name of the type. So the checks
  // above are needed only for a name that the user gave.
  const std::wstring name = named ? parameters[2] : document->uniqueAssetName(type->name());

  Asset* asset = nullptr;
  if (parameters.hasFlag(L"Hidden")) {
    Asset* const parent = parentFor(document, parameters);
    if (!parent) return {1, L"Creation of a hidden asset needs a parent asset"};
    asset = Asset::createHidden(document, parent, name, type, nullptr);
    // The parent counts as changed too, but only once the hidden asset really exists.
    if (asset) markDirty(parent);
  } else {
    asset = Asset::create(document, name, type);
  }
  if (!asset) return {1, L"Failed to create asset"};
  markDirty(asset);
  return {0, L""};
}

TextCmdAssetMgtDelete::TextCmdAssetMgtDelete()
    : TextCommand(L"AssetMgt", L"Delete",
                  L"<AssetName> [DocumentPath] Delete the specified asset from the last/specified document, and save "
                  L"the document",
                  "%s") {}

TextCommandResult TextCmdAssetMgtDelete::onExecute(const TextCommandParameters& parameters) {
  Document* const document = documentOfAsset(parameters);
  if (!document) return {1, L"No document found"};
  Asset* const asset = document->asset(parameters[0]);
  if (!asset) return {1, L"No asset found"};
  // All the conditions are checked before erase(), so that a refused command leaves the document
  // as it was.
  Utility::requireUnused(document);
  Utility::requireChangeable(document);
  // saveOrThrow() checks the path as well, but by then the asset would already be gone from the
  // document.
  if (document->path().empty()) return {1, L"You need to specify a path to save the document to."};
  Status status;
  asset->erase(status);
  if (!status.isOk()) return Utility::resultOf(status);
  // The erased asset can no longer carry the change, so the document itself is marked before it is
  // saved.
  document->markDirty(/*newVersion*/ true);
  saveOrThrow(document);
  return {0, L"Deleted Asset: " + parameters[0] + L" from Document: " + document->path()};
}

TextCmdAssetMgtRename::TextCmdAssetMgtRename()
    : TextCommand(
          L"AssetMgt", L"Rename",
          L"<AssetName> <DocumentPath> <AssetNewName> [/save] [PathToSave] Rename an asset and save it in optional",
          "%s%s%s") {}

TextCommandResult TextCmdAssetMgtRename::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() < 3) return {1, L"No asset old/new names and document path specified on command line"};
  Document* const document = Utility::findOrOpenDocument(parameters[1]);
  Utility::requireChangeable(document);
  // The fourth parameter matters only when a document that isn't on disk yet is to be saved. For a
  // document on disk, the flag saves it to its present path and a given fourth parameter is
  // ignored.
  const bool needsPath = parameters.hasFlag(L"save") && !document->isOnDisk();
  // Tested before the rename, so that a missing path changes nothing.
  if (needsPath && parameters[3].empty()) return {1, L"You need to specify a path to save the document to."};
  Asset* const asset = document->asset(parameters[0]);
  if (!asset) return {1, L"The specific asset name can not be found in that document."};
  Status status;
  if (!asset->rename(status, parameters[2])) return {1, status.toString()};
  markDirty(asset);
  // The new path must be set before the save, since saveOrThrow() refuses a document without one.
  // When the path is refused, the command ends here, with the asset already renamed in memory.
  if (needsPath && !document->path(TestScratchFile(parameters[3], /*startClean*/ false, false)))
    return {1, L"A document has same path, you need to modify the path."};
  if (parameters.hasFlag(L"save")) saveOrThrow(document);
  return Utility::resultOf(status);
}

TextCmdAssetMgtUnhidden::TextCmdAssetMgtUnhidden()
    : TextCommand(L"AssetMgt", L"Unhidden",
                  L"<AssetName> [DocumentPath] Set specific hidden asset visible from the last/specified document for "
                  L"test purpose") {}

TextCommandResult TextCmdAssetMgtUnhidden::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"No specific asset name error"};
  const Document* const document = documentOfAsset(parameters);
  // documentOfAsset() returns null both when no document is open and when the given one can't be
  // opened. The path parameter tells the two cases apart.
  if (!document) return {1, parameters[1].empty() ? L"No opened document error" : L"No document found error"};
  Utility::requireChangeable(document);
  Asset* const asset = document->hiddenAsset(parameters[0]);
  if (!asset) return {1, L"No hidden asset found error"};
  if (asset->isVisible()) return {1, L"This asset is already visible"};
  if (!asset->parentAsset()) return {1, L"Parent asset of this hidden asset is NULL error"};
  // The parent is used before makeVisible(), so this step doesn't depend on whether the asset
  // keeps its parent afterwards.
  markDirty(asset->parentAsset());
  asset->makeVisible();
  markDirty(asset);
  return {0, L"Set Asset " + parameters[0] + L" visible successfully"};
}

TextCmdAssetMgtCloseUnreferencedAssets::TextCmdAssetMgtCloseUnreferencedAssets()
    : TextCommand(L"AssetMgt", L"CloseUnreferencedAssets", L"Close all unreferenced assets") {}

TextCommandResult TextCmdAssetMgtCloseUnreferencedAssets::onExecute(const TextCommandParameters&) {
  Utility::requireAllUnused();
  std::vector<Asset*> assets;
  DocumentMgr::get()->getAssetsInMemory(assets, /*onlyLive*/ true);
  // Assets that the user works on must stay open, although no other asset references them.
  std::vector<Lock<Asset>> inUse;
  // The test for changes asks the adapter too, unlike markDirty() above, so changes that only the
  // adapter knows of also keep an asset open.
  for (Asset* const asset : assets)
    if (asset == asset->document()->activeAsset() || asset->isDirty(/*askAdapter*/ true)) inUse.emplace_back(asset);
  // The locks must still be held during this call. They are released when the vector goes out of
  // scope at the end of the method.
  const unsigned closed = DocumentMgr::get()->closeUnreferencedAssets();
  // The plural is used from two assets on, so a count of 0 gets the singular text, like 1.
  return {0, formatText(closed > 1 ? L"There %1% unreferenced assets are closed from memory."
                                   : L"There %1% unreferenced asset is closed from memory.",
                        closed)};
}

TextCmdAssetMgtAssetTypes::TextCmdAssetMgtAssetTypes()
    : TextCommand(L"AssetMgt", L"AssetTypes", L"Lists the asset types") {}

TextCommandResult TextCmdAssetMgtAssetTypes::onExecute(const TextCommandParameters&) {
  // Each type gives one line that ends in a carriage return and a line feed. Without types the
  // text is empty and the command still succeeds.
  std::wstring text;
  for (unsigned i = 0; i < AssetTypeMgr::get()->assetTypes(); ++i)
    text += AssetTypeMgr::get()->assetType(i)->toString() + L"\r\n";
  return {0, text};
}

TextCmdAssetMgtallowMigration::TextCmdAssetMgtallowMigration()
    : TextCommand(L"AssetMgt", L"allowMigration",
                  L"<AssetType> <SoftwareVersion> allow a specific version of asset type migration in current session",
                  "%s%s") {}

TextCommandResult TextCmdAssetMgtallowMigration::onExecute(const TextCommandParameters& parameters) {
  // A wrong type name or version throws before anything is allowed.
  typeForMigration(parameters)->allowMigration(ToHString(parameters[1]));
  return {};
}

TextCmdAssetMgtdisallowMigration::TextCmdAssetMgtdisallowMigration()
    : TextCommand(
          L"AssetMgt", L"disallowMigration",
          L"<AssetType> <SoftwareVersion> disallow a specific version of asset type migration in current session",
          "%s%s") {}

TextCommandResult TextCmdAssetMgtdisallowMigration::onExecute(const TextCommandParameters& parameters) {
  typeForMigration(parameters)->disallowMigration(ToHString(parameters[1]));
  return {};
}
}
