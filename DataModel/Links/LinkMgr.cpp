/*
 * Gives a document its link manager on first demand and passes the manager's calls on to
 * LinkMgrImpl, which does the work on the links. What this layer adds is the note to the document:
 * after a persistent link was created or updated, or a link was renamed or removed, the document
 * is told that the next save must write the links. The implementation acts first and the note
 * follows, so a removal that removes nothing leaves no note. Lookups and the removal of transient
 * links leave none here either.
 */
#include "DataModel/Links/LinkMgr.h"

#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Links/Impl/LinkMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"

#include <algorithm>
#include <mutex>

namespace Qv {
namespace {
// Makes sure that the next save writes the links, even after an undo, since no undo takes back their changes.
void noteLastingChange(const Document* document) {
  if (document) document->impl()->noteLastingChange();
}

// Passes the link through unchanged, so that a method that makes or updates a link can return it
// in one expression. A null link and a link that isn't persistent leave no note.
std::shared_ptr<LinkInfo> lasting(const Document* document, std::shared_ptr<LinkInfo> link) {
  if (link && link->isPersistent()) noteLastingChange(document);
  return link;
}
}

// The first lookup takes no lock of its own. The second one, under the lock, is needed because two
// threads can both find no manager: the first makes one, and the other, which waited, must find it
// instead of replacing it. The one mutex serves all documents. Unlike find(), this needs a
// document that isn't null.
LinkMgr* LinkMgr::get(Document* document) {
  if (LinkMgr* const manager = find(document)) return manager;
  static std::mutex making;
  const std::lock_guard lock(making);
  if (!find(document)) document->impl()->linkMgr(new LinkMgr(document, nullptr));
  return find(document);
}

// Makes no manager, so the result is also null for a document that has none yet.
LinkMgr* LinkMgr::find(const Document* document) { return document ? document->impl()->linkMgr() : nullptr; }

// The implementation gets `this` before m_pImpl is set, so its constructor must not call the
// manager's forwarding methods.
LinkMgr::LinkMgr(Document* document, SaveContext* context) : m_pImpl(new LinkMgrImpl(this, document, context)) {}
LinkMgr::~LinkMgr() { delete m_pImpl; }

Document* LinkMgr::document() const { return m_pImpl->document(); }
SaveContext* LinkMgr::saveContext() const { return m_pImpl->saveContext(); }
std::wstring LinkMgr::sourceDocPath() const { return m_pImpl->sourceDocPath(); }
bool LinkMgr::repairModeOn1() const { return m_pImpl->repairModeOn1(); }
void LinkMgr::repairModeOn1(bool on) { m_pImpl->repairModeOn1(on); }
bool LinkMgr::repairModeOn2() const { return m_pImpl->repairModeOn2(); }
void LinkMgr::repairModeOn2(bool on) { m_pImpl->repairModeOn2(on); }

// ---- Making links ----

std::shared_ptr<LinkInfo> LinkMgr::createLink(const std::wstring& name, const std::wstring& path, ELinkType type,
                                              EPathType pathType, bool addUse, bool persistent) {
  return lasting(document(), m_pImpl->createLink(name, path, type, pathType, addUse, persistent));
}

std::shared_ptr<LinkInfo> LinkMgr::createLink(const std::wstring& name, const Document* target, ELinkType type,
                                              EPathType pathType, bool addUse, bool persistent) {
  return lasting(document(), m_pImpl->createLink(name, target, type, pathType, addUse, persistent));
}

std::shared_ptr<LinkInfo> LinkMgr::createLink(const std::wstring& name, const std::wstring& versionUrn,
                                              const std::wstring& resolvedPath, ELinkType type, bool addUse,
                                              bool persistent) {
  return lasting(document(), m_pImpl->createLink(name, versionUrn, resolvedPath, type, addUse, persistent));
}

// ---- Lookups ----

std::shared_ptr<LinkInfo> LinkMgr::linkInfo(const std::wstring& name) const { return m_pImpl->linkInfo(name); }
std::shared_ptr<LinkInfo> LinkMgr::linkInfo(const Document* target) const { return m_pImpl->linkInfo(target); }

std::shared_ptr<LinkInfo> LinkMgr::transientLinkInfo(const std::wstring& name) const {
  return m_pImpl->transientLinkInfo(name);
}

std::wstring LinkMgr::getLinkName(const Document* target) const { return m_pImpl->getLinkName(target); }
bool LinkMgr::isLinkedDocumentLatest(const Document* target) const { return m_pImpl->isLinkedDocumentLatest(target); }
unsigned LinkMgr::numLinks() const { return m_pImpl->numLinks(); }
unsigned LinkMgr::numTransientLinks() const { return m_pImpl->numTransientLinks(); }
LinkMgr::Links LinkMgr::allLinkInfos() const { return m_pImpl->allLinkInfos(); }
LinkMgr::Links LinkMgr::allTransientLinkInfos() const { return m_pImpl->allTransientLinkInfos(); }

// The names are appended, so what the vector already holds stays.
void LinkMgr::allLinkNames(std::vector<std::wstring>& names) const {
  for (const auto& [name, link] : allLinkInfos()) names.push_back(name);
}

void LinkMgr::allTransientLinkNames(std::vector<std::wstring>& names) const {
  for (const auto& [name, link] : allTransientLinkInfos()) names.push_back(name);
}

std::wstring LinkMgr::toString() const { return m_pImpl->toString(); }

// ---- Changes ----

std::shared_ptr<LinkInfo> LinkMgr::updateLink(const std::wstring& name, const std::wstring& path, ELinkType type,
                                              EPathType pathType) {
  return lasting(document(), m_pImpl->updateLink(name, path, type, pathType));
}

std::shared_ptr<LinkInfo> LinkMgr::updateLink(const std::wstring& name, const std::wstring& versionUrn,
                                              ELinkType type) {
  return lasting(document(), m_pImpl->updateLink(name, versionUrn, /*resolvedPath*/ L"", type));
}

// The note is made whatever kind of link was renamed, since isPersistent() isn't asked here.
void LinkMgr::updateLinkName(const std::shared_ptr<LinkInfo>& link, const std::wstring& newName) {
  m_pImpl->updateLinkName(link, newName);
  noteLastingChange(document());
}

bool LinkMgr::removeLink(const std::wstring& name, bool removeAll) {
  const bool isRemoved = m_pImpl->removeLink(name, removeAll);
  if (isRemoved) noteLastingChange(document());
  return isRemoved;
}

bool LinkMgr::removeTransientLink(const std::wstring& name, bool removeAll) {
  return m_pImpl->removeTransientLink(name, removeAll);
}

// ---- Files ----

void LinkMgr::resolveLinks(Status& status) { m_pImpl->resolveLinks(status); }

// Without links the result is eFullyResolved, because all_of() is true for an empty list. Of three
// links, one fully resolved gives ePartiallyResolved and none gives eUnresolved. A link that is
// itself only partially resolved counts as not resolved, so a list of just such links gives
// eUnresolved.
LinkMgmtType::ELinkStatus LinkMgr::resolutionStatus() const {
  using LinkMgmtType::ELinkStatus;
  const Links links = allLinkInfos();
  const auto isResolved = [](const auto& entry) { return entry.second->status() == ELinkStatus::eFullyResolved; };
  if (std::all_of(links.begin(), links.end(), isResolved)) return ELinkStatus::eFullyResolved;
  return std::any_of(links.begin(), links.end(), isResolved) ? ELinkStatus::ePartiallyResolved
                                                             : ELinkStatus::eUnresolved;
}

// Returns only the first of the two results, but fills `links` in the same way.
bool LinkMgr::readLinksFromDisk(const std::wstring& path, std::vector<std::shared_ptr<LinkInfo>>& links) {
  return std::get<0>(readLinksFromDiskAndIfValidOrvidaFile(path, links));
}

std::tuple<bool, bool> LinkMgr::readLinksFromDiskAndIfValidOrvidaFile(const std::wstring& path,
                                                                      std::vector<std::shared_ptr<LinkInfo>>& links) {
  return LinkMgrImpl::readLinksFromDisk(path, links);
}

bool LinkMgr::updateLinksOnDisk(bool checkDocument) const { return m_pImpl->updateLinksOnDisk(checkDocument); }
}
