#include "DataModel/Transactions/ITransactor.h"
#include "DataModel/Transactions/Impl/TransactionImpl.h"
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"
#include "Platform/Base/BugAlert.h"

namespace Qv {
bool TransactionMgrImpl::canUndo(Transaction* pDoneTxnToUndo) const {
  if (!m_pCurrentTransaction) return false;
  if (!pDoneTxnToUndo) return m_pCurrentTransaction->transactionToUndo();
  return QV_CHECK(m_pCurrentTransaction->impl()->isDoneChild(pDoneTxnToUndo));
}

bool TransactionMgrImpl::canRedo(Transaction* pUndoneTxnToRedo) const {
  if (!m_pCurrentTransaction) return false;
  if (!pUndoneTxnToRedo) return m_pCurrentTransaction->transactionToRedo();
  return QV_CHECK(m_pCurrentTransaction->impl()->isUndoneChild(pUndoneTxnToRedo));
}

void TransactionMgrImpl::undo(Transaction* pDoneTxnToUndo) {
  if (!QV_CHECK(m_pCurrentTransaction) || !QV_CHECK(!m_bInHooks)) return;
  if (!pDoneTxnToUndo) pDoneTxnToUndo = m_pCurrentTransaction->transactionToUndo();
  if (!QV_CHECK(pDoneTxnToUndo) || !canUndo(pDoneTxnToUndo) || !QV_CHECK(pDoneTxnToUndo->undoable())) return;
  QV_CHECK(!pDoneTxnToUndo->impl()->isUnidentified());

  FlagScope replay(m_bDoingUndoRedoOrAbort);
  abortUnidentifiedChanges();
  while (Transaction* next = m_pCurrentTransaction->transactionToUndo(/*allowUncommitted*/ false,
                                                                      /*skipUnidentified*/ false)) {
    undoOne(next);
    if (next == pDoneTxnToUndo) break;
  }
}

void TransactionMgrImpl::redo(Transaction* pUndoneTxnToRedo) {
  if (!QV_CHECK(m_pCurrentTransaction) || !QV_CHECK(!m_bInHooks)) return;
  if (!pUndoneTxnToRedo) pUndoneTxnToRedo = m_pCurrentTransaction->transactionToRedo();
  if (!QV_CHECK(pUndoneTxnToRedo) || !canRedo(pUndoneTxnToRedo)) return;

  FlagScope replay(m_bDoingUndoRedoOrAbort);
  abortUnidentifiedChanges();
  bool targetIsRedone = false;
  while (Transaction* next = m_pCurrentTransaction->transactionToRedo()) {
    if (targetIsRedone && !next->impl()->isUnidentified()) break;
    redoOne(next);
    targetIsRedone = targetIsRedone || next == pUndoneTxnToRedo;
  }
}

// What was recorded beside transactions since the last undo or redo belongs to no transaction that could be undone.
void TransactionMgrImpl::abortUnidentifiedChanges() {
  tellTransactors(&ITransactor::preAbortUnidentifiedChanges);
  {
    FlagScope hooks(m_bInHooks);
    m_pCurrentTransaction->impl()->abortUnidentifiedChanges();
  }
  tellTransactors(&ITransactor::postAbortUnidentifiedChanges);
}

void TransactionMgrImpl::undoOne(Transaction* transaction) {
  preUndo(transaction);
  tellTransactors(&ITransactor::undo);
  m_pCurrentTransaction->impl()->undoLastTransaction(transaction);
  tellBulletins(transaction, &Bulletin::postUndo, /*reverse*/ true);
  postNotify(transaction, /*undoing*/ true);
  tellTransactors(&ITransactor::postUndo);
  check(transaction);
}

void TransactionMgrImpl::preUndo(Transaction* transaction) {
  tellTransactors(&ITransactor::preUndo);
  // What was recorded beside transactions after this one is undone with it.
  if (m_pCurrentTransaction->impl()->moveLooseBulletinsTo(transaction)) compressBulletins(transaction);
  preNotify(transaction, /*undoing*/ true);
  tellBulletins(transaction, &Bulletin::preUndo, /*reverse*/ true);
}

void TransactionMgrImpl::redoOne(Transaction* transaction) {
  preRedo(transaction);
  tellTransactors(&ITransactor::redo);
  m_pCurrentTransaction->impl()->redoNextTransaction();
  tellBulletins(transaction, &Bulletin::postRedo, /*reverse*/ false);
  postNotify(transaction, /*undoing*/ false);
  tellTransactors(&ITransactor::postRedo);
  check(transaction);
}

void TransactionMgrImpl::preRedo(Transaction* transaction) {
  tellTransactors(&ITransactor::preRedo);
  preNotify(transaction, /*undoing*/ false);
  tellBulletins(transaction, &Bulletin::preRedo, /*reverse*/ false);
}

void TransactionMgrImpl::setUnidentifiedForMerge(const std::vector<Transaction*>& transactions) {
  for (Transaction* transaction : transactions)
    if (transaction) transaction->impl()->setUnidentified();
}
}
