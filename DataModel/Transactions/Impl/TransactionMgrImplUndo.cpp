/*
 * Answers whether steps of a document's history can be undone or redone, and replays them. A
 * request passes the checks on occupation, ownership and linked documents first; only then are
 * loose changes dropped and steps replayed one by one until the target is reached. A step without
 * a global transaction goes through four phases here, while one that is part of a global
 * transaction is left to that transaction's replay. Each search for the next step starts from the
 * current transaction, so one must be set before a replay begins.
 */
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Transactions/ITransactor.h"
#include "DataModel/Transactions/Impl/GlobalTransactionImpl.h"
#include "DataModel/Transactions/Impl/TransactionImpl.h"
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Events/Delivery.h"

#include <algorithm>
#include <unordered_set>

namespace Qv {
// Ownership is taken before the current transaction is read, so that the history is not looked at
// while another thread has the document. A target that is no done child of the current transaction
// fails a check, whereas having nothing to undo is a quiet false.
bool TransactionMgrImpl::canUndo(Transaction* doneTxnToUndo) const {
  OwnedDocuments kept;
  if (!kept.add(m_pInterface) || !m_pCurrentTransaction) return false;
  if (doneTxnToUndo && !QV_CHECK(m_pCurrentTransaction->impl()->isDoneChild(doneTxnToUndo))) return false;
  const Transaction* const step = doneTxnToUndo ? doneTxnToUndo : m_pCurrentTransaction->transactionToUndo();
  return step && canReplay(step, /*undoing*/ true);
}

bool TransactionMgrImpl::canRedo(Transaction* undoneTxnToRedo) const {
  OwnedDocuments kept;
  if (!kept.add(m_pInterface) || !m_pCurrentTransaction) return false;
  if (undoneTxnToRedo && !QV_CHECK(m_pCurrentTransaction->impl()->isUndoneChild(undoneTxnToRedo))) return false;
  const Transaction* const step = undoneTxnToRedo ? undoneTxnToRedo : m_pCurrentTransaction->transactionToRedo();
  return step && canReplay(step, /*undoing*/ false);
}

// Keeps one answer for undo and one for redo, so that asking for both in turn does not push either
// out. The walk through the linked documents runs again only when the step or the history stamp
// differs from the last time. Occupation is not asked, as no operation is passed on. The step must
// not be null.
bool TransactionMgrImpl::canReplay(const Transaction* step, bool undoing) const {
  Answer& last = undoing ? m_canUndo : m_canRedo;
  const std::uint64_t stamp = HistoryStamp::now();
  if (last.stamp == stamp && last.step == step) return last.isYes;
  OwnedDocuments owned;
  last = {step, stamp, refusalToReplay(step, undoing, owned).empty()};
  return last.isYes;
}

// An undo of a step takes along what is newer in its document, a redo what is older. When there is a part of a global
// transaction among that, the same happens in its other documents, where further global transactions may follow.
std::wstring TransactionMgrImpl::refusalToReplay(const Transaction* step, bool undoing, OwnedDocuments& owned,
                                                 std::optional<Occupation::EOperation> now) {
  // The walk uses a list of open steps instead of recursion. The sets make sure that a global
  // transaction is followed once and a document is asked about its occupation once, so the walk
  // ends even when global transactions link the same documents several times.
  std::unordered_set<const Transaction*> visited;
  std::unordered_set<const GlobalTransaction*> listed;
  std::unordered_set<const TransactionMgr*> asked;
  std::vector<const Transaction*> steps{step};
  while (!steps.empty()) {
    const Transaction* const next = steps.back();
    steps.pop_back();
    if (visited.contains(next)) continue;
    if (now && asked.insert(next->mgr()).second)
      if (std::wstring refusal = Occupation::refusal(*now, next->mgr()); !refusal.empty()) return refusal;
    const TransactionImpl& current = *next->mgr()->currentTransaction()->impl();
    // A redo has the extra condition because the older undone steps have to be redone before this
    // one.
    if (!current.isStep(next, undoing) || (!undoing && !current.canRedoUpTo(next)))
      return L"A transaction that belongs to this step cannot be undone or redone now.";
    // Nothing else adds to the open steps, so further documents come in only through refusalToOwn.
    // It is also given the owned documents, and it runs before the loop reads the current
    // transaction of a document added there.
    for (const Transaction* const part : current.partsUpTo(next, undoing))
      if (visited.insert(part).second && listed.insert(part->globalTransaction()).second)
        if (std::wstring refusal = part->globalTransaction()->impl()->refusalToOwn(steps, owned); !refusal.empty())
          return refusal;
  }
  return {};
}

bool TransactionMgrImpl::canReplayNow(const Transaction* step, bool undoing, OwnedDocuments& owned,
                                      Occupation::EOperation operation) {
  const std::wstring refusal = refusalToReplay(step, undoing, owned, operation);
  return QV_CHECK(refusal.empty(), refusal);
}

// All refusals come before the first change, so a refused undo leaves the history as it was. The
// owned documents are held in a local of this method and thus cover the whole replay, not just the
// checks.
void TransactionMgrImpl::undo(Transaction* doneTxnToUndo) {
  AutoSaveGate::pass(m_pDocument);
  OwnedDocuments owned;
  if (!Occupation::permits(Occupation::eReplay, m_pInterface) || !QV_CHECK(m_pCurrentTransaction, "false") ||
      !keep(owned))
    return;
  if (!doneTxnToUndo) doneTxnToUndo = m_pCurrentTransaction->transactionToUndo();
  if (!QV_CHECK(doneTxnToUndo, "false") || !QV_CHECK(m_pCurrentTransaction->impl()->isDoneChild(doneTxnToUndo)) ||
      !canReplayNow(doneTxnToUndo, /*undoing*/ true, owned, Occupation::eReplay))
    return;
  QV_CHECK(!doneTxnToUndo->impl()->isUnidentified());

  CloneManager::clearOfThread();
  FlagScope replay(m_bDoingUndoRedoOrAbort);
  const Irrevocable irrevocable;
  for (const auto phase : dropPhases) (this->*phase)();
  // Undoes from the newest step back to the target, inclusive. With A, B and C done in this order,
  // undo(A) undoes C, then B, then A, and stops because next equals the target. A failed global
  // replay ends the loop early, and the steps undone before it stay undone.
  for (Transaction* next = nullptr; next != doneTxnToUndo;) {
    next = nextToReplay(/*undoing*/ true);
    if (!next || !replayNext(/*undoing*/ true)) return;
  }
}

void TransactionMgrImpl::redo(Transaction* undoneTxnToRedo) {
  AutoSaveGate::pass(m_pDocument);
  OwnedDocuments owned;
  if (!Occupation::permits(Occupation::eReplay, m_pInterface) || !QV_CHECK(m_pCurrentTransaction, "false") ||
      !keep(owned))
    return;
  if (!undoneTxnToRedo) undoneTxnToRedo = m_pCurrentTransaction->transactionToRedo();
  if (!QV_CHECK(undoneTxnToRedo, "false") || !QV_CHECK(m_pCurrentTransaction->impl()->isUndoneChild(undoneTxnToRedo)) ||
      !canReplayNow(undoneTxnToRedo, /*undoing*/ false, owned, Occupation::eReplay))
    return;

  FlagScope replay(m_bDoingUndoRedoOrAbort);
  const Irrevocable irrevocable;
  for (const auto phase : dropPhases) (this->*phase)();
  bool targetIsRedone = false;
  while (Transaction* next = nextToReplay(/*undoing*/ false)) {
    // Once the target is redone, the unidentified transactions right after it are redone too, as
    // long as nothing refuses them. With A, an unidentified B and an ordinary C undone, redo(A)
    // redoes A and B and stops before C.
    if (targetIsRedone && !(next->impl()->isUnidentified() &&
                            refusalToReplay(next, /*undoing*/ false, owned, Occupation::eFollow).empty()))
      return;
    if (!replayNext(/*undoing*/ false)) return;
    targetIsRedone = targetIsRedone || next == undoneTxnToRedo;
  }
}

// An undo does not skip unidentified transactions here, so they are undone in their turn on the
// way to the target.
Transaction* TransactionMgrImpl::nextToReplay(bool undoing) const {
  return undoing ? m_pCurrentTransaction->transactionToUndo(/*allowUncommitted*/ false, /*skipUnidentified*/ false)
                 : m_pCurrentTransaction->transactionToRedo();
}

// Callers must know that there is a next step, since it is used without a test.
bool TransactionMgrImpl::replayNext(bool undoing) {
  Transaction* next = nextToReplay(undoing);
  if (const GlobalTransaction* const global = next->globalTransaction()) {
    global->impl()->replay(undoing, Occupation::eFollow);
    // The replay of the global transaction returns no result that is used here. It counts as done
    // when this document has moved on to another next step.
    return nextToReplay(undoing) != next;
  }
  for (const Phase phase : undoing ? undoPhases : redoPhases) (this->*phase)(next);
  return true;
}

// The child itself is not replayed. The result is also false when the steps run out before the
// child is found.
bool TransactionMgrImpl::replayUpTo(const Transaction* child, bool undoing) {
  Transaction* next = nextToReplay(undoing);
  for (; next && next != child; next = nextToReplay(undoing))
    if (!replayNext(undoing)) return false;
  return next;
}

// ---- Phases ----

void (TransactionMgrImpl::*const TransactionMgrImpl::dropPhases[])() = {&TransactionMgrImpl::preDrop,
                                                                        &TransactionMgrImpl::postDrop};
// The order in the array is the order of execution: the pre hooks see the transaction while it is
// still done, the post hooks after it has moved.
const TransactionMgrImpl::Phase TransactionMgrImpl::undoPhases[] = {
    &TransactionMgrImpl::preUndo, &TransactionMgrImpl::moveToUndone, &TransactionMgrImpl::postUndo,
    &TransactionMgrImpl::notifyUndone};
const TransactionMgrImpl::Phase TransactionMgrImpl::redoPhases[] = {
    &TransactionMgrImpl::preRedo, &TransactionMgrImpl::moveToDone, &TransactionMgrImpl::postRedo,
    &TransactionMgrImpl::notifyRedone};

// The transactors hear of the drop before the current transaction does, and in postDrop after it,
// so their two calls enclose the whole drop.
void TransactionMgrImpl::preDrop() {
  tellTransactors(&ITransactor::preAbortUnidentifiedChanges);
  FlagScope hooks(m_bInHooks);
  m_pCurrentTransaction->impl()->preAbortUnidentifiedChanges();
}

void TransactionMgrImpl::postDrop() {
  {
    FlagScope hooks(m_bInHooks);
    m_pCurrentTransaction->impl()->postAbortUnidentifiedChanges();
  }
  tellTransactors(&ITransactor::postAbortUnidentifiedChanges);
}

void TransactionMgrImpl::preUndo(Transaction* transaction) {
  tellTransactors(&ITransactor::preUndo);
  // Changes that were recorded outside transactions after this one are undone with it.
  if (m_pCurrentTransaction->impl()->moveLooseBulletinsTo(transaction))
    catchAndAlert([&] { compressBulletins(transaction); });
  // Loose bulletins must have been moved by now, or they would miss the hooks that the
  // transaction's bulletins get from here on.
  preNotify(transaction, /*undoing*/ true);
  tellBulletins(transaction, &Bulletin::preUndo, /*reverse*/ true);
}

void TransactionMgrImpl::moveToUndone(Transaction* transaction) {
  tellTransactors(&ITransactor::undo);
  m_pCurrentTransaction->impl()->undoLastTransaction(transaction);
}

void TransactionMgrImpl::postUndo(Transaction* transaction) {
  tellBulletins(transaction, &Bulletin::postUndo, /*reverse*/ true);
}

void TransactionMgrImpl::notifyUndone(Transaction* transaction) {
  postNotify(transaction, /*undoing*/ true);
  tellTransactors(&ITransactor::postUndo);
  check(transaction);
}

void TransactionMgrImpl::preRedo(Transaction* transaction) {
  tellTransactors(&ITransactor::preRedo);
  preNotify(transaction, /*undoing*/ false);
  tellBulletins(transaction, &Bulletin::preRedo, /*reverse*/ false);
}

// The parameter is there only to fit Phase. The current transaction takes its own next undone
// step, so this phase must run for exactly that step, as replayNext makes sure.
void TransactionMgrImpl::moveToDone(Transaction*) {
  tellTransactors(&ITransactor::redo);
  m_pCurrentTransaction->impl()->redoNextTransaction();
}

void TransactionMgrImpl::postRedo(Transaction* transaction) {
  tellBulletins(transaction, &Bulletin::postRedo, /*reverse*/ false);
}

void TransactionMgrImpl::notifyRedone(Transaction* transaction) {
  postNotify(transaction, /*undoing*/ false);
  tellTransactors(&ITransactor::postRedo);
  check(transaction);
}

// Null entries are skipped. The mark matters to redo, which carries on through marked transactions
// after its target.
void TransactionMgrImpl::setUnidentifiedForMerge(const std::vector<Transaction*>& transactions) {
  for (Transaction* transaction : transactions)
    if (transaction) transaction->impl()->setUnidentified();
}
}
