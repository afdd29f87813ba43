/*
 * Forwards the calls for a document's history to TransactionMgrImpl, which keeps the transactions
 * and does the work. Calls follow an order: startTransacting comes first, then each start is ended
 * by a commit or an abort, and undo and redo move over the finished steps. A few queries are
 * answered here from the current and the session transaction. Both are null until recording
 * begins, so these queries must cope with null.
 */
#include "DataModel/Transactions/TransactionMgr.h"

#include "DataModel/Transactions/Impl/TransactionImpl.h"
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"

namespace Qv {
TransactionMgr::TransactionMgr(Document* document) : m_pImpl(new TransactionMgrImpl(this, document)) {}
TransactionMgr::~TransactionMgr() { delete m_pImpl; }
TransactionMgr* TransactionMgr::make(Document* document) { return new TransactionMgr(document); }
// Counterpart of make(), which allocates with new. The destructor then deletes the implementation.
void TransactionMgr::destroy() { delete this; }

void TransactionMgr::startTransacting() { m_pImpl->startTransacting(); }
void TransactionMgr::stopTransacting() { m_pImpl->stopTransacting(); }
bool TransactionMgr::isTransacting() const { return m_pImpl->isTransacting(); }

void TransactionMgr::start(const std::wstring& userName, const std::wstring& cmdKey, Change::EChangeType type,
                           const std::wstring& clientEnvironementID, const std::wstring& clientAssetName) {
  m_pImpl->start(userName, cmdKey, type, clientEnvironementID, clientAssetName);
}
void TransactionMgr::commit(bool handOverChildren) { m_pImpl->commit(handOverChildren); }
void TransactionMgr::abort(bool handOverChildren) { m_pImpl->abort(handOverChildren); }
void TransactionMgr::abortAndRestart() { m_pImpl->abortAndRestart(); }

void TransactionMgr::undo(Transaction* target) { m_pImpl->undo(target); }
void TransactionMgr::redo(Transaction* target) { m_pImpl->redo(target); }
bool TransactionMgr::canUndo(Transaction* target) const { return m_pImpl->canUndo(target); }
bool TransactionMgr::canRedo(Transaction* target) const { return m_pImpl->canRedo(target); }
void TransactionMgr::trimUndo() { m_pImpl->trimUndo(); }
void TransactionMgr::trimRedo() { m_pImpl->trimRedo(); }
void TransactionMgr::setUnidentifiedForMerge(std::vector<Transaction*> transactions) {
  // The vector was taken by value, so the caller's own list stays as it was, whatever happens to
  // this one.
  m_pImpl->setUnidentifiedForMerge(transactions);
}

Transaction* TransactionMgr::currentTransaction() const { return m_pImpl->currentTransaction(); }
Transaction* TransactionMgr::sessionTransaction() const { return m_pImpl->sessionTransaction(); }
// Before startTransacting both pointers are null and therefore equal, which gives false. With one
// transaction open inside the session they differ, and once it has ended they are equal again.
bool TransactionMgr::hasActiveTransaction() const { return currentTransaction() != sessionTransaction(); }
bool TransactionMgr::isChanged() const { return currentTransaction() && currentTransaction()->isChanged(); }
bool TransactionMgr::isRedoSick() const {
  // Looks only at what can be redone inside the current transaction. No current transaction and
  // nothing to redo both end in null, and so in false.
  const Transaction* next = currentTransaction() ? currentTransaction()->transactionToRedo() : nullptr;
  return next && next->isSick();
}
void TransactionMgr::setCurrentTransactionUserName(const std::wstring& name) {
  m_pImpl->setCurrentTransactionUserName(name);
}
GlobalTransaction* TransactionMgr::getActiveGlobalTransaction() { return m_pImpl->getActiveGlobalTransaction(); }

bool TransactionMgr::isDoingUndoRedoOrAbort() const { return m_pImpl->isDoingUndoRedoOrAbort(); }
void TransactionMgr::isDoingUndoRedoOrAbort(bool replaying) { m_pImpl->isDoingUndoRedoOrAbort(replaying); }
// The answer depends on the thread that asks, so it can differ between two callers at the same
// moment.
bool TransactionMgr::isOwningThread() const { return m_pImpl->ownership()->isMine(); }
void TransactionMgr::setOwningThread() { m_pImpl->setOwningThread(); }
void TransactionMgr::resetThreadId() { m_pImpl->resetThreadId(); }

ITransactor* TransactionMgr::findTransactor(const std::string& identifier, Asset* asset) const {
  return m_pImpl->findTransactor(identifier, asset);
}
bool TransactionMgr::handleAssetDelete(Asset* asset) {
  m_pImpl->handleAssetDelete(asset);
  // The result is constant and tells a caller nothing about whether the asset had any changes.
  return true;
}
ITempStream* TransactionMgr::txnState() const { return m_pImpl->txnState(); }
void TransactionMgr::txnState(ITempStream* stream) { m_pImpl->txnState(stream); }
Document* TransactionMgr::document() const { return m_pImpl->document(); }
}
