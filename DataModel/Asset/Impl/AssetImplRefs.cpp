// The references of an asset to others: one for each target and link, with the number of its uses.
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Asset/Impl/DocumentReach.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentWalk.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Refs/XSegEntityRef.h"
#include "DataModel/Transactions/Impl/Ownership.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Commands/UnitTest.h"
#include "Platform/Events/Delivery.h"

#include <algorithm>
#include <unordered_set>

namespace Qv {
namespace {
bool isSkipped(const XAssetRef* ref) {
  return ref->linkType() == LinkMgmtType::ELinkType::eAuxiliary || ref->linkType() == LinkMgmtType::ELinkType::eDerived;
}

template <class Refs, class Key>
auto entryOf(Refs& refs, const Key& key, const XAssetRef* ref) {
  const auto [first, last] = refs.equal_range(key);
  const auto entry = std::find_if(first, last, [&](const auto& one) { return one.second == ref; });
  return entry == last ? refs.end() : entry;
}

// The asset and all that it references, at any depth, each once.
std::vector<Asset*> assetsDownFrom(Asset* root) {
  return walkFrom(root, [](const Asset* asset) { return asset->impl()->targets(); });
}
}

// ---- Adding ----

XAssetRef* AssetImpl::addAssetRef(Asset* target, std::wstring& linkName, LinkMgmtType::ELinkType linkType,
                                  LinkMgmtType::EPathType pathType) {
  AutoSaveGate::pass(nullptr);
  // A receiver of the closing event may ask for a reference.
  if (target->isClosing() || target->document()->isClosing()) return nullptr;
  const TransactionMgr* const history = m_pDocument->transactionMgr();
  const bool isReplaying = history && history->isDoingUndoRedoOrAbort();
  // An undo may bring back an entity before the deleted asset to which that refers.
  const bool mayComeBack = isReplaying && target->document() == m_pDocument && !target->impl()->isLeaked();
  if (target == m_pAsset || !(target->impl()->belongsToDocument() || mayComeBack) || isRefdBy(target) ||
      isBelowChildOf(target))
    return nullptr;
  noteLastingChange();
  XAssetRef* ref = xAssetRef(target);
  if (!ref) ref = waitingRefTo(target);
  if (ref) {
    if (!ref->target()) bindAssetRef(ref, target);
    ref->increaseCount();
    return ref;
  }
  const Document* const document = target->document();
  if (document == m_pDocument) return addReference(new XAssetRef(m_pAsset, target, linkName, linkType));
  // The link is made before the reference. Without a link, the end of the reference would release the target's last
  // lock and so close the target's document.
  QV_CHECK(pathType != LinkMgmtType::EPathType::eCloudFileItem || document->isCloud() ||
               document->impl()->flags().openedFromArchive,
           "pTargetDoc->isCloud() || pTargetDoc->impl()->openedFromArchive()");
  // The link gets a new name when a link of the wanted name leads elsewhere, or when the asset has a reference with the
  // same link and guid already: entities find their reference by these two.
  LinkMgr* const links = LinkMgr::get(m_pDocument);
  const std::wstring newName = fromUuid(UuidGenerator::generateRandomUuid());
  const auto makeLink = [&](const std::wstring& name, LinkMgmtType::EPathType type) {
    return links->createLink(name, document, linkType, type, /*addUse*/ true, /*persistent*/ true) != nullptr;
  };
  // An undo may bring back an entity that asks for a link without a path. If one of the files has moved since, the link
  // needs a path, since the file name alone doesn't lead to the other document any more.
  const bool needsPath = pathType == LinkMgmtType::EPathType::eNoPath && isReplaying;
  for (const std::wstring& name : {linkName.empty() ? links->getLinkName(document) : linkName, newName})
    if (!xAssetRef(target->guid(), name) &&
        (makeLink(name, pathType) || (needsPath && makeLink(name, LinkMgmtType::EPathType::eRelative))))
      return addReference(new XAssetRef(m_pAsset, target, name, linkType));
  QV_CHECK(Test::TestMgr::testing(), "false");
  return nullptr;
}

// Finds the reference that was made for this asset, but had no target until now.
XAssetRef* AssetImpl::waitingRefTo(const Asset* target) const {
  if (!lacksTargets()) return nullptr;
  const Document* const document = target->document();
  for (XAssetRef* const ref : m_refdAssets) {
    if (ref->target() || ref->targetAssetGuid() != target->guid()) continue;
    const std::shared_ptr<LinkInfo> link = ref->link();
    if (!link || document == m_pDocument) continue;
    if (link->versionUrn().empty() ? LinkMgrImpl::leadsTo(*link, document) : link->versionUrn() == document->url())
      return ref;
  }
  return nullptr;
}

// Adds a reference as it is stored in a file. The target may be missing. A target that would close a cycle is refused.
// Two references with different links may lead to the same target: one was made from the part itself while that was
// open, the other from its copy.
XAssetRef* AssetImpl::addAssetRef(Asset* target, const std::wstring& linkName, const boost::uuids::uuid& targetAsset,
                                  const boost::uuids::uuid& savedTargetRevision, unsigned useCount,
                                  LinkMgmtType::ELinkType linkType, const boost::uuids::uuid& savedPhysicalChange) {
  AutoSaveGate::pass(nullptr);
  if (target && !QV_CHECK(target != m_pAsset && !isRefdBy(target))) return nullptr;
  return addReference(new XAssetRef(m_pAsset, target, linkName, targetAsset, savedTargetRevision, useCount, linkType,
                                    savedPhysicalChange));
}

XAssetRef* AssetImpl::addUnresolvedAssetRef(const std::wstring& versionUrn, const std::wstring& linkName,
                                            const boost::uuids::uuid& targetAsset,
                                            const boost::uuids::uuid& savedTargetRevision,
                                            const std::wstring& targetDocumentPath, unsigned useCount,
                                            LinkMgmtType::ELinkType linkType, LinkMgmtType::EPathType pathType,
                                            LinkMgmtType::ELinkStatus linkStatus,
                                            const boost::uuids::uuid& savedPhysicalChange) {
  AutoSaveGate::pass(nullptr);
  for (XAssetRef* const ref : m_refdAssets) {
    if (ref->linkName() != linkName || ref->targetAssetGuid() != targetAsset) continue;
    ref->increaseCount();
    return ref;
  }
  if (!linkName.empty()) {
    LinkMgrImpl* const links = LinkMgr::get(m_pDocument)->impl();
    // A new link comes with one use, which belongs to its first reference.
    const bool addUse = links->hasReferenceWith(linkName);
    const std::shared_ptr<LinkInfo> link =
        pathType == LinkMgmtType::EPathType::eCloudFileItem
            ? links->createLink(linkName, versionUrn, targetDocumentPath, linkType, addUse, /*persistent*/ true)
            : links->createUnresolvedLink(linkName, targetDocumentPath, linkType, pathType, addUse);
    if (!addUse) link->status(linkStatus);
    link->setLinkedAssetGUID(targetAsset);
  }
  return addReference(new XAssetRef(m_pAsset, nullptr, linkName, targetAsset, savedTargetRevision, useCount, linkType,
                                    savedPhysicalChange));
}

// Several threads of a save may call this at once for the same reference: many entities share it, and the save may be
// the first to look for its target.
bool AssetImpl::bindAssetRef(XAssetRef* ref, Asset* target) {
  if (ref->target()) return ref->target() == target;
  if (target->document() == m_pDocument || isRefdBy(target)) return false;
  AutoSaveGate::pass(nullptr);
  ref->target(target);
  const ScopedLock lock(m_lock, ScopedLock::eWriter);
  if (entryOf(m_refsByTarget, target, ref) == m_refsByTarget.end()) m_refsByTarget.emplace(target, ref);
  return true;
}

XAssetRef* AssetImpl::addReference(XAssetRef* ref) {
  {
    ScopedLock lock(m_lock, ScopedLock::eWriter);
    m_refdAssets.push_back(ref);
    if (ref->target()) m_refsByTarget.emplace(ref->target(), ref);
    if (!ref->linkName().empty()) m_refsByLink.emplace(linkedAsset(ref), ref);
  }
  const Irrevocable irrevocable;
  AssetRefEvent event(ref, Event::eAfter);
  event.immediateFiringOnNonUIThread(true);  // a queued event could be delivered after the reference was deleted
  AssetEventSource::get()->fireAssetRefAdded(&event);
  const bool isStillThere = std::find(m_refdAssets.rbegin(), m_refdAssets.rend(), ref) != m_refdAssets.rend();
  return isStillThere ? ref : nullptr;
}

// ---- Releasing ----

// Whether the target may still be needed although its reference is removed: by an entity that is inside one of its
// hooks, or by one that an undo or redo brings back.
bool AssetImpl::isTargetStillNeeded() const {
  const TransactionMgr* const history = m_pDocument->transactionMgr();
  return !m_bClosing &&
         ((history && history->hasActiveTransaction()) || std::ranges::any_of(m_segments, &Delivery::concerns));
}

void AssetImpl::releaseRef(XAssetRef* ref) {
  const DocumentImpl::Busy busy(m_pDocument->impl());  // the target's document may close here, and fire events
  {
    const ScopedLock lock(m_lock, ScopedLock::eWriter);
    m_refdAssets.erase(std::find(m_refdAssets.begin(), m_refdAssets.end(), ref));
    if (const auto entry = entryOf(m_refsByTarget, ref->target(), ref); entry != m_refsByTarget.end())
      m_refsByTarget.erase(entry);
    if (const auto entry = entryOf(m_refsByLink, linkedAsset(ref), ref); entry != m_refsByLink.end())
      m_refsByLink.erase(entry);
  }
  if (ref->target() && ref->target()->document() != m_pDocument && isTargetStillNeeded())
    m_pDocument->impl()->use().holdOpen(ref->target()->document());
  delete ref;
}

bool AssetImpl::removeAssetRef(const std::wstring& linkName) {
  if (linkName.empty()) return false;
  // A copy of the list, since receivers may remove references. The name may even belong to one of them.
  std::vector<XAssetRef*> named = m_refdAssets;
  std::erase_if(named, [&](const XAssetRef* ref) { return ref->linkName() != linkName; });
  for (const XAssetRef* const ref : named) removeAssetRef(ref, /*force*/ false);
  return !named.empty();
}

bool AssetImpl::removeAssetRef(const Asset* target) {
  const XAssetRef* const ref = target == m_pAsset ? nullptr : xAssetRef(target);
  return ref && removeAssetRef(ref, /*force*/ false);
}

bool AssetImpl::removeAssetRef(const XAssetRef* reference, bool force) {
  AutoSaveGate::pass(nullptr);
  const auto found = std::find(m_refdAssets.begin(), m_refdAssets.end(), reference);
  if (found == m_refdAssets.end()) return false;
  noteLastingChange();
  XAssetRef* const ref = *found;
  ref->decreaseCount();
  if (force || ref->useCount() == 0) releaseRef(ref);
  return true;
}

void AssetImpl::clearAssetRefs() {
  AutoSaveGate::pass(nullptr);
  while (!m_refdAssets.empty()) releaseRef(m_refdAssets.front());
}

// ---- Lookups ----

XAssetRef* AssetImpl::xAssetRef(unsigned index) const {
  if (!QV_CHECK(index < m_refdAssets.size(), "index >= 0 && index < m_refdAssets.size()")) return nullptr;
  return m_refdAssets[index];
}

XAssetRef* AssetImpl::xAssetRef(const Asset* target) const {
  const ScopedLock lock(m_lock, ScopedLock::eReader);
  const auto found = m_refsByTarget.find(target);
  return found == m_refsByTarget.end() ? nullptr : found->second;
}

XAssetRef* AssetImpl::xAssetRef(const XSegEntityRef* entityRef, const boost::uuids::uuid& targetAsset) const {
  if (!entityRef) return nullptr;
  if (entityRef->linkInfo()) return xAssetRef(targetAsset, entityRef->linkInfo()->name());
  const auto found = std::ranges::find_if(m_refdAssets, [&](const XAssetRef* ref) {
    return ref->linkName().empty() && ref->targetAssetGuid() == targetAsset;
  });
  return found == m_refdAssets.end() ? nullptr : *found;
}

XAssetRef* AssetImpl::xAssetRef(const boost::uuids::uuid& targetAsset, const std::wstring& linkName) const {
  if (!linkName.empty()) {
    const auto found = m_refsByLink.find({linkName, targetAsset});
    return found == m_refsByLink.end() ? nullptr : found->second;
  }
  for (XAssetRef* const ref : m_refdAssets) {
    if (ref->targetAssetGuid() != targetAsset) continue;
    QV_CHECK(ref->linkName().empty());  // references into other documents can only be found with their link's name
    QV_CHECK(ref->target() == nullptr, "pRef->target() == nullptr");
    return ref;
  }
  return nullptr;
}

AssetImpl::LinkedAsset AssetImpl::linkedAsset(const XAssetRef* ref) {
  return {ref->linkName(), ref->targetAssetGuid()};
}

void AssetImpl::linkName(XAssetRef* ref, const std::wstring& name) {
  const ScopedLock lock(m_lock, ScopedLock::eWriter);
  const auto found = entryOf(m_refsByLink, linkedAsset(ref), ref);
  auto entry = found == m_refsByLink.end() ? decltype(m_refsByLink)::node_type() : m_refsByLink.extract(found);
  ref->m_linkName = name;
  if (!entry) return;  // a copy for a save isn't listed
  entry.key() = linkedAsset(ref);
  m_refsByLink.insert(std::move(entry));
}

Asset* AssetImpl::refdAsset(unsigned index) const {
  const XAssetRef* const ref = xAssetRef(index);
  return ref ? ref->target() : nullptr;
}

// ---- Lists ----

std::vector<Asset*> AssetImpl::targets(bool skipAuxiliary) const {
  const ScopedLock lock(m_lock, ScopedLock::eReader);
  std::vector<Asset*> targets;
  for (const XAssetRef* const ref : m_refdAssets)
    if (ref->target() && !(skipAuxiliary && isSkipped(ref))) targets.push_back(ref->target());
  return targets;
}

bool AssetImpl::lacksTargets() const {
  const ScopedLock lock(m_lock, ScopedLock::eReader);
  return m_refsByTarget.size() != m_refdAssets.size();
}

void AssetImpl::refdAssets(std::vector<Asset*>& assets, bool direct, bool includeSelf, bool skipAuxiliary) const {
  assets.clear();
  if (includeSelf) assets.push_back(m_pAsset);
  if (!direct) return collectRefdAssets(assets, skipAuxiliary);
  const std::vector<Asset*> targets = this->targets(skipAuxiliary);
  assets.insert(assets.end(), targets.begin(), targets.end());
}

// The asset's targets and hidden children, in reverse order, since the caller reverses its result.
std::vector<Asset*> AssetImpl::lastBelowFirst(bool skipAuxiliary) const {
  std::vector<Asset*> below = targets(skipAuxiliary);
  below.insert(below.end(), m_hiddenChildAssets.begin(), m_hiddenChildAssets.end());
  std::ranges::reverse(below);
  return below;
}

void AssetImpl::collectRefdAssets(std::vector<Asset*>& assets, bool skipAuxiliary) const {
  std::unordered_set<const Asset*> visited(assets.begin(), assets.end());
  std::vector<Asset*> reversed;
  const auto below = [&](const Asset* asset) { return asset->impl()->lastBelowFirst(skipAuxiliary); };
  for (Asset* const asset : below(m_pAsset)) walkInto(asset, visited, reversed, below);
  assets.insert(assets.end(), reversed.rbegin(), reversed.rend());
}

// An asset whose segments are in memory may still need the other steps of fullyInitializeIfNeeded(). An asset that is
// in the middle of these steps is left out, since it will finish them.
void AssetImpl::collectRefdAssetsToLoad(std::vector<Asset*>& assets, bool skipAuxiliary) const {
  std::vector<Asset*> all;
  collectRefdAssets(all, skipAuxiliary);
  const std::unordered_set<const Asset*> known(assets.begin(), assets.end());
  for (Asset* const asset : all) {
    const AssetImpl* const impl = asset->impl();
    const bool isComplete = impl->m_bFullyInitialized && !impl->lacksSegments();
    if (!isComplete && !impl->m_bFullyInitializing && !known.contains(asset)) assets.push_back(asset);
  }
}

// ---- Questions ----

// True when the other asset references this asset. Then a new reference to the other asset would close a cycle. Between
// two documents, it doesn't matter which of their assets have the references.
bool AssetImpl::isRefdBy(const Asset* other) const {
  if (other->document() == m_pDocument) return AssetDependencyMgr::get().isAssetReferenced(other, m_pAsset);
  return DocumentReach::reaches(other->document(), m_pDocument);
}

// Whether this asset is below the other asset, if hidden children are treated like referenced assets. Files may contain
// references that close such a cycle.
bool AssetImpl::isBelowChildOf(const Asset* other) const {
  if (other->document() != m_pDocument || m_pDocument->impl()->hiddenAssets().empty()) return false;
  const std::vector<Asset*> below = walkFrom(const_cast<Asset*>(other), [&](const Asset* asset) {
    // References that leave the document never lead back into it.
    return asset->document() == m_pDocument ? asset->impl()->lastBelowFirst(false) : std::vector<Asset*>();
  });
  return std::ranges::find(below, m_pAsset) != below.end();
}

// A document that was opened only for reference may be older than the document in which it is edited, so both are
// asked.
bool AssetImpl::isAssetRefd(const Asset* asset, bool directOnly, bool byDocument) const {
  const Document* const target = asset->document();
  const auto references = [&](const Asset* source) {
    if (source->impl()->isAssetRefdOnly(asset, directOnly)) return true;
    if (directOnly) return false;
    const auto below = AssetDependencyMgr::get().refdDocumentsAll(source->document());
    return std::any_of(below.begin(), below.end(), [&](const Document* document) {
      return document != source->document() && DocumentReach::linksTo(document, target);
    });
  };
  if (references(m_pAsset) || (byDocument && DocumentReach::linksTo(m_pDocument, target))) return true;
  const Document* const edited = DocumentReach::editedCounterpart(m_pDocument);
  if (!edited) return false;
  if (DocumentReach::linksTo(edited, target)) return true;
  const Asset* const counterpart = edited->findInAllAsset(m_guid);
  return QV_CHECK(counterpart, "pRWAsset") && references(counterpart);
}

bool AssetImpl::isAssetRefdOnly(const Asset* asset, bool directOnly) const {
  return xAssetRef(asset) || (!directOnly && AssetDependencyMgr::get().isAssetReferenced(m_pAsset, asset));
}

bool AssetImpl::needAudit() const {
  return std::ranges::any_of(assetsDownFrom(m_pAsset), [](const Asset* asset) {
    const ScopedLock lock(asset->impl()->m_lock, ScopedLock::eReader);
    return std::ranges::any_of(asset->impl()->m_refdAssets, &XAssetRef::needAudit);
  });
}

void AssetImpl::markXAssetRefAsResolved(const Asset* target) {
  AutoSaveGate::pass(nullptr);
  for (const Asset* const asset : assetsDownFrom(m_pAsset)) {
    OwnedDocuments owned;
    if (!owned.add(asset->document()->impl()->ownership())) continue;
    for (XAssetRef* const ref : asset->impl()->m_refdAssets) {
      if (target && ref->target() != target) continue;
      ref->updateSavedTargetRevisionGuid();
      ref->updateSavedTargetPhysicalChangeGuid();
    }
  }
}
}
