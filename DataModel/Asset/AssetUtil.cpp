#include "DataModel/Asset/AssetUtil.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetAdapter.h"
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Asset/AssetVelkorn.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Segment/Segment.h"

#include <algorithm>
#include <unordered_map>

namespace Qv {
namespace {
std::size_t reach(const Asset* asset) {
  std::vector<Asset*> refd;
  asset->refdAssets(refd, /*direct*/ false, /*includeSelf*/ false, /*skipAuxiliary*/ false);
  return refd.size();
}

// Depth first over the references among the given assets; each is done after all that it references.
class Sorter {
public:
  explicit Sorter(const std::vector<Asset*>& assets) {
    for (std::size_t i = 0; i < assets.size(); ++i) m_states[assets[i]] = {i, eNew};
    for (std::size_t i = 0; i < assets.size(); ++i)
      if (m_states[assets[i]].place == i) m_isAcyclic = m_isAcyclic && visit(assets[i]);  // a repeated one counts once
  }
  bool isAcyclic() const { return m_isAcyclic; }
  std::vector<Asset*> sorted() const { return {m_done.rbegin(), m_done.rend()}; }

private:
  enum EState { eNew, eActive, eDone };
  struct State {
    std::size_t place;
    EState state;
  };

  bool visit(Asset* asset) {
    if (m_states[asset].state != eNew) return m_states[asset].state == eDone;
    m_states[asset].state = eActive;
    std::vector<std::pair<std::size_t, Asset*>> targets;  // in the order of the input, whatever the set's order is
    for (const Asset* const refd : AssetDependencyMgr::get().refdAssetsAll(asset))
      if (const auto found = m_states.find(const_cast<Asset*>(refd)); found != m_states.end())
        targets.emplace_back(found->second.place, found->first);
    std::sort(targets.begin(), targets.end());
    for (const auto& [place, target] : targets)
      if (!visit(target)) return false;
    m_states[asset].state = eDone;
    m_done.push_back(asset);
    return true;
  }

  std::unordered_map<Asset*, State> m_states;
  std::vector<Asset*> m_done;
  bool m_isAcyclic = true;
};
}

bool AssetUtil::sortAssets(std::vector<Asset*>& assets) {
  const Sorter sorter(assets);
  if (sorter.isAcyclic()) assets = sorter.sorted();
  return sorter.isAcyclic();
}

bool AssetUtil::sortSegments(std::vector<Segment*>& segments) {
  std::vector<Asset*> assets;
  for (const Segment* const segment : segments)
    if (std::find(assets.begin(), assets.end(), segment->asset()) == assets.end()) assets.push_back(segment->asset());
  if (!sortAssets(assets)) return false;
  std::vector<Segment*> sorted;
  for (Asset* const asset : assets)
    for (Segment* const segment : asset->segmentsInOrder())
      if (std::find(segments.begin(), segments.end(), segment) != segments.end()) sorted.push_back(segment);
  segments = std::move(sorted);
  return true;
}

bool AssetUtil::assetSorter(const Asset* a, const Asset* b) {
  return a->document() == b->document() && reach(a) > reach(b);
}

// An asset reaches more than any asset that it references.
std::vector<Asset*> AssetUtil::sortedForClose(std::vector<Asset*> assets) {
  std::vector<std::pair<std::size_t, Asset*>> counted;
  for (Asset* const asset : assets) counted.emplace_back(reach(asset), asset);
  std::stable_sort(counted.begin(), counted.end(), [](const auto& a, const auto& b) { return a.first > b.first; });
  std::transform(counted.begin(), counted.end(), assets.begin(), [](const auto& entry) { return entry.second; });
  return assets;
}

bool AssetUtil::segmentSorter(const Segment* a, const Segment* b) {
  if (a->asset() != b->asset()) return assetSorter(a->asset(), b->asset());
  for (const Segment* const segment : a->asset()->segmentsInOrder()) {
    if (segment == a) return true;
    if (segment == b) return false;
  }
  return false;
}

unsigned AssetUtil::getCrossReferences(const Asset* asset, bool direct, std::set<Asset*>& targets) {
  unsigned count = 0;
  for (unsigned i = 0; asset && i < asset->refdAssets(); ++i) {
    Asset* const target = asset->refdAsset(i);
    if (!target || target->document() == asset->document()) continue;
    const bool isNew = targets.insert(target).second;
    count += 1 + (isNew && !direct ? getCrossReferences(target, false, targets) : 0);
  }
  return count;
}

bool AssetUtil::hasXAssetRef(const Asset* asset) {
  for (unsigned i = 0; asset && i < asset->refdAssets(); ++i)
    if (const Asset* const target = asset->refdAsset(i); target && target->document() != asset->document()) return true;
  return false;
}

bool AssetUtil::isUndone(const Asset* asset) { return asset && asset->undone(); }

bool AssetUtil::isValidAsset(const Asset* asset, bool inUseOnly) {
  return asset && DocumentMgr::get()->impl()->isAssetInMemory(asset) &&
         !(inUseOnly && (asset->undone() || asset->isMarkedForDelete()));
}

Asset* AssetUtil::sourceAsset(const Asset* asset) { return AssetVelkorn::sourceAsset(asset); }

std::vector<Asset*> AssetUtil::assetsInMemoryWithGuid(const boost::uuids::uuid& guid, bool inUseOnly) {
  std::vector<Asset*> assets;
  DocumentMgr::get()->getAssetsInMemory(assets, inUseOnly);
  std::erase_if(assets, [&](const Asset* asset) { return asset->guid() != guid; });
  return assets;
}

XAssetRef* AssetUtil::addAssetRef(Asset* asset, Asset* target, std::wstring& linkName, LinkMgmtType::ELinkType linkType,
                                  LinkMgmtType::EPathType pathType) {
  return asset->impl()->addAssetRef(target, linkName, linkType, pathType);
}

AssetVisitor::AssetVisitor(const Asset* root, bool includeRoot, bool recursive, std::function<bool(Asset*)> stop)
    : m_pRoot(root), m_bRecursive(recursive), m_stop(std::move(stop)) {
  visit(m_pRoot);
  if (includeRoot) m_referencedAssets.push_back(m_pRoot);
}

AssetVisitor::~AssetVisitor() = default;

void AssetVisitor::visit(const Asset* asset) {
  for (unsigned i = 0; i < asset->refdAssets(); ++i) {
    Asset* const target = asset->refdAsset(i);
    const auto isKnown = [&] {
      return std::find(m_referencedAssets.begin(), m_referencedAssets.end(), target) != m_referencedAssets.end();
    };
    if (!target || isKnown()) continue;
    if (m_bRecursive && !(m_stop && m_stop(target))) visit(target);
    if (!isKnown()) m_referencedAssets.push_back(target);
  }
}
}
