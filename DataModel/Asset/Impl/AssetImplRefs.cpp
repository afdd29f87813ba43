// The references of an asset to others: one record for each target, with the number of its uses.
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Asset/Impl/AssetWalk.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/Refs/XAssetRef.h"
#include "Platform/Base/BugAlert.h"

#include <algorithm>
#include <unordered_set>

namespace Qv {
namespace {
bool isSkipped(const XAssetRef* ref) {
  return ref->linkType() == LinkMgmtType::ELinkType::eAuxiliary || ref->linkType() == LinkMgmtType::ELinkType::eDerived;
}

// The last one comes first: the collected assets are turned round in the end.
std::optional<Asset*> nextBelow(const AssetImpl* asset, std::size_t index, bool skipAuxiliary) {
  const auto& children = asset->hiddenChildAssets();
  if (index < children.size()) return children[children.size() - 1 - index];
  index -= children.size();
  const unsigned refs = asset->refdAssets();
  if (index >= refs) return std::nullopt;
  const XAssetRef* const ref = asset->xAssetRef(refs - 1 - static_cast<unsigned>(index));
  return skipAuxiliary && isSkipped(ref) ? nullptr : ref->target();
}
}

// Adding

XAssetRef* AssetImpl::addAssetRef(Asset* target, std::wstring& linkName, LinkMgmtType::ELinkType linkType,
                                  LinkMgmtType::EPathType pathType) {
  AutoSaveGate::pass(nullptr);
  if (target == m_pAsset || target->undone() || target->isMarkedForDelete() || isRefdBy(target)) return nullptr;
  XAssetRef* ref = xAssetRef(target);
  if (ref) {
    ref->increaseCount();
    return ref;
  }
  if (!QV_CHECK(target->document() == m_pDocument)) return nullptr;  // there are no links into other documents yet
  return record(new XAssetRef(m_pAsset, target, linkName, linkType, pathType));
}

// As a file has it. The target may be missing.
XAssetRef* AssetImpl::addAssetRef(Asset* target, const std::shared_ptr<LinkInfo>& link,
                                  const boost::uuids::uuid& targetAsset, const boost::uuids::uuid& savedTargetRevision,
                                  unsigned useCount, LinkMgmtType::ELinkType linkType,
                                  const boost::uuids::uuid& savedPhysicalChange) {
  AutoSaveGate::pass(nullptr);
  if (target) {
    if (!QV_CHECK(target != m_pAsset && !isRefdBy(target))) return nullptr;
    if (XAssetRef* const ref = xAssetRef(target); !QV_CHECK(!ref)) return ref;
  }
  return record(
      new XAssetRef(m_pAsset, target, link, targetAsset, savedTargetRevision, useCount, linkType, savedPhysicalChange));
}

XAssetRef* AssetImpl::record(XAssetRef* ref) {
  {
    ScopedLock lock(lockWord(), ScopedLock::eWriter, 0, 0);
    m_refdAssets.push_back(ref);
  }
  AssetRefEvent event(ref, Event::eAfter);
  event.immediateFiringOnNonUIThread(true);  // a queued copy could name it after its end
  AssetEventSource::get()->fireAssetRefAdded(&event);
  return ref;
}

// Releasing

void AssetImpl::releaseRef(XAssetRef* ref) {
  std::erase(m_refdAssets, ref);
  delete ref;
}

bool AssetImpl::removeAssetRef(const std::wstring& linkName) {
  if (linkName.empty()) return false;
  bool found = false;
  for (XAssetRef* const ref : std::vector<XAssetRef*>(m_refdAssets)) {
    if (ref->linkName() != linkName) continue;
    found = removeAssetRef(ref, /*force*/ false);
  }
  return found;
}

bool AssetImpl::removeAssetRef(const Asset* target) {
  const XAssetRef* const ref = target == m_pAsset ? nullptr : xAssetRef(target);
  return ref && removeAssetRef(ref, /*force*/ false);
}

bool AssetImpl::removeAssetRef(const XAssetRef* record, bool force) {
  AutoSaveGate::pass(nullptr);
  const auto found = std::find(m_refdAssets.begin(), m_refdAssets.end(), record);
  if (found == m_refdAssets.end()) return false;
  XAssetRef* const ref = *found;
  ref->decreaseCount();
  if (force || ref->useCount() == 0) releaseRef(ref);
  return true;
}

void AssetImpl::clearAssetRefs() {
  AutoSaveGate::pass(nullptr);
  while (!m_refdAssets.empty()) releaseRef(m_refdAssets.front());
}

// Lookups

XAssetRef* AssetImpl::xAssetRef(unsigned index) const {
  return QV_CHECK(index < m_refdAssets.size()) ? m_refdAssets[index] : nullptr;
}

XAssetRef* AssetImpl::xAssetRef(const Asset* target) const {
  const auto found = std::find_if(m_refdAssets.begin(), m_refdAssets.end(),
                                  [&](const XAssetRef* ref) { return ref->target() == target; });
  return found == m_refdAssets.end() ? nullptr : *found;
}

XAssetRef* AssetImpl::xAssetRef(const boost::uuids::uuid& targetAsset, const std::wstring& linkName) const {
  for (XAssetRef* const ref : m_refdAssets) {
    if (ref->targetAssetGuid() != targetAsset || (!linkName.empty() && ref->linkName() != linkName)) continue;
    if (linkName.empty()) {
      QV_CHECK(ref->linkName().empty());  // those into other documents are asked for by their link
      QV_CHECK(ref->target() == nullptr);
    }
    return ref;
  }
  return nullptr;
}

Asset* AssetImpl::refdAsset(unsigned index) const {
  const XAssetRef* const ref = xAssetRef(index);
  return ref ? ref->target() : nullptr;
}

// Lists

void AssetImpl::refdAssets(std::vector<Asset*>& assets, bool direct, bool includeSelf, bool skipAuxiliary) const {
  assets.clear();
  if (includeSelf) assets.push_back(m_pAsset);
  if (!direct) return collectRefdAssets(assets, skipAuxiliary);
  for (const XAssetRef* const ref : m_refdAssets)
    if (ref->target() && !(skipAuxiliary && isSkipped(ref))) assets.push_back(ref->target());
}

void AssetImpl::collectRefdAssets(std::vector<Asset*>& assets, bool skipAuxiliary) const {
  std::unordered_set<const Asset*> visited(assets.begin(), assets.end());
  std::vector<Asset*> reversed;
  const auto next = [&](const Asset* asset, std::size_t i) { return nextBelow(asset->impl(), i, skipAuxiliary); };
  for (std::size_t i = 0; const std::optional<Asset*> target = next(m_pAsset, i); ++i)
    if (*target) walkAssets(*target, visited, reversed, next);
  assets.insert(assets.end(), reversed.rbegin(), reversed.rend());
}

void AssetImpl::collectRefdAssetsAcrossDocuments(std::vector<Asset*>& assets) const {
  std::unordered_set<const Asset*> visited(assets.begin(), assets.end());
  std::unordered_set<const Document*> documents;
  std::vector<const Document*> toVisit{m_pDocument};
  while (!toVisit.empty()) {
    const Document* const document = toVisit.back();
    toVisit.pop_back();
    if (!documents.insert(document).second) continue;
    for (Asset* const asset : document->impl()->collectAllAssets()) {
      if (visited.insert(asset).second) assets.push_back(asset);
      for (unsigned i = 0; i < asset->refdAssets(); ++i)
        if (const Asset* const target = asset->refdAsset(i)) toVisit.push_back(target->document());
    }
  }
}

void AssetImpl::collectRefdAssetsToLoad(std::vector<Asset*>& assets, bool skipAuxiliary) const {
  std::vector<Asset*> all;
  collectRefdAssets(all, skipAuxiliary);
  for (Asset* const asset : all)
    if (asset->impl()->lacksSegments() && std::find(assets.begin(), assets.end(), asset) == assets.end())
      assets.push_back(asset);
}

// Questions

// A new reference to an asset that this one is reached from would close a cycle. Across documents any way counts.
bool AssetImpl::isRefdBy(const Asset* other) const {
  if (other->document() == m_pDocument) return AssetDependencyMgr::get().isAssetReferenced(other, m_pAsset);
  std::vector<Asset*> reached;
  other->impl()->collectRefdAssetsAcrossDocuments(reached);
  return std::find(reached.begin(), reached.end(), m_pAsset) != reached.end();
}

// There are no links into other documents yet, by which a document could refer to one.
bool AssetImpl::isAssetRefd(const Asset* asset, bool directOnly, bool /*byDocument*/) const {
  return isAssetRefdOnly(asset, directOnly);
}

bool AssetImpl::isAssetRefdOnly(const Asset* asset, bool directOnly) const {
  return xAssetRef(asset) || (!directOnly && AssetDependencyMgr::get().isAssetReferenced(m_pAsset, asset));
}

bool AssetImpl::needAudit() const {
  return std::any_of(m_refdAssets.begin(), m_refdAssets.end(), [](const XAssetRef* ref) {
    return (ref->target() && ref->target()->needAudit()) || ref->needAudit();
  });
}
}
