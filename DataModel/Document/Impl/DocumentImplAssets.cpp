// The assets of a document.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetHandle.h"
#include "DataModel/Asset/AssetSubType.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "Platform/Base/BugAlert.h"

#include <unordered_set>

namespace Qv {
namespace {
bool isIn(const std::vector<Asset*>& assets, const Asset* asset) {
  return std::find(assets.begin(), assets.end(), asset) != assets.end();
}

// Removes the asset from a list. Usually all assets are removed one after the other, from the first to the last. An
// undo removes them from the last to the first. So the last asset is tried first.
bool takeOut(std::vector<Asset*>& assets, std::optional<AssetList>& list, const Asset* asset) {
  // The test for an empty list comes first, since back() is undefined on an empty vector.
  const bool isLast = !assets.empty() && assets.back() == asset;
  const auto found = isLast ? assets.end() - 1 : std::find(assets.begin(), assets.end(), asset);
  if (found == assets.end()) return false;
  assets.erase(found);
  // The cached list can only follow a removal at its end. With A, B, C, removing C shortens the
  // cache to A, B, while removing A drops it, and assetList() builds it anew.
  if (!isLast)
    list.reset();
  else if (list)
    list->removeLast();
  return true;
}

// Moves the assets that fit the keys to the front, in the order of the keys. The others follow in
// their former relative order. With A, B, C, D and the keys D, B, the list becomes D, A, B, C and
// then D, B, A, C.
template <class Key, class Fits>
void putInOrder(std::vector<Asset*>& assets, const std::vector<Key>& order, Fits fits) {
  auto next = assets.begin();
  for (const Key& key : order) {
    // The search starts behind the assets already placed, so a repeated key takes the next fitting
    // asset and can't move a placed one again. A key that fits nothing is skipped.
    const auto found = std::find_if(next, assets.end(), [&](const Asset* asset) { return fits(asset, key); });
    if (found == assets.end()) continue;
    // Rotating shifts the assets in between by one place and keeps their order, which a swap would
    // not.
    std::rotate(next, found, found + 1);
    ++next;
  }
}

// Searches depth-first: the document of each target is asked for the guid first, then the targets
// of that target are followed.
Asset* findBelow(const Asset* asset, const boost::uuids::uuid& guid, std::unordered_set<const Document*>& visited) {
  // A reference may yield no asset only if its link is derived. The check is left out while
  // another thread occupies the document.
  if (!Occupation::isWithOtherThread(asset->document()))
    for (unsigned i = 0; i < asset->refdAssets(); ++i)
      QV_CHECK(asset->refdAsset(i) || asset->xAssetRef(i)->linkType() == LinkMgmtType::ELinkType::eDerived,
               "pAsset->xAssetRef(i)->linkType() == LinkMgmtType::ELinkType::eDerived");
  for (const Asset* const target : asset->impl()->targets()) {
    // A document is marked before the search goes on below it, so documents that reference each
    // other can't cause endless recursion.
    if (!visited.insert(target->document()).second) continue;
    if (Asset* const found = target->document()->asset(guid)) return found;
    if (Asset* const found = findBelow(target, guid, visited)) return found;
  }
  return nullptr;
}
}

std::vector<Asset*> DocumentImpl::collectAllAssets() const {
  std::vector<Asset*> assets = m_assets;
  assets.insert(assets.end(), m_hiddenAssets.begin(), m_hiddenAssets.end());
  return assets;
}

AssetList DocumentImpl::assetList(bool hidden) const {
  // A writer lock is needed although the method is const, because the first call after a reset
  // fills the cache.
  const ScopedLock lock(m_lockWord, ScopedLock::eWriter);
  std::optional<AssetList>& list = hidden ? m_hiddenAssetList : m_assetList;
  if (!list) list.emplace(hidden ? m_hiddenAssets : m_assets);
  return *list;
}

// The loop runs over handles made from a copy of both lists, so a step may add or remove assets.
// Each handle is resolved just before its step, and one that yields null is skipped.
void DocumentImpl::forEachAsset(const std::function<void(Asset*)>& step) const {
  const std::vector<Asset*> assets = collectAllAssets();
  for (const AssetHandle& handle : std::vector<AssetHandle>(assets.begin(), assets.end()))
    if (Asset* const asset = handle.get()) step(asset);
}

// The index runs through the visible assets and then the hidden ones. With 3 visible and 2 hidden
// assets, 4 gives the second hidden asset, and 5 fails the check and gives null.
Asset* DocumentImpl::allAsset(unsigned index) const {
  if (index < m_assets.size()) return m_assets[index];
  index -= static_cast<unsigned>(m_assets.size());
  return QV_CHECK(index < m_hiddenAssets.size(), "nIndex < m_hiddenAssets.size()") ? m_hiddenAssets[index] : nullptr;
}

// Only a damaged file has several assets with the same guid. Then this returns the first one.
Asset* DocumentImpl::asset(const boost::uuids::uuid& guid, bool hidden) const {
  const ScopedLock lock(m_lockWord, ScopedLock::eReader);
  // The index by guid holds visible and hidden assets together, so each match is tested for the
  // wanted kind.
  for (auto [at, end] = m_assetsByGuid.equal_range(guid); at != end; ++at)
    if (at->second->impl()->isHidden() == hidden) return at->second;
  return nullptr;
}

// Also renames the package folders, since the folder of the active asset has a suffix.
bool DocumentImpl::activeAsset(Asset* asset) {
  AutoSaveGate::pass(m_pDocument);
  if (asset == m_pActiveAsset) return true;
  QV_CHECK(!asset || isIn(m_assets, asset) || isIn(m_hiddenAssets, asset),
           "std::find(m_assets.begin(), m_assets.end(), pAsset) != m_assets.end() || "
           "std::find(m_hiddenAssets.begin(), m_hiddenAssets.end(), pAsset) != m_hiddenAssets.end()");
  if (m_bDocumentClosing) {  // the package is dropped too, so its folders needn't be renamed
    m_pActiveAsset = asset;
    return true;
  }
  // Both folders are fetched before the switch, while their names still match the old state. The
  // new names are asked for after it, because the suffix depends on which asset is active.
  Asset* const before = m_pActiveAsset;
  ZipFolder* const folderBefore = before ? before->impl()->packageAssetFolder() : nullptr;
  ZipFolder* const folder = asset ? asset->impl()->packageAssetFolder() : nullptr;
  m_pActiveAsset = asset;
  if (folderBefore) folderBefore->setName(before->impl()->folderName());
  if (folder) folder->setName(asset->impl()->folderName());
  return true;
}

void DocumentImpl::addAsset(Asset* asset, bool hidden) {
  {
    // The list, its cache and the index by guid change under one lock, so that readers find them
    // in agreement.
    const ScopedLock lock(m_lockWord, ScopedLock::eWriter);
    (hidden ? m_hiddenAssets : m_assets).push_back(asset);
    // Without a cache there is nothing to append to; assetList() will build it from the full
    // vector.
    if (std::optional<AssetList>& list = hidden ? m_hiddenAssetList : m_assetList) list->append(AssetHandle(asset));
    m_assetsByGuid.emplace(asset->guid(), asset);
  }
  if (asset->impl()->belongsToDocument()) m_assetNames.add(asset->name());
  m_hasDirtyAsset.forget();
}

void DocumentImpl::removeAsset(Asset* asset) {
  if (!asset->impl()->isListed()) return;
  const bool isHidden = asset->impl()->isHidden();
  // Another asset must also become active if none is active and a visible one is removed.
  const bool needsOther = asset == m_pActiveAsset || (!isHidden && !m_pActiveAsset);
  // Done while the asset is still listed, so the active asset is never one that has left the
  // lists.
  if (needsOther) activeAsset(nullptr);
  ScopedLock lock(m_lockWord, ScopedLock::eWriter);
  const bool wasListed =
      isHidden ? takeOut(m_hiddenAssets, m_hiddenAssetList, asset) : takeOut(m_assets, m_assetList, asset);
  if (wasListed) forgetGuidOf(asset);
  lock.release();
  // Only a visible asset can take over. If A is active in A, B, then B follows; after the last
  // visible asset, none is active.
  if (needsOther) activeAsset(m_assets.empty() ? nullptr : m_assets.front());
  if (wasListed && !m_bDocumentClosing && asset->impl()->belongsToDocument()) m_assetNames.remove(asset->name());
  m_hasDirtyAsset.forget();
}

void DocumentImpl::forgetGuidOf(const Asset* asset) {
  // Several assets can share the guid, so the entry is found by its pointer. The asset must be in
  // the index under its current guid, because nothing else ends the search. The caller holds the
  // writer lock.
  auto at = m_assetsByGuid.lower_bound(asset->guid());
  while (at->second != asset) ++at;
  m_assetsByGuid.erase(at);
}

void DocumentImpl::detachAsset(Asset* asset) {
  removeAsset(asset);
  // The document keeps track of the asset after its removal, so closeAssets() can close it too.
  m_detachedAssets.insert(asset);
}

std::vector<Asset*> DocumentImpl::findAssets(const AssetType* type, const AssetSubType* subType,
                                             bool includeSubTypes) const {
  std::vector<Asset*> found;
  if (!type || !subType) return found;
  // The default subtype stands for every subtype if subtypes are included. Otherwise only assets
  // that have the default subtype itself are found.
  const auto byDefault = AssetSubTypeMgr::get().defaultSubType();
  QV_CHECK(includeSubTypes || subType == byDefault.get());
  for (Asset* const asset : m_assets) {
    const auto own = asset->assetSubType();
    if (!includeSubTypes && own != byDefault) continue;
    if (asset->assetType() == type && (subType == byDefault.get() || own.get() == subType)) found.push_back(asset);
  }
  return found;
}

Asset* DocumentImpl::findAssetInRefdDocuments(const boost::uuids::uuid& guid) const {
  if (Asset* const asset = m_pDocument->asset(guid)) return asset;
  // The own document has just been searched, so it counts as visited. The set is shared by all
  // starting assets.
  std::unordered_set<const Document*> visited{m_pDocument};
  for (const Asset* const asset : m_assets)
    if (Asset* const found = findBelow(asset, guid, visited)) return found;
  return nullptr;
}

bool DocumentImpl::hasDirtyAsset(bool askAdapters) const {
  const auto anyIsDirty = [this](bool askAdapter) {
    const auto isDirty = [&](const Asset* asset) { return !asset->isAddInMissing() && asset->isDirty(askAdapter); };
    return std::any_of(m_assets.begin(), m_assets.end(), isDirty) ||
           std::any_of(m_hiddenAssets.begin(), m_hiddenAssets.end(), isDirty);
  };
  const auto isAnyMarked = [&](const DocumentImpl&) { return anyIsDirty(/*askAdapter*/ false); };
  // The marks of the assets are tried first. The adapters are asked only if the caller wants it
  // and no mark was found, and their answer isn't kept.
  return m_hasDirtyAsset.get([&] { return ask(isAnyMarked); }) || (askAdapters && anyIsDirty(/*askAdapter*/ true));
}

bool DocumentImpl::hasSmudgeAsset() const {
  const auto isSmudge = [](const Asset* asset) { return asset->isSmudge(); };
  return std::any_of(m_assets.begin(), m_assets.end(), isSmudge) ||
         std::any_of(m_hiddenAssets.begin(), m_hiddenAssets.end(), isSmudge);
}

void DocumentImpl::orderAssetsByName(const std::vector<std::wstring>& names, bool hidden) {
  if (names.size() < 2) return;  // a single name tells nothing about the order
  const ScopedLock lock(m_lockWord, ScopedLock::eWriter);
  putInOrder(hidden ? m_hiddenAssets : m_assets, names,
             [](const Asset* asset, const std::wstring& name) { return asset->name() == name; });
  (hidden ? m_hiddenAssetList : m_assetList).reset();
}

void DocumentImpl::orderAssets(const std::vector<Asset*>& visible, const std::vector<Asset*>& hidden) {
  const ScopedLock lock(m_lockWord, ScopedLock::eWriter);
  // The given pointers are only compared, so one that isn't in the list is simply skipped.
  putInOrder(m_assets, visible, std::equal_to<>());
  putInOrder(m_hiddenAssets, hidden, std::equal_to<>());
  m_assetList.reset();
  m_hiddenAssetList.reset();
}

// Finds the folder of an asset, with or without the suffix for the active asset. The folder is then renamed to the
// given name.
ZipFolder* DocumentImpl::assetZipFolder(const std::wstring& name, bool create) const {
  if (!m_pZipPackage) return nullptr;
  ZipFolder* const root = m_pZipPackage->getRoot();
  ZipFolder* folder = root->getFolder(name);
  if (folder) return folder;
  const std::wstring& suffix = Asset::activeSuffix();
  // Tries the other form of the name: without the suffix if it has one, otherwise with it. A
  // folder found this way is renamed even if create is false.
  folder = root->getFolder(name.ends_with(suffix) ? name.substr(0, name.size() - suffix.size()) : name + suffix);
  if (!folder) return create ? root->createFolder(name) : nullptr;
  folder->setName(name);
  return folder;
}

void DocumentImpl::zipPackage(std::unique_ptr<ZipPackage> package) {
  m_pZipPackage = std::move(package);
  // The caches of hidden assets are cleared too, since they may refer to folders of the replaced
  // package.
  for (Asset* const asset : collectAllAssets()) asset->impl()->clearBlobFolderZipCaches();
}

// The provider is called without the lock, since it will ask the document.
Segment* DocumentImpl::docDataSegment() {
  const auto isKnown = [this] {
    // The segment must be live before its ID is read. The ID then tells whether a different
    // segment now lives at the same address.
    return SegmentImpl::isLiveSegment(m_pDocDataSegment) && m_pDocDataSegment->sessionWideID() == m_nDocDataSegmentID;
  };
  ScopedLock lock(m_lockWord, ScopedLock::eReader);
  if (isKnown()) return m_pDocDataSegment;
  lock.release();
  const auto provider = m_pDocumentType ? m_pDocumentType->docDataSegmentProvider() : nullptr;
  Segment* const provided = provider ? provider(m_pDocument) : nullptr;
  lock.acquire(m_lockWord, /*writer*/ true);
  // Tested again, because another thread may have stored a segment while no lock was held. That
  // one is then kept and returned.
  if (!isKnown()) {
    m_pDocDataSegment = provided;
    m_nDocDataSegmentID = provided ? provided->sessionWideID() : 0;
  }
  return m_pDocDataSegment;
}
}
