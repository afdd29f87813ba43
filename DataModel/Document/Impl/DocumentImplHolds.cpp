// Documents that stay open for an undo.
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetDependencyMgr.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/DocumentWalk.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Links/LinkUtility.h"

#include <algorithm>
#include <list>

namespace Qv {
namespace {
// The document and all below it.
std::vector<Document*> referencedFrom(Document* root) {
  return walkDocuments(root, [](const Document* document) {
    std::vector<Document*> below;
    for (const Document* const one : AssetDependencyMgr::get().refdDocumentsDirect(document))
      below.push_back(const_cast<Document*>(one));
    return below;
  });
}

// What leads to the document, but for assets that are deleted or undone.
std::vector<const Document*> usersOf(const Document* document) {
  std::vector<const Document*> users;
  if (const Document* const context = document->contextDocumentForRWOpen()) users.push_back(context);
  for (const Asset* const asset : document->impl()->collectAllAssets())
    for (const Asset* const user : AssetDependencyMgr::get().reffingAssets(asset, /*all*/ false))
      if (user->document() != document && user->impl()->belongsToDocument()) users.push_back(user->document());
  return users;
}

// Its references may change at any moment.
bool isInUseByOtherThread(const Document* document) {
  return Occupation::isWithOtherThread(document) ||
         std::ranges::any_of(AssetDependencyMgr::get().reffingDocuments(document, /*all*/ false),
                             Occupation::isWithOtherThread);
}
}

void DocumentImpl::holdOpen(Document* document) {
  const ScopedLock lock(m_lockWord, ScopedLock::eWriter);
  if (!m_heldDocuments.insert(document->sessionWideID()).second) return;
  document->impl()->addLock();
  ++document->impl()->m_nHolders;
}

std::vector<const Document*> DocumentImpl::heldDocuments() const {
  std::vector<const Document*> documents;
  for (const unsigned id : ask([](const DocumentImpl& one) { return one.m_heldDocuments; }))
    if (const Document* const document = DocumentMgr::get()->documentBySessionWideId(id)) documents.push_back(document);
  return documents;
}

bool DocumentImpl::holds(const Document* document) const {
  return ask([id = document->sessionWideID()](const DocumentImpl& one) { return one.m_heldDocuments.contains(id); });
}

bool DocumentImpl::forgetHeld(const Document* document) {
  const ScopedLock lock(m_lockWord, ScopedLock::eWriter);
  if (m_heldDocuments.erase(document->sessionWideID()) == 0) return false;
  --document->impl()->m_nHolders;
  return true;
}

// Follows references and holds down from this document, and ends each hold on one that leads to the user. Whichever of
// its assets leads on, a document stays open as a whole.
void DocumentImpl::endHoldsOn(const Document* user) {
  if (user->lockCount() == 0) return;  // Nobody holds a document that is being opened.
  const AssetDependencyMgr& dependencies = AssetDependencyMgr::get();
  const std::vector<const Document*> above = walkFrom(user, [&](const Document* document) {
    const AssetDependencyMgr::Documents users = dependencies.reffingDocuments(document, /*all*/ false);
    return std::vector(users.begin(), users.end());
  });
  const AssetDependencyMgr::Documents leadingToUser(above.begin(), above.end());
  std::vector<const Document*> released;
  WalkedDocuments walked;
  walkFrom<const Document*>(m_pDocument, [&](const Document* holder) {
    std::vector<const Document*> below;
    if (!walked.add(holder)) return below;
    const AssetDependencyMgr::Documents refd = dependencies.refdDocumentsDirect(holder);
    below.assign(refd.begin(), refd.end());
    for (const Document* const held : holder->impl()->heldDocuments()) {
      if (!leadingToUser.contains(held))
        below.push_back(held);
      else if (walked.add(held) && holder->impl()->forgetHeld(held))
        released.push_back(held);
    }
    return below;
  });
  for (const Document* const held : released) held->impl()->releaseLock(/*closing*/ false, /*atOnce*/ false);
}

void DocumentImpl::addOwnLock() {
  ++m_nOwnLocks;
  addLock();
}

void DocumentImpl::releaseOwnLock(bool closing) {
  if (m_nOwnLocks != 0) --m_nOwnLocks;
  if (closing && m_nLockCount > 1) leaveToHistory();
  releaseLock(closing);
}

// One without any lock belongs to whoever has opened it, but for a copy that nothing references yet.
bool DocumentImpl::isShown() const {
  std::unordered_set<const Document*> visited;
  std::vector<const Document*> toVisit{m_pDocument};
  while (!toVisit.empty()) {
    const Document* const next = toVisit.back();
    toVisit.pop_back();
    if (!visited.insert(next).second) continue;
    const DocumentImpl* const impl = next->impl();
    if (impl->m_bInWindow || impl->m_nOwnLocks != 0 || isInUseByOtherThread(next) ||
        (impl->m_nLockCount == 0 && !next->isReadOnlyRefdDoc()))
      return true;
    const std::vector<const Document*> users = usersOf(next);
    toVisit.insert(toVisit.end(), users.begin(), users.end());
  }
  return false;
}

// A close that waits for the next tasks, or for the end of an undo's need, isn't wanted any more.
void DocumentImpl::enterWindow() {
  if (m_nLockCount == 0 || !isShown()) m_bCloseHeldBack = false;
  m_bInWindow = true;
}

// True only when it has an effect: an application may go on closing until no document answers true.
bool DocumentImpl::leaveToHistory() {
  if (m_nLockCount == 0 || !Occupation::refusal(Occupation::eClose, m_pDocument).empty()) return false;
  const bool wasInWindow = m_bInWindow.exchange(false);
  if (isShown()) return false;
  m_bCloseHeldBack = true;
  if (AutoSaveController::get()->remoteTermination()) return wasInWindow;  // Nobody has asked the user.
  std::vector<DocumentImpl*> givenUp;
  std::list<Busy> busy;  // Who hears that a backup is deleted may close what holds them.
  for (const Document* const document : referencedFrom(m_pDocument))
    if (document->isDirty(/*askAdapters*/ false) && !document->impl()->isShown())
      busy.emplace_back(givenUp.emplace_back(document->impl()));
  for (DocumentImpl* const document : givenUp) document->giveUpChanges();
  return wasInWindow || !givenUp.empty();
}

void DocumentImpl::giveUpChanges() {
  stepAside();
  for (Asset* const asset : collectAllAssets()) asset->impl()->clearChange();
  clearChange(/*newVersion*/ false);
  AutoSaveController::get()->removeSavedFile(m_pDocument);
  clearNeedsAutoSave();
}

// It or a document below it has stepped aside, or differs from its file. Those with unsaved changes don't count, nor
// those that are shown: an open would use them again.
bool DocumentImpl::isOutdated() const {
  return !isShown() && std::ranges::any_of(referencedFrom(m_pDocument), [](const Document* document) {
    if (document->impl()->m_bSteppedAside) return true;
    return !document->isDirty(/*askAdapters*/ false) && !LinkUtility::showsFile(document) &&
           !document->impl()->isShown();
  });
}

void DocumentImpl::stepAside() {
  m_bSteppedAside = true;
  DocumentMgr::get()->impl()->fixDocumentByPath(m_pDocument, {});
}
}
