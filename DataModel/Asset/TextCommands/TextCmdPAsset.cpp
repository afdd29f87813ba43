/*
 * Lets scripts query and change assets through text commands. A command passes its group, name and
 * help text to the base class when it is built, and does its work in onExecute(). Commands that
 * read or change the data of an existing asset find it through assetOf(), which turns a failed
 * lookup into an exception, while the refusals that a command detects itself come back as a result
 * with code 1. The commands that list entities go one step further, through designSegmentOf(). The
 * current asset isn't stored here but behind CommandHandles, so a script that changes it affects
 * later commands that are called without a handle.
 */
#include "DataModel/Asset/TextCommands/TextCmdPAsset.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetAdapter.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/CommandHandles.h"
#include "DataModel/Utility/PropertyReport.h"
#include "DataModel/Utility/TextCommandUtility.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityRefConvertor.h"

namespace Qv {
Asset* getAssetFromParameters(const TextCommandParameters& parameters, unsigned index, std::wstring* error) {
  std::wstring ignored;
  // Binding to a local string lets the code below write a reason without testing `error` for null
  // each time.
  std::wstring& reason = error ? *error : ignored;
  // An index past the end means that the script left the asset out. SetProperties with only its
  // JSON has one parameter, so index 1 leads here.
  if (index >= parameters.parameters()) return Utility::getActiveAsset(reason);
  Asset* const asset = CommandHandles<Asset>::find(parameters[index]);
  // Only the exact text "0" gets the first message; an unknown handle such as "17" gets the
  // second.
  if (!asset)
    reason = parameters[index] == L"0" ? L"Invalid assetID specified" : L"No asset found for the specified assetID";
  return asset;
}

namespace {
// Throws instead of returning null, so that callers can use the result without a check. The reason
// for the failure becomes the text of the exception.
Asset* assetOf(const TextCommandParameters& parameters, unsigned index) {
  std::wstring error;
  Asset* const asset = getAssetFromParameters(parameters, index, &error);
  if (!asset) throw Exception(error);
  return asset;
}

// Reads the handle from parameter 0, so the commands built on this take the asset as their first
// parameter. The result is never null.
const Segment* designSegmentOf(const TextCommandParameters& parameters) {
  Asset* const asset = assetOf(parameters, 0);
  Utility::initializeAsset(asset);
  // An asset with an adapter is asked through the adapter alone. If that has no design segment,
  // there is no fallback to the asset's own segment and the command fails.
  const Segment* const design =
      asset->adapter() ? asset->adapter()->designSegment() : asset->segment(SegmentType::eDesign);
  if (!design) throw Exception(L"Design segment does not exist!");
  return design;
}

// Applies the properties that change the asset itself. The result is the number of changes.
unsigned setNameAndVisibility(Asset* asset, const JSONNode& properties) {
  unsigned changed = 0;
  // A name equal to the present one is skipped, so that it neither counts nor marks the asset as
  // changed.
  if (std::wstring name; properties["name"].get(name) && name != asset->name()) {
    Status ignored;  // the returned number shows the caller that this failed
    if (asset->rename(ignored, name)) ++changed;
  }
  // This works in one direction only: a request for false has no effect. Making a hidden asset
  // visible also marks its parent as changed.
  if (bool isVisible = false; properties["isVisible"].get(isVisible) && isVisible && !asset->isVisible()) {
    Utility::markChanged(asset->parentAsset());
    asset->makeVisible();
    ++changed;
  }
  // One mark covers both changes, and a call without effect leaves the asset unmarked.
  if (changed != 0) Utility::markChanged(asset);
  return changed;
}

// Sets or clears the marks of a change. Returns how many of the requested marks were changed by this command. A mark
// also counts if other properties have caused it.
unsigned setMarks(Asset* asset, const JSONNode& properties, bool wasDirty) {
  unsigned changed = 0;
  if (bool dirty = false; properties["isDirty"].get(dirty)) {
    if (dirty && !asset->isDirty(/*askAdapter*/ false)) asset->markDirty(/*newRevision*/ true);
    if (!dirty && asset->isDirty(/*askAdapter*/ false)) asset->clearChange();
    // The comparison uses the state before any property was applied. If a clean asset is renamed
    // and isDirty is true, the rename may already have set the mark, yet it counts, since true
    // differs from the old false. With isDirty false, the mark is cleared again but doesn't count,
    // since the asset was clean before.
    if (dirty != wasDirty && dirty == asset->isDirty(/*askAdapter*/ false)) ++changed;
  }
  // clearChange() serves both marks, so the order matters: this part sees the smudge as the
  // isDirty part has left it.
  if (bool smudged = false; properties["isSmudged"].get(smudged) && smudged != asset->isSmudge()) {
    if (smudged)
      asset->markSmudge();
    else
      asset->clearChange();
    if (smudged == asset->isSmudge()) ++changed;
  }
  return changed;
}
}

TextCommandSubjectAreaPAsset::TextCommandSubjectAreaPAsset()
    : TextCommandSubjectArea(L"PAsset", L"Commands that manipulate assets or their data", true) {}

TextCmdPAssetGetCurrent::TextCmdPAssetGetCurrent()
    : TextCommand(L"PAsset", L"GetCurrent", L"Returns a SessionWideID for the current asset") {}

TextCommandResult TextCmdPAssetGetCurrent::onExecute(const TextCommandParameters&) {
  return CommandHandles<Asset>::getCurrent();
}

TextCmdPAssetSetCurrent::TextCmdPAssetSetCurrent()
    : TextCommand(L"PAsset", L"SetCurrent",
                  L"<SessionWideID> Sets an asset as the current asset and returns the previously active one (so you "
                  L"can restore it if it is non zero") {}

TextCommandResult TextCmdPAssetSetCurrent::onExecute(const TextCommandParameters& parameters) {
  return CommandHandles<Asset>::setCurrent(parameters);
}

TextCmdPAssetClearCurrent::TextCmdPAssetClearCurrent()
    : TextCommand(
          L"PAsset", L"ClearCurrent",
          L"Clears the current asset and returns the previously active one (so you can restore it if it is non zero") {}

TextCommandResult TextCmdPAssetClearCurrent::onExecute(const TextCommandParameters&) {
  return CommandHandles<Asset>::clearCurrent();
}

TextCmdPAssetCreate::TextCmdPAssetCreate()
    : TextCommand(L"PAsset", L"Create", L"<asset_type> Create an asset matching given type") {}

TextCommandResult TextCmdPAssetCreate::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"No asset type specified as parameter"};
  const AssetType* const type = AssetSDK::bestAssetType(ToHString(parameters[0]));
  if (!type) return {1, L"Invalid asset type identifier specified as parameter; see AssetMgt.AssetTypes for more info"};
  Document* const document = CommandHandles<Document>::current();
  if (!document) return {1, L"No document is Open"};
  // This has to come before Asset::create(), which already changes the document.
  Utility::requireChangeable(document);
  const Asset* const asset = Asset::create(document, document->uniqueAssetName(type->name()), type);
  if (!asset) return {1, L"Failed in creating Asset!"};
  // Only a successful creation gets here, so a failed one leaves the document unmarked.
  document->markDirty(/*newVersion*/ true);
  return {0, std::to_wstring(asset->sessionWideID())};
}

TextCmdPAssetProperties::TextCmdPAssetProperties()
    : TextCommand(L"PAsset", L"Properties",
                  L"[sessionWideId] [/limited {/propertyKeys}] get the properties of the asset with sessionWideId or "
                  L"the active one") {}

TextCommandResult TextCmdPAssetProperties::onExecute(const TextCommandParameters& parameters) {
  const Asset* const asset = assetOf(parameters, 0);
  // The segments are listed by id in index order. An asset without segments reports an empty list,
  // not a missing entry.
  JSONNode segments("[]");
  for (unsigned i = 0; i < asset->segments(); ++i) segments.push_back(asset->segment(i)->sessionWideID());
  PropertyReport report(parameters);
  report.add("sessionWideID", asset->sessionWideID());
  // The same id is reported again as "document" below. Scripts may read either key, so the two
  // have to stay equal.
  report.add("documentSessionWideID", asset->document()->sessionWideID());
  report.add("name", asset->name());
  report.add("isDirty", asset->isDirty(/*askAdapter*/ false));
  report.add("isSmudged", asset->isSmudge());
  report.add("type", asset->assetTypeIdentifier());
  report.add("isVisible", asset->isVisible());
  report.add("document", asset->document()->sessionWideID());
  report.add("segments", segments);
  return report.result();
}

TextCmdPAssetSetProperties::TextCmdPAssetSetProperties()
    : TextCommand(
          L"PAsset", L"SetProperties",
          L"<properties: JSON> [sessionWideID] set the properties of the asset with sessionWideId or the active one") {}

TextCommandResult TextCmdPAssetSetProperties::onExecute(const TextCommandParameters& parameters) {
  const JSONNode properties = Utility::propertiesOf(parameters);
  // The JSON takes position 0, so the handle comes second here, unlike in the other commands.
  Asset* const asset = assetOf(parameters, 1);
  // Finding the asset isn't enough: a deleted one is refused before its document is used or a
  // property is applied.
  if (!AssetUtil::isValidAsset(asset, /*inUseOnly*/ true)) return {1, L"The asset has been deleted"};
  Utility::requireChangeable(asset->document());
  // This must be read before setNameAndVisibility(), which may mark the asset itself; setMarks()
  // needs the earlier state for its count.
  const bool wasDirty = asset->isDirty(/*askAdapter*/ false);
  unsigned changed = setNameAndVisibility(asset, properties);
  // The marks come last, so that an explicit request wins over the mark that a rename leaves
  // behind.
  changed += setMarks(asset, properties, wasDirty);
  // The code is 0 even when nothing has changed. A script notices a failed rename only by
  // comparing this number with what it asked for.
  return {0, std::to_wstring(changed)};
}

TextCmdPAssetEntityIds::TextCmdPAssetEntityIds()
    : TextCommand(L"PAsset", L"EntityIds", L"Gets a list of the entityIds for the active asset using JSON") {}

// A handle as parameter 0 works here too, since designSegmentOf() reads it; without one the
// current asset is used.
TextCommandResult TextCmdPAssetEntityIds::onExecute(const TextCommandParameters& parameters) {
  std::vector<StrongRef<Entity>> entities;
  designSegmentOf(parameters)->entities(entities);
  return {0, ToIString(EntityRefConvertor::EntityRefsToJSON(entities))};
}

TextCmdPAssetRootIds::TextCmdPAssetRootIds()
    : TextCommand(L"PAsset", L"RootIds", L"Gets a list of the root ids for the active asset") {}

// Gives the ids of the roots as plain strings, whereas Roots gives references to the entities.
// Without roots the list is empty.
TextCommandResult TextCmdPAssetRootIds::onExecute(const TextCommandParameters& parameters) {
  std::vector<std::string> names;
  designSegmentOf(parameters)->rootEntityIds(names);
  JSONNode list("[]");
  for (const std::string& name : names) list.push_back(name);
  return {0, ToIString(list.stringify(/*indented*/ false))};
}

TextCmdPAssetRoots::TextCmdPAssetRoots()
    : TextCommand(L"PAsset", L"Roots", L"Gets a list of the root entities for the active asset") {}

TextCommandResult TextCmdPAssetRoots::onExecute(const TextCommandParameters& parameters) {
  std::vector<StrongRef<Entity>> roots;
  designSegmentOf(parameters)->rootEntities(roots);
  return {0, ToIString(EntityRefConvertor::EntityRefsToJSON(roots))};
}
}
