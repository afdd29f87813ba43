/*
 * Manages the links of one document, or of one save, in a persistent and a transient map by name.
 * Assets and segments refer to a link by its name, so a rename has to change the link, the map and
 * those references together. A lookup by document asks LinkIndex for links that already have it as
 * their target, then tries the waiting ones and lets those that don't fit rest. Use counts and the
 * names found in segments decide which links are removed or stored. m_lock guards the maps, while
 * loading of assets and events run without it, on copies.
 */
#include "DataModel/Links/Impl/LinkMgrImpl.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Asset/AssetHandle.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Asset/Impl/ClosedAssets.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/Writing/SaveContext.h"
#include "DataModel/Links/Impl/LinkIndex.h"
#include "DataModel/Links/Impl/LinkUpdater.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgrEventSource.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Refs/XAssetRef.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/SoftwareVersion.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Events/Delivery.h"
#include "Platform/Events/OptionGroups.h"

#include <algorithm>
#include <functional>
#include <mutex>
#include <ranges>

namespace Qv {
namespace {
// True for documents of certain builds, which wrote link names that differ from those in the assets.
bool linksNeedRepair(const Document* document) {
  if (PersistenceOptionGroup::repairModeOn()) return true;
  const SoftwareVersion::VersionInfo version(document ? document->lastSavedSoftwareVersion() : 0);
  // Both ends belong to the range: with version 2.0, build 5357 qualifies and build 5358 doesn't.
  return version.majorNumber() == 2 && version.minorNumber() == 0 && version.buildNumber() >= 5278 &&
         version.buildNumber() <= 5357;
}

// Looks at the references of the asset itself, not at its segments. hasReferenceWith() needs this
// narrower answer to tell direct links from indirect ones.
bool hasReferenceNaming(const Asset* asset, const std::wstring& name) {
  for (unsigned i = 0; i < asset->refdAssets(); ++i)
    if (asset->xAssetRef(i)->linkName() == name) return true;
  return false;
}

// Counts segment items even if they aren't used at present, unlike namesUsedBySegments(), because
// a rename must reach their stored name too.
bool usesLinkName(const Asset* asset, const std::wstring& name) {
  if (hasReferenceNaming(asset, name)) return true;
  for (unsigned i = 0; i < asset->segments(); ++i)
    for (const auto& [key, item] : asset->segment(i)->impl()->xSegRefTable().xSegRefItems())
      if (item.linkName() == name) return true;
  return false;
}

// Calls the step for all assets, including those that an undo or redo may bring back. The step may close some of them.
void forEachAsset(const Document* document, const std::function<void(Asset*)>& step) {
  std::vector<Asset*> assets = document->impl()->collectAllAssets();
  const std::set<Asset*>& detached = document->impl()->detachedAssets();
  assets.insert(assets.end(), detached.begin(), detached.end());
  // The assets are copied into handles before the first step. One that an earlier step has closed
  // then gives null and is skipped, where a raw pointer would dangle.
  for (const AssetHandle& handle : std::vector<AssetHandle>(assets.begin(), assets.end()))
    if (Asset* const asset = handle.get()) step(asset);
}

void renameLinkInAsset(Asset* asset, const std::wstring& name, const std::wstring& newName) {
  for (unsigned i = 0; i < asset->refdAssets(); ++i)
    if (XAssetRef* const reference = asset->xAssetRef(i); reference->linkName() == name) reference->linkName(newName);
  for (unsigned i = 0; i < asset->segments(); ++i) asset->segment(i)->impl()->xSegRefTable().renameLink(name, newName);
  asset->markSmudge();
}
}

LinkMgr* LinkMgrImpl::get(SaveContext* context) {
  // One mutex serves all save contexts, so two threads that ask for the same context at once can't
  // both make a manager.
  static std::mutex making;
  const std::lock_guard lock(making);
  if (!context->linkMgr()) context->linkMgr(new LinkMgr(nullptr, context));
  return context->linkMgr();
}

LinkMgr* LinkMgrImpl::get(const Segment* segment) {
  // While the asset has a save context, its segments use the manager of that context instead of
  // the document's. The result is null if there is neither a context nor a document.
  if (SaveContext* const context = segment->asset() ? segment->asset()->impl()->saveContext() : nullptr)
    return get(context);
  return segment->document() ? LinkMgr::get(segment->document()) : nullptr;
}

// Both repair flags start with the same value. The first widens lookups by name, the second
// lookups by document. The second is read from the first, so the class must declare them in this
// order.
LinkMgrImpl::LinkMgrImpl(LinkMgr* manager, Document* document, SaveContext* context)
    : m_pLinkMgr(manager),
      m_pDocument(document),
      m_pSaveContext(context),
      m_bRepairModeOn1(linksNeedRepair(document)),
      m_bRepairModeOn2(m_bRepairModeOn1.load()) {}

// The index files links under this manager's address, and links held elsewhere may outlive it.
// Both must let go of it here.
LinkMgrImpl::~LinkMgrImpl() { LinkIndex::forget(m_pLinkMgr); }

// Every new link needs this path, so it must be quick. The registry knows the real path of most documents. For others
// it is looked up once and remembered.
std::wstring LinkMgrImpl::sourceDocPath() const {
  const std::wstring path = m_pSaveContext ? m_pSaveContext->path() : LinkUtility::originalPathOf(m_pDocument);
  if (m_pDocument)
    if (const auto [open, file] = DocumentMgr::get()->impl()->pathsOf(m_pDocument); open == path && !file.empty())
      return file;
  {
    const std::shared_lock lock(m_lock);
    // The remembered file counts only for the path it was looked up for. After the document has
    // moved, the paths differ and the lookup is repeated.
    if (m_source.path == path) return m_source.file;
  }
  // This runs without the lock, so two threads may do it at the same time. Path and file are
  // stored as a pair, so whichever comes last leaves a matching entry.
  std::wstring file = m_pSaveContext ? m_pSaveContext->linkBase() : LinkUtility::realPath(path);
  const std::lock_guard lock(m_lock);
  m_source = {path, file};
  return file;
}

void LinkMgrImpl::rebase() {
  // Computed once for all links, since they share the same source document.
  const std::wstring base = sourceDocPath();
  for (const Links& links : {allLinkInfos(), allTransientLinkInfos()})
    for (const auto& [name, link] : links) link->rebase(base);
}

// ---- The maps ----

LinkMgrImpl::LinkPtr LinkMgrImpl::find(const Links& links, const std::wstring& name) const {
  // The result shares ownership, so it stays usable if the link is removed after the unlock. The
  // map may also be a local one, as in addUsesOf().
  const std::shared_lock lock(m_lock);
  const auto found = links.find(name);
  return found == links.end() ? nullptr : found->second;
}

LinkMgrImpl::LinkPtr LinkMgrImpl::insert(Links& links, const LinkPtr& link) {
  AutoSaveGate::pass(nullptr);
  LinkUpdater::listenToDocuments();
  const std::wstring name = link->name();
  const std::lock_guard lock(m_lock);
  if (LinkUtility::isIndirectLink(link)) indirectLinksChanged();
  // If the name is taken, the map keeps its present link and the new one isn't added. So callers
  // must go on with the result, not with the link they passed.
  return links.emplace(name, link).first->second;
}

bool LinkMgrImpl::remove(Links& links, const std::wstring& name, bool removeAll) {
  AutoSaveGate::pass(nullptr);
  LinkPtr link;  // declared before the lock, so that the link is destroyed after the unlock
  const std::lock_guard lock(m_lock);
  const auto found = links.find(name);
  if (found == links.end()) return false;
  link = found->second;
  // With a count of 2, the first call leaves 1 and keeps the link, and the second reaches 0 and
  // erases it. A count of 0 is erased at once. The result is true even if just one use was
  // dropped.
  if (!removeAll && link->m_useCount > 0) --link->m_useCount;
  if (!removeAll && link->m_useCount > 0) return true;
  links.erase(found);
  if (&links == &m_links) {  // each removal also drops some entries whose links no longer exist
    // The entry is weak, so it doesn't keep the link alive; it serves removedLink(). The sweep
    // starts behind the new entry and ends at the first link that still exists.
    auto next = std::next(m_removedLinks.insert_or_assign(name, link).first);
    while (next != m_removedLinks.end() && next->second.expired()) next = m_removedLinks.erase(next);
  }
  if (LinkUtility::isIndirectLink(link)) indirectLinksChanged();
  return true;
}

LinkMgrImpl::LinkPtr LinkMgrImpl::removedLink(const std::wstring& name) const {
  LinkPtr link;  // declared before the lock, so that the link is destroyed after the unlock
  const std::shared_lock lock(m_lock);
  const auto found = m_removedLinks.find(name);
  // If a persistent link has the name now, the removed one isn't returned.
  if (found != m_removedLinks.end() && !m_links.contains(name)) link = found->second.lock();
  return link && link->name() == name ? link : nullptr;  // the link may have been added again and renamed since
}

// Compares the objects, since a different link may have taken the name.
bool LinkMgrImpl::holds(const LinkPtr& link) const { return link && find(m_links, link->name()) == link; }

unsigned LinkMgrImpl::numLinks() const {
  const std::shared_lock lock(m_lock);
  return static_cast<unsigned>(m_links.size());
}

unsigned LinkMgrImpl::numTransientLinks() const {
  const std::shared_lock lock(m_lock);
  return static_cast<unsigned>(m_transientLinks.size());
}

LinkMgrImpl::Links LinkMgrImpl::allLinkInfos() const {
  const std::shared_lock lock(m_lock);
  // A copy, so that a caller can change the map while it loops over the result, as findForRepair()
  // does when it renames.
  return m_links;
}

std::vector<LinkMgrImpl::LinkPtr> LinkMgrImpl::links() const {
  const std::shared_lock lock(m_lock);
  const auto links = std::views::values(m_links);
  return {links.begin(), links.end()};
}

LinkMgrImpl::Links LinkMgrImpl::allTransientLinkInfos() const {
  const std::shared_lock lock(m_lock);
  return m_transientLinks;
}

std::wstring LinkMgrImpl::toString() const {
  std::wstring text = formatText(L"Dumping link infos in document: %1%\n",
                                 m_pDocument ? m_pDocument->displayName() : m_pSaveContext->path());
  const auto add = [&](const Links& links, const wchar_t* head, const wchar_t* label) {
    text += formatText(std::wstring(head), links.size());
    unsigned number = 0;
    for (const auto& [name, link] : links) text += formatText(std::wstring(label), number++) + link->toString();
  };
  add(allLinkInfos(), L"Number of persistent links: %1%\n", L"Link %1%: ");
  add(allTransientLinkInfos(), L"Number of transient links: %1%\n", L"Transient Link %1%: ");
  return text;
}

// ---- Lookups ----

LinkMgrImpl::LinkPtr LinkMgrImpl::linkInfo(const std::wstring& name) {
  if (name.empty()) return nullptr;
  const LinkPtr link = find(m_links, name);
  // Repair is tried only after the exact name has failed, since it may rename a link.
  return link || !m_bRepairModeOn1 ? link : findForRepair(name);
}

LinkMgrImpl::LinkPtr LinkMgrImpl::findForRepair(const std::wstring& name) {
  // The name belongs to a transient link, so no persistent link may be renamed to it.
  if (transientLinkInfo(name)) return nullptr;
  const std::wstring wanted = foldedCase(name);
  for (const auto& [storedName, link] : allLinkInfos()) {
    // The stored name has to be part of the wanted one, whatever the case: a link stored as "CD"
    // fits "ab_cd". The first fit in map order wins, and after the rename the next lookup finds it
    // directly.
    if (wanted.find(foldedCase(storedName)) != std::wstring::npos) {
      rename(link, name);
      return link;
    }
    // A link found by this attribute keeps its own name, so later lookups come through here again.
    if (link->attributeValue("AlternateLinkName") == name) return link;
  }
  return nullptr;
}

std::vector<LinkMgrImpl::LinkPtr> LinkMgrImpl::linksTo(const Links& links, const Document* target) const {
  std::vector<LinkPtr> found;
  // The index returns names from both maps of the manager, and the lookup in `links` picks those
  // of one. The target is compared again, since it may have changed after the index released its
  // mutex.
  for (const std::wstring& name : LinkIndex::linkNames(m_pLinkMgr, target))
    if (LinkPtr link = find(links, name); link && link->m_pToDocument == target) found.push_back(std::move(link));
  return found;
}

std::vector<LinkMgrImpl::LinkPtr> LinkMgrImpl::linksWaitingFor(const Links& links, const Document* target) const {
  std::vector<LinkPtr> found;
  // In repair mode resting links are offered too, because isTargetOf() can then match by lineage
  // URN, whatever the path.
  for (const std::wstring& name : LinkIndex::waitingNames(m_pLinkMgr, target, /*all*/ m_bRepairModeOn2))
    if (LinkPtr link = find(links, name); link && !link->m_pToDocument) found.push_back(std::move(link));
  return found;
}

// Whether the target belongs to this persistent link, which has had no open target so far.
bool LinkMgrImpl::isTargetOf(LinkInfo& link, const Document* target) const {
  // Once the link has an open target, that alone decides.
  if (const Document* const open = link.toDocument()) return open == target;
  // With no usable path on either side, the lineage ids must match. A document that has a URL or a
  // local file version other than 0 is refused.
  if (link.toPath().empty() && (target->path().empty() || target->isRecoveredFile()))
    return target->localFileVersion() == 0 && target->url().empty() && target->lineageId() == link.lineageId();
  if (link.linkType() != ELinkType::eAuxiliary && link.linkType() != ELinkType::eDerived) {
    // Resolving the path can give the link an open target, so it is asked again afterwards.
    // Auxiliary and derived links skip this step, which may download.
    link.resolvedToPath_downloadIfNeeded();
    if (const Document* const open = link.toDocument()) return open == target;
  }
  // An empty URN never matches, or else all links without one would fit any document without one.
  if (!m_bRepairModeOn2 || link.lineageUrn().empty() || link.lineageUrn() != target->lineageUrl()) return false;
  link.pointAt(target);
  return true;
}

LinkMgrImpl::LinkPtr LinkMgrImpl::linkInfo(const Document* target) const {
  // A document has no persistent link to itself.
  if (!target || target == m_pDocument) return nullptr;
  // The names come sorted, so among several links to the target the first in alphabetical order is
  // returned each time.
  if (const std::vector<LinkPtr> known = linksTo(m_links, target); !known.empty()) return known.front();
  // Links that fail here rest afterwards, so lookups for other documents needn't resolve their
  // paths again.
  for (const LinkPtr& link : linksWaitingFor(m_links, target)) {
    if (isTargetOf(*link, target)) return link;
    // A link without a path may still be found by its lineage, so it doesn't rest.
    if (!link->toPath().empty()) LinkIndex::rest(*link);
  }
  return nullptr;
}

LinkMgrImpl::LinkPtr LinkMgrImpl::transientLinkInfo(const Document* target) const {
  // Unlike the persistent lookup, this one doesn't exclude the manager's own document.
  if (!target) return nullptr;
  if (const std::vector<LinkPtr> known = linksTo(m_transientLinks, target); !known.empty()) return known.front();
  for (const LinkPtr& link : linksWaitingFor(m_transientLinks, target)) {
    const bool hasPath = !link->resolvedToPath().empty();
    // Without a path, the lineage id is compared with the identifier of the document, not with its
    // lineage id as in isTargetOf().
    if (!hasPath && link->lineageId() == fromUuid(target->identifier())) link->pointAt(target);
    if (link->toDocument() == target) return link;
    if (hasPath) LinkIndex::rest(*link);
  }
  return nullptr;
}

std::wstring LinkMgrImpl::getLinkName(const Document* target) const {
  const LinkPtr link = linkInfo(target);
  // The random name isn't stored. Two calls for a document without a link give two different
  // names, so the caller must keep the first.
  return link ? link->name() : fromUuid(UuidGenerator::generateRandomUuid());
}

std::wstring LinkMgrImpl::getOldLinkName(const Document* source, const Document* target, bool useVersion) {
  // With useVersion the name depends on the target's current version, so it changes when that
  // version does.
  return fromUuid(source->identifier()) + L"_" + fromUuid(useVersion ? target->currentVersion() : target->identifier());
}

std::wstring LinkMgrImpl::getOldLinkName(const Document* document, bool useVersion) {
  if (!useVersion) return fromUuid(document->identifier());
  // A URL takes precedence over the version, so the name of a document with a URL stays the same
  // across its versions.
  return document->url().empty() ? fromUuid(document->currentVersion()) : document->url();
}

std::wstring LinkMgrImpl::getOldLinkName(const Segment* source, const Segment* target, bool useVersion) {
  // The source must belong to a document. A target without one gives an empty name.
  return target->document() ? getOldLinkName(source->document(), target->document(), useVersion) : std::wstring();
}

bool LinkMgrImpl::isLinkedDocumentLatest(const Document* target) const {
  if (target == m_pDocument) return true;
  const LinkPtr link = linkInfo(target);
  // No link to the target gives false, the same answer as an outdated one.
  return link && link->isLatestVersion();
}

void LinkMgrImpl::addUsesOf(const AssetManifest& closed) {
  std::optional<Links> saved;
  // Uses are added per reference: if the closed asset refers to a link twice, the link gains two
  // uses.
  for (const AssetManifest::Reference& reference : closed.references) {
    if (reference.linkName.empty()) continue;
    LinkPtr link = find(m_links, reference.linkName);
    if (!link) {  // A change that was not saved has removed the link. So it is copied from the saved package.
      // The saved links are read at most once, and only when a name is missing. A name found in
      // neither place is skipped.
      if (!saved) saved = savedLinks();
      link = find(*saved, reference.linkName);
    }
    if (link) copyLink(*link, /*addUse*/ true);
  }
}

// ---- Renaming ----

// Loads the assets that use the link before the link is renamed, since references in XML streams contain its name.
// Assets store the name too, so they are marked dirty.
void LinkMgrImpl::updateLinkName(const LinkPtr& link, const std::wstring& newName) {
  const std::wstring name = link->name();
  if (name == newName || !QV_CHECK(holds(link), "itr != m_links.end()") || !QV_CHECK(!newName.empty())) return;
  const LinkPtr namesake = find(m_links, newName);
  // A taken name is accepted only if both links lead to the same file, because rename() then
  // merges them.
  if (namesake && !QV_CHECK(leadToSameFile(*namesake, *link), L"The link name " + newName + L" is taken")) return;
  // The manager of a save context has no assets to load or mark.
  if (!m_pDocument) return rename(link, newName);
  // The loops below don't look into closed assets, so references there would keep the old name.
  if (!QV_CHECK(m_pDocument->impl()->closedAssets().all().empty(), "A closed asset may use the link")) return;
  const DocumentImpl::Busy busy(m_pDocument->impl());
  Status status;
  // All assets are loaded before one is marked or the name changes, so a failed load returns with
  // the link still under its old name. Unread XML may hide a use, so such assets are loaded in any
  // case.
  forEachAsset(m_pDocument, [&](Asset* asset) {
    if (asset->impl()->hasUnreadXml() || usesLinkName(asset, name)) asset->fullyInitializeIfNeeded(status);
  });
  if (!QV_CHECK(!status.isError(), status.toString())) return;
  // Asked again, because uses in formerly unread XML are visible only now.
  forEachAsset(m_pDocument, [&](Asset* asset) {
    if (usesLinkName(asset, name)) asset->markDirty(/*newRevision*/ true);
  });
  rename(link, newName);
}

// If another link has the new name already, that link stays and gets the uses of this link.
void LinkMgrImpl::rename(const LinkPtr& link, const std::wstring& newName) {
  AutoSaveGate::pass(nullptr);
  // Copied, since the old name is still needed for the assets after the link has got the new one.
  const std::wstring name = link->name();
  {
    const std::lock_guard lock(m_lock);
    if (m_links.erase(name) == 0) return;
    // The name changes between the erase and the insert, under m_lock, so no lookup finds the link
    // filed under a name that it doesn't have.
    link->write(link->m_name, newName);
    const auto [holder, isNew] = m_links.emplace(newName, link);
    // If the other link has 2 uses and this one 3, the other ends with 5. This link is then no
    // longer in m_links, though references to its old name now lead to the other.
    if (!isNew) holder->second->m_useCount += link->m_useCount;
    indirectLinksChanged();
  }
  // The block above has released m_lock, so lookups by other threads needn't wait for the assets.
  if (m_pDocument) forEachAsset(m_pDocument, [&](Asset* asset) { renameLinkInAsset(asset, name, newName); });
  const Irrevocable irrevocable;
  LinkMgrEvent event(link, newName, Event::eAfter);
  event.immediateFiringOnNonUIThread(true);
  LinkMgrEventSource::get()->fireLinkNameChanged(&event);
}

// ---- History ----

std::wstring LinkMgrImpl::nameInHistory(const LinkPtr& link) {
  // A persistent link is recorded by address rather than name, so the record still finds it after
  // a rename or after its removal from m_links.
  if (!link->isPersistent()) return link->name();
  // The address is unique, since m_linksInHistory keeps the link as long as this manager lives.
  std::wstring name = std::to_wstring(reinterpret_cast<std::uintptr_t>(link.get()));
  const std::lock_guard lock(m_lock);
  // Recording the same link again leaves the entry as it is.
  m_linksInHistory.emplace(name, link);
  return name;
}

LinkMgrImpl::LinkPtr LinkMgrImpl::linkInHistory(const std::wstring& name) const {
  // The order mirrors nameInHistory(): a transient link is recorded by its name, and the other
  // keys are addresses.
  const LinkPtr link = transientLinkInfo(name);
  return link ? link : find(m_linksInHistory, name);
}

// ---- Indirect links ----

LinkMgrImpl::LinkList LinkMgrImpl::indirectLinks() {
  // The flag is cleared before the map is read. A change during the rebuild sets it again for the
  // next call; clearing it afterwards would lose that change.
  if (!m_bIndirectLinksChanged.exchange(false)) return m_pIndirectLinks;
  std::vector<LinkPtr> links;
  for (const auto& [name, link] : allLinkInfos())
    if (LinkUtility::isIndirectLink(link)) links.push_back(link);
  // Ordered by address, because removeIndirectLinksNotIn() uses a binary search.
  std::sort(links.begin(), links.end());
  // Null stands for no links. A new list is made instead of changing the old one, so lists held
  // elsewhere stay as they were and a comparison of pointers reveals a change.
  m_pIndirectLinks = links.empty() ? nullptr : std::make_shared<const std::vector<LinkPtr>>(std::move(links));
  return m_pIndirectLinks;
}

void LinkMgrImpl::restoreIndirectLinks(const LinkList& wanted) {
  if (!wanted || wanted == indirectLinks()) return;
  for (const LinkPtr& link : *wanted) {
    // A link in the older list may have lost its indirect mark since. Then it isn't brought back.
    if (holds(link) || !LinkUtility::isIndirectLink(link)) continue;
    // The document may have moved while the link was out of the map.
    link->rebase(sourceDocPath());
    // The count left from before the removal no longer applies. With 1, a single removal takes the
    // link out again.
    link->m_useCount = 1;
    insert(m_links, link);
  }
}

// A link stays if a segment in the last save uses it: the next save may not write that segment again.
void LinkMgrImpl::removeIndirectLinksNotIn(const LinkList& wanted) {
  const LinkList present = indirectLinks();
  if (!present || present == wanted) return;
  const std::optional<std::set<std::wstring>> used = namesUsedBySegments();
  // Without a full view of the segments it is unknown which names are used, so nothing is removed.
  if (!used) return;
  // The loop runs over a list that the removals don't alter. If `wanted` is null, all indirect
  // links go whose names no segment uses.
  for (const LinkPtr& link : *present)
    if (!(wanted && std::binary_search(wanted->begin(), wanted->end(), link)) && !used->contains(link->name()))
      removeLink(link->name(), /*removeAll*/ true);
}

bool LinkMgrImpl::lacksParts() const {
  const auto lacksAny = [](const Document* document) {
    return std::ranges::any_of(document->impl()->collectAllAssets(),
                               [](const Asset* asset) { return asset->impl()->lacksTargets(); });
  };
  // While a target is lacking here or in a referenced document, the list of referenced documents
  // may be incomplete. Then removeUnusedIndirectLinks() doesn't use it to drop links.
  return lacksAny(m_pDocument) ||
         std::ranges::any_of(AssetDependencyMgr::get().refdDocumentsAll(m_pDocument), lacksAny);
}

// A link whose target is not open may still be needed. So only links with an open target are removed because of their
// target.
void LinkMgrImpl::removeUnusedIndirectLinks() {
  std::vector<LinkPtr> indirect;
  for (const auto& [name, link] : allLinkInfos())
    if (LinkUtility::isIndirectLink(link)) indirect.push_back(link);
  if (indirect.empty()) return;
  const std::optional<std::set<std::wstring>> used = namesUsedBySegments();
  if (!used) return;
  const auto children = AssetDependencyMgr::get().refdDocumentsAll(m_pDocument);
  const bool areAllKnown = !lacksParts();
  for (const LinkPtr& link : indirect) {
    const Document* const target = link->toDocument();
    // A link that no segment uses is removed. One in use is removed only if no parts are lacking,
    // its target is open and that target isn't among the referenced documents.
    if (!used->contains(link->name()) || (areAllKnown && target && !children.contains(target)))
      removeLink(link->name(), /*removeAll*/ true);
  }
}

void LinkMgrImpl::markIndirect(LinkInfo& link) {
  link.addAttribute(LinkUtility::IndirectLinkAttribute, L"true");
  link.addAttribute(LinkUtility::PersistCloudLinkAttribute, L"false");
}

void LinkMgrImpl::restoreIndirectMark(const LinkPtr& link) {
  if (link->linkType() != ELinkType::eAuxiliary || !link->isPersistent() || LinkUtility::isIndirectLink(link)) return;
  const LinkMgr* const manager = link->linkMgr();
  // No asset reference has the name, so the link can serve only segments, and that makes it
  // indirect. The manager needs a document, since its assets are searched.
  if (manager && manager->document() && !manager->impl()->hasReferenceWith(link->name())) markIndirect(*link);
}

std::map<std::wstring, unsigned> LinkMgrImpl::usesForUndo() const {
  // Two detached assets that each refer once to the link "a" give a count of 2. linksToStore()
  // subtracts this from the use count of the link.
  std::map<std::wstring, unsigned> uses;
  if (m_pDocument)
    for (const Asset* const gone : m_pDocument->impl()->detachedAssets())
      for (unsigned i = 0; i < gone->refdAssets(); ++i)
        if (const std::wstring& name = gone->xAssetRef(i)->linkName(); !name.empty()) ++uses[name];
  return uses;
}

// The links that the file must contain. Uses by deleted and undone assets are ignored. Otherwise the file would need
// documents that nothing in it refers to.
std::vector<StoredLink> LinkMgrImpl::linksToStore() const {
  const std::map<std::wstring, unsigned> released = usesForUndo();
  // The search through assets and segments is made only if detached assets hold any uses.
  // Otherwise the use counts can be stored as they are.
  const std::optional<std::set<std::wstring>> used = released.empty() ? std::nullopt : namesInUse();
  std::vector<StoredLink> stored;
  for (const auto& [name, link] : allLinkInfos()) {
    const auto found = released.find(name);
    // With 5 uses, 2 of them by detached assets, 3 are stored. With 2 and 2, the link is left out
    // unless its name is still in use or that can't be determined; then it is stored with 1.
    const unsigned uses = link->useCount();
    if (found == released.end())
      stored.push_back({link, uses});
    else if (uses > found->second)
      stored.push_back({link, uses - found->second});
    else if (!used || used->contains(name))
      stored.push_back({link, 1});
  }
  return stored;
}

bool LinkMgrImpl::hasReferenceWith(const std::wstring& name) const {
  // A name without a persistent link gives false, like a link that no asset refers to.
  if (!find(m_links, name)) return false;
  const std::vector<Asset*> assets = m_pDocument->impl()->collectAllAssets();
  return std::any_of(assets.begin(), assets.end(),
                     [&](const Asset* asset) { return hasReferenceNaming(asset, name); }) ||
         m_pDocument->impl()->closedAssets().usesLink(name);
}

std::optional<std::set<std::wstring>> LinkMgrImpl::namesInUse() const {
  std::optional<std::set<std::wstring>> names = namesUsedBySegments();
  // An unknown result stays unknown. The asset references alone would make linksToStore() drop
  // links that unseen segments need.
  if (names)
    for (const Asset* const asset : m_pDocument->impl()->collectAllAssets())
      for (unsigned i = 0; i < asset->refdAssets(); ++i) names->insert(asset->xAssetRef(i)->linkName());
  return names;
}

std::optional<std::set<std::wstring>> LinkMgrImpl::namesUsedBySegments() const {
  std::set<std::wstring> names;
  const std::vector<Asset*> assets = m_pDocument->impl()->collectAllAssets();
  // Closed assets and unread XML may use names that can't be seen here. The empty optional says so
  // and differs from an empty set, which means that no segment uses a link. Callers then keep the
  // links in doubt.
  if (!m_pDocument->impl()->closedAssets().all().empty() ||
      std::any_of(assets.begin(), assets.end(), [](const Asset* asset) { return asset->impl()->hasUnreadXml(); }))
    return std::nullopt;
  // Detached assets aren't searched, and items that are no longer used don't count.
  for (const Asset* const asset : assets)
    for (unsigned i = 0; i < asset->segments(); ++i)
      for (const auto& [key, item] : asset->segment(i)->impl()->xSegRefTable().xSegRefItems())
        if (item.isUsed()) names.insert(item.linkName());
  return names;
}
}
