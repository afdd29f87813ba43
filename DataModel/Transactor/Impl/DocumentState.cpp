/*
 * Takes a snapshot of a document, finds the assets that one snapshot has and another lacks, and
 * carries the changes of migrators over into snapshots taken earlier. A DocumentMigration is built
 * from the states before and after the migrators ran. Its applyTo then appends the new assets to a
 * recorded state and makes the same change in both JSON trees. The trees are shared and constant,
 * so a change yields a new tree and other states keep theirs.
 */
#include "DataModel/Transactor/Impl/DocumentState.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/DocTransactorEntity.h"
#include "DataModel/Document/Impl/DocumentImpl.h"

#include <algorithm>
#include <unordered_set>

namespace Qv {
namespace {
bool contains(std::span<const AssetHandle> assets, const AssetHandle& asset) {
  return std::ranges::find(assets, asset) != assets.end();
}
}

// Members are initialized in the order of their declaration, so transactorEntity must stay
// declared before transactorAsset, which reads it.
DocumentState::DocumentState(const Document* document)
    : assets(document->impl()->assetList(/*hidden*/ false)),
      hiddenAssets(document->impl()->assetList(/*hidden*/ true)),
      activeAsset(document->activeAsset()),
      componentReferenceData(document->impl()->componentReferenceData()),
      properties(document->impl()->properties()),
      changeType(document->changeType()),
      changeStamp(document->impl()->changeStamp()),
      lastingChanges(document->impl()->lastingChanges()),
      composition(document->composition()),
      transactorEntity(document->impl()->docTransactorEntity()),
      transactorAsset(transactorEntity ? transactorEntity->asset() : nullptr),
      indirectLinks(LinkMgr::find(document) ? LinkMgr::find(document)->impl()->indirectLinks() : nullptr) {
  // For a changed document the version stays nil and the revisions stay empty, so they make no
  // difference when two such states are compared.
  if (changeType != EChangeType::eClean) return;
  version = document->impl()->currentVersion();
  for (Asset* const asset : document->impl()->collectAllAssets()) revisions.emplace_back(asset, asset->revisionGuid());
}

std::vector<Asset*> DocumentState::assetsNotIn(const DocumentState& other) const {
  std::vector<AssetHandle> own, others;
  AssetList::appendDifference(assets, other.assets, own, others);
  AssetList::appendDifference(hiddenAssets, other.hiddenAssets, own, others);
  // An asset that only moved between the visible and the hidden list is in both states, so it
  // doesn't count as missing.
  std::unordered_set<const Asset*> known;
  for (const AssetHandle& handle : others) known.insert(handle.get());
  std::vector<Asset*> missing;
  for (const AssetHandle& handle : own)
    if (Asset* const asset = handle.get(); asset && !known.contains(asset)) missing.push_back(asset);
  return missing;
}

DocumentMigration::DocumentMigration(const DocumentState& before, const DocumentState& after)
    : m_referenceData{before.componentReferenceData, after.componentReferenceData},
      m_properties{before.properties, after.properties} {
  for (Asset* const asset : after.assetsNotIn(before))
    (contains(after.assets.handles(), AssetHandle(asset)) ? m_newAssets : m_newHiddenAssets).emplace_back(asset);
}

void DocumentMigration::applyTo(DocumentState& state) const {
  for (const AssetHandle& asset : m_newAssets) state.assets.append(asset);
  for (const AssetHandle& asset : m_newHiddenAssets) state.hiddenAssets.append(asset);
  state.componentReferenceData = m_referenceData.madeIn(state.componentReferenceData);
  state.properties = m_properties.madeIn(state.properties);
  // A converted state no longer matches the file, so it can't remain clean. Other change types
  // stay as they are.
  if (state.changeType == EChangeType::eClean) state.changeType = EChangeType::eSmudge;
}

// Returns the tree with the change made in it: the members that were set or removed between `before` and `after`, or
// the items that were appended.
DocumentMigration::Tree DocumentMigration::TreeChange::madeIn(const Tree& tree) const {
  if (before == after) return tree;
  // Nothing else was edited in this state, so it can share the migrated tree.
  if (*tree == *before) return after;
  JSONNode result = *tree;
  if (JSONNode(*after).ref().isArray()) {
    // If `before` has 2 items and `after` has 3, only the item at index 2 is appended, whatever
    // number the tree has.
    for (unsigned i = before->arraySize(); i < after->arraySize(); ++i)
      result.push_back(JSONNode((*after)[i].stringify(false)));
  } else if (result.ref().isObject()) {
    for (unsigned i = 0; i < before->objectSize(); ++i)
      if (const std::string key = before->objectItem(i).name(); !after->exists(key)) result.remove(key);
    // Only members that the migrators changed are written, so other values of this state survive.
    // With before {a:1, b:2}, after {a:1, c:3} and a tree {a:9, b:2}, the result is {a:9, c:3}.
    for (unsigned i = 0; i < after->objectSize(); ++i) {
      const std::string key = after->objectItem(i).name(), text = after->objectItem(i).stringify(false);
      if (!before->exists(key) || (*before)[key].stringify(false) != text) result[key] = JSONNode(text);
    }
  }
  return std::make_shared<const JSONNode>(std::move(result));
}
}
