#include "DataModel/Document/Impl/DocumentUse.h"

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
#include "Platform/Base/Application.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/WorksFor.h"
#include "Platform/Events/Tasks.h"

#include <algorithm>
#include <list>
#include <unordered_set>

namespace Qv {
namespace {
// Returns the document and all documents below it.
std::vector<Document*> referencedFrom(Document* root) {
  return walkDocuments(root, [](const Document* document) {
    std::vector<Document*> below;
    for (const Document* const one : AssetDependencyMgr::get().refdDocumentsDirect(document))
      below.push_back(const_cast<Document*>(one));
    return below;
  });
}

// The documents that reference the document, and its context document. References of deleted or undone assets don't
// count.
std::vector<const Document*> usersOf(const Document* document) {
  std::vector<const Document*> users;
  if (const Document* const context = document->contextDocumentForRWOpen()) users.push_back(context);
  for (const Asset* const asset : document->impl()->collectAllAssets())
    for (const Asset* const user : AssetDependencyMgr::get().reffingAssets(asset, /*all*/ false))
      if (user->document() != document && user->impl()->belongsToDocument()) users.push_back(user->document());
  return users;
}

// Collects the documents that lose their last lock during a close. They are closed afterwards, since a recursion along
// a long chain of references would overflow the stack.
class ReleasedDocuments {
public:
  ReleasedDocuments() { s_pCurrent = this; }
  ~ReleasedDocuments() { s_pCurrent = nullptr; }
  static inline constinit thread_local ReleasedDocuments* s_pCurrent = nullptr;
  std::vector<unsigned> m_sessionWideIds;
};

void giveUpChanges(Document* document) {
  DocumentImpl* const impl = document->impl();
  impl->use().stepAside();
  for (Asset* const asset : impl->collectAllAssets()) asset->impl()->clearChange();
  impl->clearChange(/*newVersion*/ false);
  AutoSaveController::get()->removeSavedFile(document);
  impl->clearNeedsAutoSave();
}

// Whether another thread has the document, or a document that references it. Then the references to the document may
// change at any moment.
bool isInUseByOtherThread(const Document* document) {
  return Occupation::isWithOtherThread(document) ||
         std::ranges::any_of(AssetDependencyMgr::get().reffingDocuments(document, /*all*/ false),
                             Occupation::isWithOtherThread);
}
}

// ---- Locks ----

// Any thread may release a lock, but only the UI thread closes the document.
void DocumentUse::releaseLock(bool closing, bool atOnce) {
  if (!QV_CHECK(m_nLockCount > 0)) return;
  const unsigned id = m_pDocument->sessionWideID();
  ScopedLock lock(m_lockWord, ScopedLock::eWriter);
  if (closing) m_bCloseHeldBack = true;
  const bool closes = --m_nLockCount == 0 && m_bCloseHeldBack;
  lock.release();
  if (closes && atOnce && WorksFor::current() == WorksFor::uiThread)
    closeIfHeldBack();
  else if (closes)
    closeWithNextTasks(id);
}

void DocumentUse::addOwnLock() {
  ++m_nOwnLocks;
  addLock();
}

void DocumentUse::releaseOwnLock(bool closing) {
  if (m_nOwnLocks != 0) --m_nOwnLocks;
  if (closing && m_nLockCount > 1) leaveToHistory();
  releaseLock(closing);
}

void DocumentUse::closeWithNextTasks(unsigned sessionWideId) {
  Application::get()->tasks().add(LambdaTask::make("Close a released document", [sessionWideId] {
    if (const Document* const document = DocumentMgr::get()->documentBySessionWideId(sessionWideId))
      document->impl()->use().closeIfHeldBack();
    return true;
  }));
}

void DocumentUse::closeIfHeldBack() {
  if (m_nLockCount != 0 || !m_bCloseHeldBack) return;
  if (ReleasedDocuments::s_pCurrent && DocumentMgr::get()->isValid(m_pDocument, /*acceptOpening*/ false))
    ReleasedDocuments::s_pCurrent->m_sessionWideIds.push_back(m_pDocument->sessionWideID());
  else
    closeReleased();
}

// A document that is busy closes with the application's next tasks.
void DocumentUse::closeReleased() {
  if (m_nLockCount != 0 || !m_bCloseHeldBack) return;
  if (Occupation::refusal(Occupation::eClose, m_pDocument).empty())
    close();
  else
    closeWithNextTasks(m_pDocument->sessionWideID());
}

bool DocumentUse::close() {
  if (ReleasedDocuments::s_pCurrent) return m_pDocument->impl()->closeAlone();
  ReleasedDocuments released;
  const bool closed = m_pDocument->impl()->closeAlone();  // this object may be deleted now
  for (std::size_t i = 0; i < released.m_sessionWideIds.size(); ++i)
    if (const Document* const document = DocumentMgr::get()->documentBySessionWideId(released.m_sessionWideIds[i]))
      document->impl()->use().closeReleased();
  return closed;
}

bool DocumentUse::holdBackClose() {
  const ScopedLock lock(m_lockWord, ScopedLock::eWriter);
  return m_bCloseHeldBack = m_nLockCount != 0;
}

void DocumentUse::cancelClose() {
  if (m_nLockCount == 0) m_bCloseHeldBack = false;
}

void DocumentUse::closeOnly(const std::vector<Document*>& documents) {
  std::vector<unsigned> ids;  // a receiver may open a document, which could get the address of a closed one
  for (const Document* const document : documents) {
    ids.push_back(document->sessionWideID());
    document->impl()->use().m_bGivenUp = true;
  }
  const DocumentMgr* const mgr = DocumentMgr::get();
  for (auto id = ids.rbegin(); id != ids.rend(); ++id)
    if (Document* const document = mgr->documentBySessionWideId(*id); document && document->lockCount() == 0)
      document->close();
  for (const unsigned id : ids)
    if (const Document* const document = mgr->documentBySessionWideId(id)) document->impl()->use().m_bGivenUp = false;
}

bool DocumentUse::spares(const Document* used) const { return m_bGivenUp && !used->impl()->use().m_bGivenUp; }

// ---- Windows ----

// A document without any lock counts as shown, since somebody has opened it. A copy that nothing references yet
// doesn't.
bool DocumentUse::isShown() const {
  std::unordered_set<const Document*> visited;
  std::vector<const Document*> toVisit{m_pDocument};
  while (!toVisit.empty()) {
    const Document* const next = toVisit.back();
    toVisit.pop_back();
    if (!visited.insert(next).second) continue;
    const DocumentUse& use = next->impl()->use();
    if (use.m_bInWindow || use.m_nOwnLocks != 0 || isInUseByOtherThread(next) ||
        (use.m_nLockCount == 0 && !next->isReadOnlyRefdDoc()))
      return true;
    const std::vector<const Document*> users = usersOf(next);
    toVisit.insert(toVisit.end(), users.begin(), users.end());
  }
  return false;
}

// Cancels a close that waits for the next tasks, or until no undo needs the document.
void DocumentUse::enterWindow() {
  if (m_nLockCount == 0 || !isShown()) m_bCloseHeldBack = false;
  m_bInWindow = true;
}

// Returns true only when this changes something, since an application may close its documents until none returns true.
bool DocumentUse::leaveToHistory() {
  if (m_nLockCount == 0 || !Occupation::refusal(Occupation::eClose, m_pDocument).empty()) return false;
  const bool wasInWindow = m_bInWindow.exchange(false);
  if (isShown() || !holdBackClose()) return false;
  if (AutoSaveController::get()->remoteTermination()) return wasInWindow;  // nobody has asked the user
  std::vector<Document*> givenUp;
  // A receiver that hears of a deleted backup may close the documents that hold these open.
  std::list<DocumentImpl::Busy> busy;
  for (Document* const document : referencedFrom(m_pDocument))
    if (document->isDirty(/*askAdapters*/ false) && !document->impl()->use().isShown()) {
      givenUp.push_back(document);
      busy.emplace_back(document->impl());
    }
  for (Document* const document : givenUp) giveUpChanges(document);
  return wasInWindow || !givenUp.empty();
}

// Whether the document or one below it has stepped aside or differs from its file. Documents with unsaved changes don't
// count, nor do documents that are shown: an open would use them again.
bool DocumentUse::isOutdated() const {
  return !isShown() && std::ranges::any_of(referencedFrom(m_pDocument), [](const Document* document) {
    if (document->impl()->use().m_bSteppedAside) return true;
    return !document->isDirty(/*askAdapters*/ false) && !LinkUtility::showsFile(document) &&
           !document->impl()->use().isShown();
  });
}

void DocumentUse::stepAside() {
  m_bSteppedAside = true;
  DocumentMgr::get()->impl()->fixDocumentByPath(m_pDocument, {});
}

// ---- Documents that stay open for an undo ----

void DocumentUse::holdOpen(Document* document) {
  const ScopedLock lock(m_lockWord, ScopedLock::eWriter);
  if (!m_heldDocuments.insert(document->sessionWideID()).second) return;
  document->impl()->use().addLock();
  ++document->impl()->use().m_nHolders;
}

std::vector<const Document*> DocumentUse::heldDocuments() const {
  ScopedLock lock(m_lockWord, ScopedLock::eReader);
  const std::set<unsigned> ids = m_heldDocuments;
  lock.release();
  std::vector<const Document*> documents;
  for (const unsigned id : ids)
    if (const Document* const document = DocumentMgr::get()->documentBySessionWideId(id)) documents.push_back(document);
  return documents;
}

bool DocumentUse::holds(const Document* document) const {
  const ScopedLock lock(m_lockWord, ScopedLock::eReader);
  return m_heldDocuments.contains(document->sessionWideID());
}

bool DocumentUse::forgetHeld(const Document* document) {
  const ScopedLock lock(m_lockWord, ScopedLock::eWriter);
  if (m_heldDocuments.erase(document->sessionWideID()) == 0) return false;
  --document->impl()->use().m_nHolders;
  return true;
}

void DocumentUse::releaseHeldDocuments() {
  for (const Document* const held : heldDocuments())
    if (forgetHeld(held))
      held->impl()->use().releaseLock(/*closing*/ !held->impl()->use().isInWindow() && !spares(held));
}

// Follows the references and holds from this document downwards, and ends each hold on a document that leads to the
// user. Only whole documents count here, since a document stays open with all its assets.
void DocumentUse::endHoldsOn(const Document* user) {
  if (user->lockCount() == 0) return;  // a document that is being opened has no locks yet, so nobody holds it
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
    for (const Document* const held : holder->impl()->use().heldDocuments()) {
      if (!leadingToUser.contains(held))
        below.push_back(held);
      else if (walked.add(held) && holder->impl()->use().forgetHeld(held))
        released.push_back(held);
    }
    return below;
  });
  for (const Document* const held : released) held->impl()->use().releaseLock(/*closing*/ false, /*atOnce*/ false);
}
}
