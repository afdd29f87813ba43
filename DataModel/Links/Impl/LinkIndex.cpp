/*
 * Keeps one process-wide index of links under a single mutex, searchable by open target, by
 * manager and by lineage URN. The manager and target fields of a link are written together with
 * their index entries, so both change under the same lock. A link with a manager but no target
 * either waits under the null target or rests under its resolved path, and a change of manager or
 * target wakes it first. Queries return names or documents rather than links, so a caller looks
 * the links up again and must expect them to have changed.
 */
#include "DataModel/Links/Impl/LinkIndex.h"

#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"

#include <algorithm>
#include <mutex>
#include <unordered_map>
#include <unordered_set>

namespace Qv {
namespace {
using LinksByTarget = std::unordered_map<const Document*, std::unordered_set<LinkInfo*>>;
using LinksByManager = std::unordered_map<const LinkMgr*, std::unordered_set<LinkInfo*>>;

// The pointers own nothing. A link, document or manager must be forgotten before its memory is
// freed. Otherwise a later lookup could reach a dead object or match a new one at the same
// address.
struct IndexedLinks {
  std::mutex mutex;
  LinksByTarget byTarget;
  // The links of each manager by their open target. Those under null look for one; those that rest are in `resting`.
  std::unordered_map<const LinkMgr*, LinksByTarget> byManager;
  // The inner key is the path the link resolved to when it began to rest. Meanwhile the link is
  // not in byManager.
  std::unordered_map<const LinkMgr*, std::unordered_map<std::wstring, std::unordered_set<LinkInfo*>>> resting;
  // Keeps the key used in `resting`, because the link may resolve to another path by the time it
  // is taken out.
  std::unordered_map<const LinkInfo*, std::wstring> restingPaths;
  std::unordered_map<std::wstring, LinksByManager> byLineage;
  // Tells where byLineage has each link.
  std::unordered_map<const LinkInfo*, std::pair<std::wstring, const LinkMgr*>> lineages;
};

IndexedLinks& indexedLinks() {
  static IndexedLinks& links = *new IndexedLinks;  // never destroyed, since static destructors still close documents
  return links;
}

// Also drops the set when its last link leaves, so no empty set stays behind under the address of
// a closed document.
template <class Links, class Key>
void unfileLink(Links& links, const Key& key, LinkInfo* link) {
  const auto found = links.find(key);
  if (found == links.end()) return;  // there was no memory to add the link, so it isn't here
  found->second.erase(link);
  if (found->second.empty()) links.erase(found);
}

// Moves a resting link back among those that wait under null. The caller holds the mutex and
// passes the manager that the link was filed under, since restingPaths doesn't record it. Nothing
// happens if the link isn't resting.
void wake(IndexedLinks& index, const LinkMgr* manager, LinkInfo* link) {
  const auto path = index.restingPaths.extract(link);
  if (!path) return;
  unfileLink(index.resting[manager], path.mapped(), link);
  index.byManager[manager][nullptr].insert(link);
}

// Goes by the URN and manager noted in `lineages`, not by those of the link, which may have
// changed since. The caller holds the mutex.
void unfileLineage(IndexedLinks& index, LinkInfo* link) {
  const auto filed = index.lineages.extract(link);
  if (!filed) return;
  const auto& [lineage, manager] = filed.mapped();
  const auto managers = index.byLineage.find(lineage);
  unfileLink(managers->second, manager, link);
  if (managers->second.empty()) index.byLineage.erase(managers);
}

// The sets have no order of their own. Without the sort, the link that LinkMgrImpl picks when
// several lead to one target could vary between runs.
std::vector<std::wstring> sortedNames(const std::vector<const LinkInfo*>& links) {
  std::vector<std::wstring> names;
  for (const LinkInfo* const link : links) names.push_back(link->name());
  std::sort(names.begin(), names.end());
  return names;
}
}

// The old fields tell where the link is filed, so they are overwritten last. The caller must hold
// the mutex. Without a manager the link is filed by target alone; without a target it waits under
// null.
void LinkIndex::refile(LinkInfo& link, LinkMgr* manager, Document* target) {
  IndexedLinks& index = indexedLinks();
  const LinkMgr* const formerManager = link.m_pLinkMgr;
  const Document* const formerTarget = link.m_pToDocument;
  // This also lets a resting link go on resting when nothing changes.
  if (manager == formerManager && target == formerTarget) return;
  // A resting link isn't in byManager. Without this step it would stay in `resting` under its
  // former manager.
  wake(index, formerManager, &link);
  if (formerManager) unfileLink(index.byManager[formerManager], formerTarget, &link);
  if (formerTarget) unfileLink(index.byTarget, formerTarget, &link);
  if (manager) index.byManager[manager][target].insert(&link);
  if (target) index.byTarget[target].insert(&link);
  link.m_pLinkMgr = manager;
  link.m_pToDocument = target;
}

void LinkIndex::setManager(LinkInfo& link, LinkMgr* manager) {
  {
    // The block ends before noteLineage() locks the same mutex, which isn't recursive.
    const std::lock_guard lock(indexedLinks().mutex);
    refile(link, manager, link.m_pToDocument);
  }
  // byLineage groups links by manager, so the entry must follow the new manager. With a null
  // manager it is removed.
  noteLineage(link);
}

void LinkIndex::noteLineage(LinkInfo& link) {
  const std::wstring lineage = link.lineageUrn();
  IndexedLinks& index = indexedLinks();
  const std::lock_guard lock(index.mutex);
  // Removing the old entry first keeps a link under one URN at most. A link that has lost its
  // manager or URN then stays out.
  unfileLineage(index, &link);
  const LinkMgr* const manager = link.m_pLinkMgr;
  if (!manager || lineage.empty()) return;
  // This comes before the note in `lineages`, because unfileLineage() counts on finding the URN
  // here for a link that is noted there.
  index.byLineage[lineage][manager].insert(&link);
  index.lineages.emplace(&link, std::pair(lineage, manager));
}

void LinkIndex::setTarget(LinkInfo& link, Document* target) {
  if (link.m_pToDocument == target) return;
  const std::lock_guard lock(indexedLinks().mutex);
  refile(link, link.m_pLinkMgr, target);
}

// A closing document is removed from DocumentMgr before its links are forgotten here. So the check and the change must
// be made under one lock.
bool LinkIndex::setTargetIfOpen(LinkInfo& link, Document* target) {
  const std::lock_guard lock(indexedLinks().mutex);
  // On false, the link keeps its former target and its place in the index.
  if (!DocumentMgr::get()->isValid(target, /*acceptOpening*/ false)) return false;
  refile(link, link.m_pLinkMgr, target);
  return true;
}

void LinkIndex::forget(LinkInfo& link) {
  const std::lock_guard lock(indexedLinks().mutex);
  // The lineage entry is removed separately, since refile() deals with manager and target only.
  unfileLineage(indexedLinks(), &link);
  refile(link, nullptr, nullptr);
}

void LinkIndex::forget(const Document* document) {
  IndexedLinks& index = indexedLinks();
  const std::lock_guard lock(index.mutex);
  const auto found = index.byTarget.find(document);
  if (found == index.byTarget.end()) return;
  // The loop needs a copy: refile() erases from this set and drops it together with its last link.
  for (LinkInfo* const link : std::vector(found->second.begin(), found->second.end())) {
    link->m_status = LinkMgmtType::ELinkStatus::eUnknown;
    // A link that has a manager now waits under null, so a document opened later can become its
    // target.
    refile(*link, link->m_pLinkMgr, nullptr);
  }
}

void LinkIndex::forget(const LinkMgr* manager) {
  IndexedLinks& index = indexedLinks();
  const std::lock_guard lock(index.mutex);
  // The links keep their targets and stay in byTarget. refile() isn't needed, since the manager's
  // maps are extracted and vanish as a whole.
  const auto leave = [&](const std::unordered_set<LinkInfo*>& links) {
    for (LinkInfo* const link : links) {
      unfileLineage(index, link);
      index.restingPaths.erase(link);
      link->m_pLinkMgr = nullptr;
    }
  };
  if (const auto resting = index.resting.extract(manager))
    for (const auto& [path, links] : resting.mapped()) leave(links);
  if (const auto entry = index.byManager.extract(manager))
    for (const auto& [target, links] : entry.mapped()) leave(links);
}

void LinkIndex::rest(LinkInfo& link) {
  IndexedLinks& index = indexedLinks();
  const std::lock_guard lock(index.mutex);
  const LinkMgr* const manager = link.m_pLinkMgr;
  // Checked under the mutex, since the link may have got a target after the caller looked.
  if (!manager || link.m_pToDocument) return;
  // A second call finds the entry and changes nothing, so the link stays filed under the path of
  // the first call.
  const auto [path, isNew] = index.restingPaths.try_emplace(&link, link.resolvedToPath());
  if (!isNew) return;
  unfileLink(index.byManager[manager], nullptr, &link);
  index.resting[manager][path->second].insert(&link);
}

void LinkIndex::reconsider(LinkInfo& link) {
  IndexedLinks& index = indexedLinks();
  const std::lock_guard lock(index.mutex);
  // Without this, a link whose path has changed would still be offered only for documents at its
  // old path.
  wake(index, link.m_pLinkMgr, &link);
}

std::vector<std::wstring> LinkIndex::linkNames(const LinkMgr* manager, const Document* target) {
  IndexedLinks& index = indexedLinks();
  const std::lock_guard lock(index.mutex);
  const auto ofManager = index.byManager.find(manager);
  if (ofManager == index.byManager.end()) return {};
  // A null target finds the links that wait, but not those at rest.
  const auto links = ofManager->second.find(target);
  if (links == ofManager->second.end()) return {};
  return sortedNames({links->second.begin(), links->second.end()});
}

std::vector<std::wstring> LinkIndex::linkNames(const LinkMgr* manager, const std::wstring& lineageUrn) {
  IndexedLinks& index = indexedLinks();
  const std::lock_guard lock(index.mutex);
  // An empty URN finds nothing, since noteLineage() doesn't file links under it.
  const auto managers = index.byLineage.find(lineageUrn);
  if (managers == index.byLineage.end()) return {};
  const auto links = managers->second.find(manager);
  if (links == managers->second.end()) return {};
  return sortedNames({links->second.begin(), links->second.end()});
}

std::vector<std::wstring> LinkIndex::waitingNames(const LinkMgr* manager, const Document* target, bool all) {
  const auto [path, file] = DocumentMgr::get()->impl()->pathsOf(target);
  IndexedLinks& index = indexedLinks();
  std::vector<const LinkInfo*> waiting;
  const auto add = [&](const std::unordered_set<LinkInfo*>& links) {
    waiting.insert(waiting.end(), links.begin(), links.end());
  };
  const std::lock_guard lock(index.mutex);
  // Links that are awake are offered for any target, since none of them has been reduced to a path
  // yet.
  if (const auto ofManager = index.byManager.find(manager); ofManager != index.byManager.end())
    if (const auto awake = ofManager->second.find(nullptr); awake != ofManager->second.end()) add(awake->second);
  if (const auto resting = index.resting.find(manager); resting != index.resting.end()) {
    // A resting link fits if it is filed under either path of the document. If both paths are
    // equal, the set holds one key, so a name isn't listed twice.
    for (const std::wstring& key : std::set{path, file})
      if (const auto links = resting->second.find(key); !all && links != resting->second.end()) add(links->second);
    for (const auto& [key, links] : resting->second)
      if (all) add(links);
  }
  return sortedNames(waiting);
}

void LinkIndex::forEachLinkTo(const Document* document, const std::function<void(LinkInfo&)>& visit) {
  IndexedLinks& index = indexedLinks();
  const std::lock_guard lock(index.mutex);
  const auto found = index.byTarget.find(document);
  if (found == index.byTarget.end()) return;
  // The function runs while the set is being walked. A change of target from inside it would lock
  // the mutex again and alter this set.
  for (LinkInfo* const link : found->second) visit(*link);
}

std::set<const Document*> LinkIndex::documentsLinkingTo(const Document* target, const std::wstring& lineageUrn) {
  IndexedLinks& index = indexedLinks();
  std::set<const Document*> documents;
  const auto add = [&](const LinkMgr* manager) {
    // The manager of a save context has no document, so it adds nothing.
    if (manager && manager->document()) documents.insert(manager->document());
  };
  const std::lock_guard lock(index.mutex);
  // A document found both by target and by lineage appears once, since the result is a set.
  if (const auto links = index.byTarget.find(target); links != index.byTarget.end())
    for (const LinkInfo* const link : links->second) add(link->m_pLinkMgr);
  if (const auto managers = index.byLineage.find(lineageUrn); managers != index.byLineage.end())
    for (const auto& [manager, links] : managers->second) add(manager);
  return documents;
}
}
