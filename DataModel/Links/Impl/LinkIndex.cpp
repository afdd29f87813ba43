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

struct IndexedLinks {
  std::mutex mutex;
  LinksByTarget byTarget;
  std::unordered_map<const LinkMgr*, LinksByTarget> byManager;  // Null target: those that wait and don't rest.
  std::unordered_map<const LinkMgr*, std::unordered_map<std::wstring, std::unordered_set<LinkInfo*>>> resting;
  std::unordered_map<const LinkInfo*, std::wstring> restingPaths;
  std::unordered_map<std::wstring, std::unordered_set<const LinkMgr*>> managersByLineage;
  std::unordered_map<const LinkMgr*, std::vector<std::wstring>> lineagesByManager;
};

IndexedLinks& indexedLinks() {
  static IndexedLinks& links = *new IndexedLinks;  // Static destructors still close documents.
  return links;
}

template <class Links, class Key>
void unfileLink(Links& links, const Key& key, LinkInfo* link) {
  const auto found = links.find(key);
  found->second.erase(link);
  if (found->second.empty()) links.erase(found);
}

void wake(IndexedLinks& index, const LinkMgr* manager, LinkInfo* link) {
  const auto path = index.restingPaths.extract(link);
  if (!path) return;
  unfileLink(index.resting[manager], path.mapped(), link);
  index.byManager[manager][nullptr].insert(link);
}

std::vector<std::wstring> sortedNames(const std::vector<const LinkInfo*>& links) {
  std::vector<std::wstring> names;
  for (const LinkInfo* const link : links) names.push_back(link->name());
  std::sort(names.begin(), names.end());
  return names;
}
}

void LinkIndex::refile(LinkInfo& link, LinkMgr* manager, Document* target) {
  IndexedLinks& index = indexedLinks();
  const LinkMgr* const formerManager = link.m_pLinkMgr;
  const Document* const formerTarget = link.m_pToDocument;
  if (manager == formerManager && target == formerTarget) return;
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
    const std::lock_guard lock(indexedLinks().mutex);
    refile(link, manager, link.m_pToDocument);
  }
  noteLineage(link);
}

void LinkIndex::noteLineage(const LinkInfo& link) {
  const std::wstring lineage = link.lineageUrn();
  if (lineage.empty()) return;
  IndexedLinks& index = indexedLinks();
  const std::lock_guard lock(index.mutex);
  const LinkMgr* const manager = link.m_pLinkMgr;
  if (manager && index.managersByLineage[lineage].insert(manager).second)
    index.lineagesByManager[manager].push_back(lineage);
}

void LinkIndex::setTarget(LinkInfo& link, Document* target) {
  if (link.m_pToDocument == target) return;
  const std::lock_guard lock(indexedLinks().mutex);
  refile(link, link.m_pLinkMgr, target);
}

// A closing document leaves the registry before it is forgotten here.
bool LinkIndex::setTargetIfOpen(LinkInfo& link, Document* target) {
  const std::lock_guard lock(indexedLinks().mutex);
  if (!DocumentMgr::get()->isValid(target, /*acceptOpening*/ false)) return false;
  refile(link, link.m_pLinkMgr, target);
  return true;
}

void LinkIndex::forget(LinkInfo& link) {
  const std::lock_guard lock(indexedLinks().mutex);
  refile(link, nullptr, nullptr);
}

void LinkIndex::forget(const Document* document) {
  IndexedLinks& index = indexedLinks();
  const std::lock_guard lock(index.mutex);
  const auto found = index.byTarget.find(document);
  if (found == index.byTarget.end()) return;
  for (LinkInfo* const link : std::vector(found->second.begin(), found->second.end())) {
    link->m_status = LinkMgmtType::ELinkStatus::eUnknown;
    refile(*link, link->m_pLinkMgr, nullptr);
  }
}

void LinkIndex::forget(const LinkMgr* manager) {
  IndexedLinks& index = indexedLinks();
  const std::lock_guard lock(index.mutex);
  if (const auto lineages = index.lineagesByManager.extract(manager))
    for (const std::wstring& lineage : lineages.mapped()) {
      const auto found = index.managersByLineage.find(lineage);
      found->second.erase(manager);
      if (found->second.empty()) index.managersByLineage.erase(found);
    }
  if (const auto resting = index.resting.extract(manager))
    for (const auto& [path, links] : resting.mapped())
      for (LinkInfo* const link : links) {
        index.restingPaths.erase(link);
        link->m_pLinkMgr = nullptr;
      }
  const auto entry = index.byManager.extract(manager);
  if (!entry) return;
  for (const auto& [target, links] : entry.mapped())
    for (LinkInfo* const link : links) link->m_pLinkMgr = nullptr;
}

void LinkIndex::rest(LinkInfo& link) {
  IndexedLinks& index = indexedLinks();
  const std::lock_guard lock(index.mutex);
  const LinkMgr* const manager = link.m_pLinkMgr;
  if (!manager || link.m_pToDocument) return;
  const auto [path, isNew] = index.restingPaths.try_emplace(&link, link.resolvedToPath());
  if (!isNew) return;
  unfileLink(index.byManager[manager], nullptr, &link);
  index.resting[manager][path->second].insert(&link);
}

void LinkIndex::reconsider(LinkInfo& link) {
  IndexedLinks& index = indexedLinks();
  const std::lock_guard lock(index.mutex);
  wake(index, link.m_pLinkMgr, &link);
}

std::vector<std::wstring> LinkIndex::linkNames(const LinkMgr* manager, const Document* target) {
  IndexedLinks& index = indexedLinks();
  const std::lock_guard lock(index.mutex);
  const auto ofManager = index.byManager.find(manager);
  if (ofManager == index.byManager.end()) return {};
  const auto links = ofManager->second.find(target);
  if (links == ofManager->second.end()) return {};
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
  if (const auto ofManager = index.byManager.find(manager); ofManager != index.byManager.end())
    if (const auto awake = ofManager->second.find(nullptr); awake != ofManager->second.end()) add(awake->second);
  if (const auto resting = index.resting.find(manager); resting != index.resting.end()) {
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
  for (LinkInfo* const link : found->second) visit(*link);
}

std::set<const Document*> LinkIndex::documentsLinkingTo(const Document* target, const std::wstring& lineageUrn) {
  IndexedLinks& index = indexedLinks();
  std::set<const Document*> documents;
  const auto add = [&](const LinkMgr* manager) {
    if (manager && manager->document()) documents.insert(manager->document());
  };
  const std::lock_guard lock(index.mutex);
  if (const auto links = index.byTarget.find(target); links != index.byTarget.end())
    for (const LinkInfo* const link : links->second) add(link->m_pLinkMgr);
  if (const auto managers = index.managersByLineage.find(lineageUrn); managers != index.managersByLineage.end())
    for (const LinkMgr* const manager : managers->second) add(manager);
  return documents;
}
}
