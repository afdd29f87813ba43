#include "DataModel/Asset/AssetUtil.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetAdapter.h"
#include "DataModel/Asset/AssetVelkorn.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/DocumentWalk.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Segment/Segment.h"

#include <algorithm>
#include <iterator>
#include <optional>
#include <unordered_map>
#include <unordered_set>
#include <utility>

namespace Qv {
namespace {
std::size_t reach(const Asset* asset) {
  std::vector<Asset*> refd;
  asset->refdAssets(refd, /*direct*/ false, /*includeSelf*/ false, /*skipAuxiliary*/ false);
  return refd.size();
}

bool leadsTo(LinkInfo& link, const Document* document) {
  if (link.toDocument() == document) return true;
  const std::wstring& path = document->absolutePath();
  if (link.status() == LinkMgmtType::ELinkStatus::eFullyResolved) return link.resolvedToPath() == path;
  if (!link.versionUrn().empty() && link.versionUrn() == document->url()) return true;
  return !path.empty() && link.resolvedToPath() == path;
}

// Returns the given assets and all assets below them. Each asset comes after those that it references. The result is
// empty when the references form a cycle. Each reference is read only once, since a worker may change it between two
// reads.
std::optional<std::vector<Asset*>> referencedFirst(const std::vector<Asset*>& assets) {
  std::unordered_set<const Asset*> visited;
  std::vector<Asset*> done;
  std::vector<std::pair<const Asset*, const Asset*>> references;
  for (Asset* const asset : assets)
    walkInto(asset, visited, done, [&](const Asset* source) {
      std::vector<Asset*> targets = source->impl()->targets();
      for (const Asset* const target : targets) references.emplace_back(source, target);
      return targets;
    });
  std::unordered_map<const Asset*, std::size_t> places;
  for (const Asset* const asset : done) places.emplace(asset, places.size());
  const bool isAcyclic = std::ranges::all_of(
      references, [&](const auto& reference) { return places[reference.second] < places[reference.first]; });
  return isAcyclic ? std::optional(std::move(done)) : std::nullopt;
}

void putInOrder(std::vector<Asset*>& assets, const std::vector<Asset*>& referencedFirst) {
  const std::unordered_set<const Asset*> wanted(assets.begin(), assets.end());
  assets.clear();
  std::copy_if(referencedFirst.rbegin(), referencedFirst.rend(), std::back_inserter(assets),
               [&](const Asset* asset) { return wanted.count(asset) != 0; });
}
}

bool AssetUtil::sortAssets(std::vector<Asset*>& assets) {
  const std::optional<std::vector<Asset*>> sorted = referencedFirst(assets);
  if (sorted) putInOrder(assets, *sorted);
  return sorted.has_value();
}

bool AssetUtil::sortSegments(std::vector<Segment*>& segments) {
  const std::unordered_set<const Segment*> wanted(segments.begin(), segments.end());
  std::unordered_set<const Asset*> seen;
  std::vector<Asset*> assets;
  for (const Segment* const segment : segments)
    if (seen.insert(segment->asset()).second) assets.push_back(segment->asset());
  if (!sortAssets(assets)) return false;
  std::vector<Segment*> sorted;
  for (Asset* const asset : assets)
    for (Segment* const segment : asset->segmentsInOrder())
      if (wanted.contains(segment)) sorted.push_back(segment);
  segments = std::move(sorted);
  return true;
}

bool AssetUtil::assetSorter(const Asset* a, const Asset* b) {
  if (a->document() == b->document()) return reach(a) > reach(b);
  const LinkMgr* const mgr = LinkMgr::find(a->document());
  if (!mgr) return false;
  for (const auto& [name, link] : mgr->allLinkInfos())
    if (link->linkType() != LinkMgmtType::ELinkType::eAuxiliary && leadsTo(*link, b->document())) return true;
  return false;
}

// Only references between the documents of the given assets count. Documents further down close later anyway.
std::vector<Asset*> AssetUtil::sortedForClose(std::vector<Asset*> assets) {
  if (assets.size() < 2) return assets;
  // Keeps the order of assets without references, since the result is reversed again.
  std::reverse(assets.begin(), assets.end());
  std::unordered_set<const Document*> documents;
  for (const Asset* const asset : assets) documents.insert(asset->document());
  std::unordered_set<const Asset*> visited;
  std::vector<Asset*> done;
  for (Asset* const asset : assets)
    walkInto(asset, visited, done, [&](const Asset* from) {
      return documents.contains(from->document()) ? from->impl()->targets() : std::vector<Asset*>();
    });
  putInOrder(assets, done);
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
  if (!asset) return 0;
  for (Asset* const target : asset->impl()->targets()) {
    if (target->document() == asset->document()) continue;
    const bool isNew = targets.insert(target).second;
    count += 1 + (isNew && !direct ? getCrossReferences(target, false, targets) : 0);
  }
  return count;
}

// If the asset references the target directly, the target can be edited through it. So the walk doesn't go below such
// an asset.
Asset* AssetUtil::getReadonlyXRefAsset(const Asset* asset, const Asset* target) {
  if (!asset || !target) return nullptr;
  Asset* found = nullptr;
  walkFrom(const_cast<Asset*>(asset), [&](Asset* current) {
    std::vector<Asset*> targets;
    if (found || current == target || !current->adapter()) return targets;
    targets = current->impl()->targets();
    const bool isReadonly = current->adapter()->xRefReadonly();
    if (isReadonly && !targets.empty() && current->isAssetRefd(target, /*directOnly*/ false)) found = current;
    if (isReadonly || current->isAssetRefd(target, /*directOnly*/ true)) targets.clear();
    return targets;
  });
  return found;
}

bool AssetUtil::isReadonlyXRefAsset(const Asset* asset, const Asset* target) {
  return getReadonlyXRefAsset(asset, target) != nullptr;
}

bool AssetUtil::hasXAssetRef(const Asset* asset) {
  return asset && std::ranges::any_of(asset->impl()->targets(),
                                      [&](const Asset* target) { return target->document() != asset->document(); });
}

bool AssetUtil::isUndone(const Asset* asset) { return asset && asset->undone(); }

bool AssetUtil::isValidAsset(const Asset* asset, bool inUseOnly) {
  return asset && DocumentMgr::get()->impl()->isAssetInMemory(asset) &&
         (!inUseOnly || asset->impl()->belongsToDocument());
}

Asset* AssetUtil::sourceAsset(const Asset* asset) { return AssetVelkorn::sourceAsset(asset); }

std::vector<Asset*> AssetUtil::assetsInMemoryWithGuid(const boost::uuids::uuid& guid, bool inUseOnly) {
  std::vector<Asset*> assets;
  DocumentMgr::get()->getAssetsInMemory(assets, inUseOnly);
  std::erase_if(assets, [&](const Asset* asset) { return asset->guid() != guid; });
  return assets;
}

XAssetRef* AssetUtil::addAssetRef(Asset* asset, const std::wstring& targetDocumentPath, const std::wstring& linkName,
                                  const boost::uuids::uuid& targetAsset, const boost::uuids::uuid& savedTargetRevision,
                                  const std::wstring& versionUrn, unsigned useCount, LinkMgmtType::ELinkType linkType,
                                  LinkMgmtType::EPathType pathType, LinkMgmtType::ELinkStatus linkStatus,
                                  const boost::uuids::uuid& savedPhysicalChange) {
  return asset->impl()->addUnresolvedAssetRef(versionUrn, linkName, targetAsset, savedTargetRevision,
                                              targetDocumentPath, useCount, linkType, pathType, linkStatus,
                                              savedPhysicalChange);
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

void AssetVisitor::visit(const Asset* root) {
  const std::vector<Asset*> done = walkFrom(const_cast<Asset*>(root), [&](Asset* asset) {
    const bool isEnd = asset != root && (!m_bRecursive || (m_stop && m_stop(asset)));
    return isEnd ? std::vector<Asset*>() : asset->impl()->targets();
  });
  m_referencedAssets.assign(done.begin(), done.end() - 1);
}
}
