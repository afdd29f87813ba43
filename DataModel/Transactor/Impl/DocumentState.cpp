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

bool isHandleOf(const AssetHandle& handle, Asset* asset) { return handle == AssetHandle(asset); }

// Appends what the lists have between the parts at which they are alike. Most steps change one asset or none.
void appendDifference(const AssetList& a, const AssetList& b, std::vector<AssetHandle>& onlyA,
                      std::vector<AssetHandle>& onlyB) {
  if (a == b) return;
  const std::span<const AssetHandle> allA = a.handles(), allB = b.handles();
  const auto [firstA, firstB] = std::ranges::mismatch(allA, allB);
  auto lastA = allA.end(), lastB = allB.end();
  while (lastA != firstA && lastB != firstB && *std::prev(lastA) == *std::prev(lastB)) --lastA, --lastB;
  onlyA.insert(onlyA.end(), firstA, lastA);
  onlyB.insert(onlyB.end(), firstB, lastB);
}
}

AssetList::AssetList(const std::vector<Asset*>& assets, std::uint64_t stamp, const AssetList* former)
    : m_handles(former ? former->m_handles : std::make_shared<std::vector<AssetHandle>>()),
      m_size(assets.size()),
      m_stamp(stamp) {
  if (former && former->m_stamp == stamp) return;
  const auto [known, asset] = std::ranges::mismatch(*m_handles, assets, isHandleOf);
  if (known != m_handles->end() && asset != assets.end()) m_handles = std::make_shared<std::vector<AssetHandle>>();
  for (std::size_t i = m_handles->size(); i < m_size; ++i) m_handles->emplace_back(assets[i]);
}

bool AssetList::names(const std::vector<Asset*>& assets, std::uint64_t stamp) const {
  return m_stamp == stamp || std::ranges::equal(handles(), assets, isHandleOf);
}

std::vector<Asset*> AssetList::open() const {
  std::vector<Asset*> open;
  for (const AssetHandle& handle : handles())
    if (Asset* const asset = handle.get()) open.push_back(asset);
  return open;
}

void AssetList::append(const std::vector<AssetHandle>& assets) {
  if (assets.empty()) return;
  m_handles = std::make_shared<std::vector<AssetHandle>>(handles().begin(), handles().end());
  m_handles->insert(m_handles->end(), assets.begin(), assets.end());
  m_size = m_handles->size();
  m_stamp = 0;
}

DocumentState::DocumentState(const Document* document, const DocumentState* former)
    : assets(document->impl()->assets(), document->impl()->assetsStamp(), former ? &former->assets : nullptr),
      hiddenAssets(document->impl()->hiddenAssets(), document->impl()->assetsStamp(),
                   former ? &former->hiddenAssets : nullptr),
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
  if (changeType != EChangeType::eClean) return;
  version = document->impl()->currentVersion();
  for (Asset* const asset : document->impl()->collectAllAssets()) revisions.emplace_back(asset, asset->revisionGuid());
}

std::vector<Asset*> DocumentState::assetsNotIn(const DocumentState& other) const {
  std::vector<AssetHandle> own, others;
  appendDifference(assets, other.assets, own, others);
  appendDifference(hiddenAssets, other.hiddenAssets, own, others);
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
  state.assets.append(m_newAssets);
  state.hiddenAssets.append(m_newHiddenAssets);
  state.componentReferenceData = m_referenceData.madeIn(state.componentReferenceData);
  state.properties = m_properties.madeIn(state.properties);
  if (state.changeType == EChangeType::eClean) state.changeType = EChangeType::eSmudge;
}

// The tree with the members that were set or removed between before and after, or with the items that were appended.
DocumentMigration::Tree DocumentMigration::TreeChange::madeIn(const Tree& tree) const {
  if (before == after) return tree;
  if (*tree == *before) return after;
  JSONNode result = *tree;
  if (JSONNode(*after).ref().isArray()) {
    for (unsigned i = before->arraySize(); i < after->arraySize(); ++i)
      result.push_back(JSONNode((*after)[i].stringify(false)));
  } else if (result.ref().isObject()) {
    for (unsigned i = 0; i < before->objectSize(); ++i)
      if (const std::string key = before->objectItem(i).name(); !after->exists(key)) result.remove(key);
    for (unsigned i = 0; i < after->objectSize(); ++i) {
      const std::string key = after->objectItem(i).name(), text = after->objectItem(i).stringify(false);
      if (!before->exists(key) || (*before)[key].stringify(false) != text) result[key] = JSONNode(text);
    }
  }
  return std::make_shared<const JSONNode>(std::move(result));
}
}
