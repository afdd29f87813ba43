/*
 * Keeps the graph of references between assets, with a use count on each edge, and answers which
 * assets and documents lead to which. Each edge is stored in both directions, and again between
 * the documents of the two assets. A change updates all four maps under the writer lock, and
 * queries read them under the reader lock. Direct questions read a single entry, while indirect
 * ones walk the asset edges and, if need be, turn the assets found into documents.
 */
#include "DataModel/Asset/AssetDependencyMgr.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"

namespace Qv {
namespace {
// Returns all assets that can be reached from the given ones along the edges. A given asset is in the result only when
// an edge leads to it.
template <class Edges>
AssetDependencyMgr::Assets walk(const Edges& edges, std::vector<const Asset*> toVisit) {
  // This is also the visited mark: an asset is queued only when it is first inserted, so the walk
  // ends even if the edges form a cycle.
  AssetDependencyMgr::Assets reached;
  while (!toVisit.empty()) {
    const auto found = edges.find(toVisit.back());
    toVisit.pop_back();
    if (found == edges.end()) continue;
    for (const auto& [next, count] : found->second)
      if (reached.insert(next).second) toVisit.push_back(next);
  }
  return reached;
}

template <class Edges, class Node>
std::unordered_set<const Node*> step(const Edges& edges, const Node* from) {
  std::unordered_set<const Node*> next;
  if (const auto found = edges.find(from); found != edges.end())
    for (const auto& [node, count] : found->second) next.insert(node);
  return next;
}

template <class Edges, class Node>
void changeEdge(Edges& edges, const Node* from, const Node* to, int by) {
  auto& targets = edges[from];
  // Two uses of one target count 1, then 2. The first removal leaves 1 and the edge stays; the
  // second gives 0 and erases it, and an empty entry goes too. The queries rely on this, since
  // they take the mere presence of a key as an edge.
  if ((targets[to] += by) == 0) targets.erase(to);
  if (targets.empty()) edges.erase(from);
}

std::vector<const Asset*> allAssetsOf(const Document* document) {
  const auto assets = document->impl()->ask([](const DocumentImpl& one) { return one.collectAllAssets(); });
  return {assets.begin(), assets.end()};
}

// Deleted and undone assets count too: they may come back, and so they keep their references.
std::vector<const Asset*> allTargetsIn(const Document* document) {
  std::vector<const Asset*> assets = allAssetsOf(document);
  const auto& detached = document->impl()->detachedAssets();
  assets.insert(assets.end(), detached.begin(), detached.end());
  return assets;
}

AssetDependencyMgr::Documents documentsOf(const AssetDependencyMgr::Assets& assets) {
  AssetDependencyMgr::Documents documents;
  for (const Asset* const asset : assets) documents.insert(asset->document());
  return documents;
}
}

AssetDependencyMgr& AssetDependencyMgr::get() {
  static AssetDependencyMgr mgr;
  return mgr;
}

// Changes the edge between two assets, and the edge between their documents with it.
void AssetDependencyMgr::change(const Asset* reffing, const Asset* refd, int by) {
  changeEdge(m_assetToRefdAssets, reffing, refd, by);
  changeEdge(m_assetToReffingAssets, refd, reffing, by);
  // A document edge counts the asset edges below it. If two assets of D each reference an asset of
  // E, the edge from D to E has count 2 and outlives the first removal. A reference inside one
  // document gives that document an edge to itself. An asset must have the same document at the
  // removal as at the addition, or the counts no longer match.
  changeEdge(m_documentToRefdDocuments, reffing->document(), refd->document(), by);
  changeEdge(m_documentToReffingDocuments, refd->document(), reffing->document(), by);
  // One edge can alter the answer for many assets, so the whole cache goes. The writer lock keeps
  // readers out, so m_reachedLock isn't needed here.
  m_reached.clear();
}

void AssetDependencyMgr::addDependency(const Asset* reffing, const Asset* refd) {
  ScopedLock lock(m_lock, ScopedLock::eWriter);
  change(reffing, refd, +1);
}

void AssetDependencyMgr::removeDependency(const Asset* reffing, const Asset* refd) {
  ScopedLock lock(m_lock, ScopedLock::eWriter);
  const auto found = m_assetToRefdAssets.find(reffing);
  // Without this check, removing an unknown edge would store the count -1, which the queries would
  // take for an edge.
  if (found == m_assetToRefdAssets.end() || !found->second.count(refd)) return;
  change(reffing, refd, -1);
}

// The caller must hold m_lock. Readers run side by side and all may fill the cache, hence the
// second lock. The walk runs outside of it, so two threads may compute the same set; emplace keeps
// the first, and both are equal because no edge can change meanwhile.
AssetDependencyMgr::SharedAssets AssetDependencyMgr::reached(const Asset* asset) const {
  {
    const tbb::spin_mutex::scoped_lock lock(m_reachedLock);
    if (const auto found = m_reached.find(asset); found != m_reached.end()) return found->second;
  }
  auto answer = std::make_shared<const Assets>(walk(m_assetToRefdAssets, {asset}));
  const tbb::spin_mutex::scoped_lock lock(m_reachedLock);
  return m_reached.emplace(asset, std::move(answer)).first->second;
}

AssetDependencyMgr::Assets AssetDependencyMgr::refdAssetsAll(const Asset* asset) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  return *reached(asset);
}

AssetDependencyMgr::Assets AssetDependencyMgr::refdAssetsDirect(const Asset* asset) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  return step(m_assetToRefdAssets, asset);
}

AssetDependencyMgr::Assets AssetDependencyMgr::reffingAssets(const Asset* asset, bool all) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  return all ? walk(m_assetToReffingAssets, {asset}) : step(m_assetToReffingAssets, asset);
}

AssetDependencyMgr::Documents AssetDependencyMgr::refdDocumentsAll(const Document* document) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  // The walk follows asset edges, because document edges would reach too far. If X references A1
  // in document D, and A2 in D references Y, the document edges lead from X's document to Y's,
  // though X doesn't reach Y.
  return documentsOf(walk(m_assetToRefdAssets, allAssetsOf(document)));
}

AssetDependencyMgr::Documents AssetDependencyMgr::refdDocumentsDirect(const Document* document) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  return step(m_documentToRefdDocuments, document);
}

AssetDependencyMgr::Documents AssetDependencyMgr::reffingDocuments(const Document* document, bool all) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  return all ? documentsOf(walk(m_assetToReffingAssets, allTargetsIn(document)))
             : step(m_documentToReffingDocuments, document);
}

bool AssetDependencyMgr::isAssetReferenced(const Asset* asset, const Asset* other) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  // True when `asset` leads to `other`, directly or through other assets. The two lookups answer
  // cheaply when `asset` references nothing or nothing references `other`, without a walk or a new
  // cache entry.
  return m_assetToRefdAssets.count(asset) && m_assetToReffingAssets.count(other) && reached(asset)->count(other);
}

bool AssetDependencyMgr::isAssetReferencing(const Asset* asset, const Asset* other) const {
  return isAssetReferenced(other, asset);
}

bool AssetDependencyMgr::isReferencedFromOutside(const Document* document) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  const auto found = m_documentToReffingDocuments.find(document);
  // The document's edge to itself doesn't count. With the referencing documents {D, E}, D gives 2
  // > 1, so true; with {D} alone, 1 > 1 is false.
  return found != m_documentToReffingDocuments.end() && found->second.size() > found->second.count(document);
}

// Searches upwards from the referenced document, since a part has fewer documents above it than an assembly has below.
bool AssetDependencyMgr::isDocReferenced(const Document* document, const Document* other) const {
  return other && reffingDocuments(other, /*all*/ true).contains(document);
}

bool AssetDependencyMgr::isDocReferencing(const Document* document, const Document* other) const {
  return isDocReferenced(other, document);
}

bool AssetDependencyMgr::isInConeOfReference(const Asset* a, const Asset* b) const {
  return a == b || isAssetReferenced(a, b) || isAssetReferenced(b, a);
}

// A document that is edited in the context of another document counts as referenced by its context document.
bool AssetDependencyMgr::isInConeOfReference(const Document* a, const Document* b) const {
  // A null `b` gives false for a document `a`, but `a` itself must not be null then, as it is
  // dereferenced below.
  if (a == b) return true;
  const Document* const context = a->contextDocumentForRWOpen();
  return isDocReferenced(context ? context : a, b) || isDocReferenced(b, a);
}

bool AssetDependencyMgr::hasDependencies(const Asset* asset) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  return m_assetToRefdAssets.count(asset) || m_assetToReffingAssets.count(asset);
}

bool AssetDependencyMgr::validateAssetDependencies(std::wstring& report) const {
  bool valid = true;
  const auto missing = [&](const wchar_t* text, const Asset* from, const Asset* to) {
    valid = QV_CHECK(false);
    report += formatText(std::wstring(text), const_cast<Asset*>(from)->toString(), const_cast<Asset*>(to)->toString()) +
              L"\r\n";
  };
  ScopedLock lock(m_lock, ScopedLock::eReader);
  for (const auto& [asset, targets] : m_assetToRefdAssets) {
    // Compares the asset's own list of references with the graph. Targets that aren't loaded read
    // as null and are skipped.
    for (unsigned i = 0; i < asset->refdAssets(); ++i)
      if (const Asset* const target = asset->refdAsset(i); target && !targets.count(target))
        missing(L"Missing dependency!! Reffing Asset: %1%, Refd Asset: %2%", asset, target);
    // Checks that each edge also exists in the opposite direction. The counts aren't compared.
    for (const auto& [target, count] : targets) {
      const auto back = m_assetToReffingAssets.find(target);
      if (back == m_assetToReffingAssets.end() || !back->second.count(asset))
        missing(L"Missing back dependency!! Reffing Asset: %1%, Refd Asset: %2%", asset, target);
    }
  }
  return valid;
}
}
