#include "DataModel/Links/Impl/LinkIndex.h"

#include "DataModel/Document/DocumentMgr.h"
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
  std::unordered_map<const LinkMgr*, LinksByTarget> byManager;  // Here the null target counts too.
  std::unordered_map<std::wstring, std::unordered_set<const LinkMgr*>> managersByLineage;
  std::unordered_map<const LinkMgr*, std::vector<std::wstring>> lineagesByManager;
};

IndexedLinks& indexedLinks() {
  static IndexedLinks& links = *new IndexedLinks;  // Static destructors still close documents.
  return links;
}

void unfileLink(LinksByTarget& links, const Document* target, LinkInfo* link) {
  const auto found = links.find(target);
  found->second.erase(link);
  if (found->second.empty()) links.erase(found);
}
}

void LinkIndex::refile(LinkInfo& link, LinkMgr* manager, Document* target) {
  IndexedLinks& index = indexedLinks();
  const LinkMgr* const formerManager = link.m_pLinkMgr;
  const Document* const formerTarget = link.m_pToDocument;
  if (manager == formerManager && target == formerTarget) return;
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
  const auto entry = index.byManager.extract(manager);
  if (!entry) return;
  for (const auto& [target, links] : entry.mapped())
    for (LinkInfo* const link : links) link->m_pLinkMgr = nullptr;
}

std::vector<std::wstring> LinkIndex::linkNames(const LinkMgr* manager, const Document* target) {
  IndexedLinks& index = indexedLinks();
  std::vector<std::wstring> names;
  const std::lock_guard lock(index.mutex);
  const auto ofManager = index.byManager.find(manager);
  if (ofManager == index.byManager.end()) return names;
  const auto links = ofManager->second.find(target);
  if (links == ofManager->second.end()) return names;
  for (const LinkInfo* const link : links->second) names.push_back(link->name());
  std::sort(names.begin(), names.end());
  return names;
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
