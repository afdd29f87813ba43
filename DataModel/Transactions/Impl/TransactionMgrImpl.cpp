#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"

#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/Document/Events/DocumentEvent.h"
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Stream/ITempStream.h"
#include "DataModel/Transactions/ITransactor.h"
#include "DataModel/Transactions/Impl/GlobalTransactionImpl.h"
#include "DataModel/Transactions/Impl/TransactionImpl.h"
#include "DataModel/Transactions/SuppressTransactions.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Events/Delivery.h"
#include "Platform/Events/OptionGroups.h"

#include <algorithm>

namespace Qv {
namespace {
void clearStepCachesOfChildren(const Transaction* transaction) {
  for (const auto changes : {transaction->doneChanges(), transaction->undoneChanges()})
    for (const Change& change : changes)
      if (change.transaction()) change.transaction()->clearStepCache();
}
}

TransactionMgrImpl::~TransactionMgrImpl() {
  const Irrevocable irrevocable;
  m_bTransacting = false;
  m_bDestroying = true;
  leaveGlobalTransactions();
  trimUndo();
  trimRedo();
  for (ITransactor* transactor : m_itransactors) transactor->destroy();
  if (m_pSessionTransaction) m_pSessionTransaction->destroy();
  if (m_pTxnState) m_pTxnState->destroy();
  m_pOwnership->setInTransaction(false);
}

void TransactionMgrImpl::startTransacting() {
  if (!TransactionOptionGroup::transactionEnable()) return;
  QV_CHECK(!m_bTransacting || SuppressTransactions::isSuppressed(m_pDocument));
  if (m_pSessionTransaction) return;
  m_pSessionTransaction = m_pCurrentTransaction = Transaction::makeSessionTransaction(m_pInterface);
  m_bTransacting = true;
}

void TransactionMgrImpl::stopTransacting() {
  if (TransactionOptionGroup::transactionEnable()) m_bTransacting = false;
}

bool TransactionMgrImpl::isTransacting() const {
  return m_bTransacting && TransactionOptionGroup::transactionEnable() &&
         !SuppressTransactions::isSuppressed(m_pDocument);
}

// ---- Start, commit, abort ----

Transaction* TransactionMgrImpl::start(const std::wstring& userName, const std::wstring& cmdKey,
                                       Change::EChangeType type, const std::wstring& clientEnvironementID,
                                       const std::wstring& clientAssetName) {
  AutoSaveGate::pass(m_pDocument);
  OwnedDocuments kept;
  if (!QV_CHECK(m_bTransacting) || !Occupation::permits(Occupation::eTransact, m_pInterface) || !keep(kept))
    return nullptr;
  Transaction* parent = m_pCurrentTransaction;
  askTransactors(&ITransactor::preStart);
  tellStart(parent);
  Transaction* const started =
      Transaction::makeChildTransaction(parent, userName, cmdKey, type, clientEnvironementID, clientAssetName);
  makeCurrent(started);
  tellTransactors(&ITransactor::postStart);
  tellOthers(parent, &Bulletin::postStart);
  return started;
}

void TransactionMgrImpl::commit(bool handOver) {
  OwnedDocuments kept;
  if (!canEnd() || !keep(kept)) return;
  Transaction* transaction = m_pCurrentTransaction;
  if (handOver && canHandOver(transaction)) return handOverChildren(transaction);
  prepareCommit(transaction);
  transaction->impl()->leaveGlobalTransaction();
  closeCommitted(transaction);
  finishCommit(transaction);
}

void TransactionMgrImpl::prepareCommit(Transaction* transaction) {
  transaction->impl()->markAsCommitted();
  try {
    compressBulletins(transaction);
    askTransactors(&ITransactor::preCommit);
    FlagScope hooks(m_bInHooks);
    transaction->impl()->forEachBulletin(/*reverse*/ false,
                                         [&](Bulletin* bulletin) { bulletin->preCommit(transaction); });
  } catch (...) {
    transaction->impl()->reopen();
    throw;
  }
}

void TransactionMgrImpl::closeCommitted(const Transaction* transaction) {
  transaction->impl()->releaseParts();
  transaction->impl()->clearUndoneChanges();  // nobody can redo these changes any more
  makeCurrent(transaction->parent());
  if (TransactionOptionGroup::transactionEnable()) clearUndoneChanges();
}

void TransactionMgrImpl::finishCommit(Transaction* transaction) {
  tellOthers(transaction, &Bulletin::postCommit);
  tellTransactors(&ITransactor::postCommit);
  if (m_pCurrentTransaction == m_pSessionTransaction) clearStepCachesOfChildren(transaction);
  check(transaction);
}

void TransactionMgrImpl::abort(bool handOver) {
  AutoSaveGate::pass(m_pDocument);
  OwnedDocuments kept;
  if (!canEnd() || !keep(kept)) return;
  Transaction* transaction = m_pCurrentTransaction;
  if (handOver && canHandOver(transaction)) return handOverChildren(transaction);
  transaction->impl()->leaveGlobalTransaction();
  const Aborted aborted(transaction);  // destroys the transaction after the replay
  FlagScope replay(m_bDoingUndoRedoOrAbort);
  const Irrevocable irrevocable;
  for (const Phase phase : abortPhases) (this->*phase)(transaction);
  check(nullptr);
}

void TransactionMgrImpl::DestroyAborted::operator()(Transaction* transaction) const {
  if (!transaction->impl()->isListed()) transaction->destroy();
}

const TransactionMgrImpl::Phase TransactionMgrImpl::abortPhases[] = {
    &TransactionMgrImpl::preAbort, &TransactionMgrImpl::abortOutsideEntities, &TransactionMgrImpl::leave,
    &TransactionMgrImpl::postAbort};

void TransactionMgrImpl::preAbort(Transaction* transaction) {
  catchAndAlert([&] { compressBulletins(transaction); });  // if this fails, the unmerged states can be undone as well
  tellTransactors(&ITransactor::preAbort);
  preNotify(transaction, /*undoing*/ true);
  tellBulletins(transaction, &Bulletin::preAbort, /*reverse*/ true);
}

void TransactionMgrImpl::abortOutsideEntities(Transaction* transaction) {
  if (transaction->parent() == m_pSessionTransaction)
    clearStepCachesOfChildren(transaction);
  else
    transaction->clearStepCache();
  tellTransactors(&ITransactor::abort);
}

void TransactionMgrImpl::leave(Transaction* transaction) {
  transaction->impl()->releaseParts();
  makeCurrent(transaction->parent());
  m_pCurrentTransaction->impl()->remove(transaction);
}

void TransactionMgrImpl::postAbort(Transaction* transaction) {
  tellBulletins(transaction, &Bulletin::postAbort, /*reverse*/ true);
  postNotify(transaction, /*undoing*/ true);
  tellTransactors(&ITransactor::postAbort);
}

void TransactionMgrImpl::abortAndRestart() {
  OwnedDocuments kept;
  if (!canEnd() || !keep(kept) || !QV_CHECK(m_pCurrentTransaction->parent() != m_pSessionTransaction)) return;
  const Transaction* transaction = m_pCurrentTransaction;
  const std::wstring userName = transaction->userName(), cmdKey = transaction->cmdKey();
  StepCaches caches;
  if (const StepCaches* own = transaction->impl()->stepCaches()) caches = *own;

  transaction->impl()->setAbortingForRestart(true);
  abort(/*handOver*/ false);
  start(userName, cmdKey, Change::eIdentified, L"", L"");
  for (const auto& cache : caches.userCaches(ITransactionStepCacher::eUndoStep))
    m_pCurrentTransaction->addStepCache(cache, ITransactionStepCacher::eUndoStep);
  if (!caches.pairs().empty()) m_pCurrentTransaction->setTransactionMidStepUserCachePair(caches.pairs());
}

bool TransactionMgrImpl::canEnd() const {
  return QV_CHECK(m_bTransacting) && QV_CHECK(m_pCurrentTransaction != m_pSessionTransaction) &&
         Occupation::permits(Occupation::eTransact, m_pInterface);
}

// Whether the transaction can dissolve and leave its children to the session. Bulletins of its own prevent that, since
// they must stay undoable and need a transaction for it.
bool TransactionMgrImpl::canHandOver(const Transaction* transaction) const {
  return transaction->parent() == m_pSessionTransaction && !transaction->impl()->hasBulletins();
}

void TransactionMgrImpl::handOverChildren(Transaction* transaction) {
  transaction->impl()->moveChildTransactionsTo(m_pSessionTransaction);
  makeCurrent(m_pSessionTransaction);
  m_pSessionTransaction->impl()->clearUndoneChanges();
  transaction->destroy();
  check(nullptr);
}

// --- Hooks. Only those before a start and before a commit can refuse it, by an exception. All other hooks are called
// whatever the ones before them throw: half a replay would leave states that belong to no moment of the history.

void TransactionMgrImpl::askTransactors(void (ITransactor::*hook)()) {
  FlagScope hooks(m_bInHooks);
  for (std::size_t i = 0; i < m_itransactors.size(); ++i) (m_itransactors[i]->*hook)();
}

void TransactionMgrImpl::tellTransactors(void (ITransactor::*hook)()) {
  FlagScope hooks(m_bInHooks);
  for (std::size_t i = 0; i < m_itransactors.size(); ++i) catchAndAlert([&] { (m_itransactors[i]->*hook)(); });
}

void TransactionMgrImpl::tellStart(Transaction* parent) {
  FlagScope hooks(m_bInHooks);
  parent->impl()->preStart();
}

void TransactionMgrImpl::tellOthers(Transaction* transaction, void (Bulletin::*hook)(Transaction*)) {
  FlagScope hooks(m_bInHooks);
  catchAndAlert([&] { transaction->impl()->tellOthers(hook, transaction); });
}

void TransactionMgrImpl::tellBulletins(Transaction* transaction, void (Bulletin::*hook)(Transaction*), bool reverse) {
  FlagScope hooks(m_bInHooks);
  transaction->impl()->forEachBulletin(
      reverse, [&](Bulletin* bulletin) { catchAndAlert([&] { (bulletin->*hook)(transaction); }); });
}

void TransactionMgrImpl::preNotify(Transaction* transaction, bool undoing) {
  FlagScope hooks(m_bInHooks);
  transaction->impl()->forEachBulletin(
      undoing, [&](Bulletin* bulletin) { catchAndAlert([&] { bulletin->preNotifyChange(undoing); }); });
}

void TransactionMgrImpl::postNotify(Transaction* transaction, bool undoing) {
  FlagScope hooks(m_bInHooks);
  transaction->impl()->forEachBulletin(
      undoing, [&](Bulletin* bulletin) { catchAndAlert([&] { bulletin->postNotifyChange(undoing); }); });
  transaction->impl()->forEachBulletin(
      undoing, [&](Bulletin* bulletin) { catchAndAlert([&] { bulletin->postTransactNotifyChange(undoing); }); });
}

// ---- History ----

void TransactionMgrImpl::trimUndo() {
  if (!TransactionOptionGroup::transactionEnable()) return;
  if (!Occupation::permits(Occupation::eTransact, m_pInterface) || !m_pCurrentTransaction) return;
  if (m_pDocument) {
    const FlagScope trimming(m_bTrimming);
    DocumentEvent event(m_pDocument, Event::eBefore);
    DocumentEventSource::get()->firePreDocumentUndoTrimmed(&event);
  }
  if (GlobalTransaction* global = m_pCurrentTransaction->globalTransaction())
    global->clearDoneChanges();
  else
    m_pCurrentTransaction->impl()->clearDoneChanges();
}

void TransactionMgrImpl::trimRedo() {
  if (!TransactionOptionGroup::transactionEnable()) return;
  if (Occupation::permits(Occupation::eTransact, m_pInterface) && m_pCurrentTransaction) clearUndoneChanges();
}

void TransactionMgrImpl::clearUndoneChanges() {
  if (GlobalTransaction* global = m_pCurrentTransaction->globalTransaction())
    global->clearUndoneChanges();
  else
    m_pCurrentTransaction->impl()->clearUndoneChanges();
}

void TransactionMgrImpl::handleAssetDelete(Asset* assetToBeDeleted) {
  if (!QV_CHECK(assetToBeDeleted, "pAssetToBeDeleted")) return;
  const FlagScope forgetting(m_bForgetting);
  if (m_pSessionTransaction) m_pSessionTransaction->impl()->handleAssetDeleteBelow(assetToBeDeleted);
  const auto isOfAsset = [&](const ITransactor* transactor) { return transactor->asset() == assetToBeDeleted; };
  // Searches from the front again each time, since one transactor may take others with it.
  for (auto it = m_itransactors.begin();
       (it = std::find_if(it, m_itransactors.end(), isOfAsset)) != m_itransactors.end(); it = m_itransactors.begin())
    (*it)->destroy();
}

void TransactionMgrImpl::setCurrentTransaction(Transaction* transaction) {
  if (m_pCurrentTransaction != m_pSessionTransaction) makeCurrent(transaction);
}

void TransactionMgrImpl::makeCurrent(Transaction* transaction) {
  m_pCurrentTransaction = transaction;
  m_pOwnership->setInTransaction(transaction != m_pSessionTransaction);
}

// Keeps the document for an operation. Until its end, no thread can take the document along with another one.
bool TransactionMgrImpl::keep(OwnedDocuments& kept) const {
  return QV_CHECK(kept.add(m_pInterface), L"This cannot be done before another thread has given the document back.");
}

void TransactionMgrImpl::setCurrentTransactionUserName(const std::wstring& name) {
  if (m_pCurrentTransaction == m_pSessionTransaction)
    return QV_ALERT("User Name of session Transaction should not be modified.");
  m_pCurrentTransaction->setUserName(name);
}

GlobalTransaction* TransactionMgrImpl::getActiveGlobalTransaction() {
  if (!QV_CHECK(m_pCurrentTransaction, "pTxn")) return nullptr;
  for (const Transaction* t = m_pCurrentTransaction; t && !t->isCommitted(); t = t->parent())
    if (t->globalTransaction()) return t->globalTransaction();
  return nullptr;
}

void TransactionMgrImpl::leaveGlobalTransactions() {
  for (const Transaction* open = m_pCurrentTransaction; open; open = open->parent()) {
    if (GlobalTransaction* const global = open->globalTransaction()) global->impl()->removeDocument(m_pDocument);
    open->impl()->leaveGlobalTransaction();
  }
}

void TransactionMgrImpl::check([[maybe_unused]] const Transaction* ended) const {
#ifdef QV_DEBUG_CHECKS
  m_pCurrentTransaction->impl()->check();
  if (ended) ended->impl()->check();
#endif
}

// ---- Transactors and threads ----

void TransactionMgrImpl::add(ITransactor* transactor) {
  QV_CHECK(std::find(m_itransactors.begin(), m_itransactors.end(), transactor) == m_itransactors.end(),
           "std::find(m_itransactors.begin(), m_itransactors.end(), pITransactor) == m_itransactors.end()");
  m_itransactors.push_back(transactor);
}

void TransactionMgrImpl::remove(ITransactor* transactor) {
  if (m_bDestroying) return;
  const auto it = std::find(m_itransactors.begin(), m_itransactors.end(), transactor);
  if (QV_CHECK(it != m_itransactors.end())) m_itransactors.erase(it);
}

ITransactor* TransactionMgrImpl::findTransactor(const std::string& identifier, Asset* asset) const {
  const auto it = std::find_if(m_itransactors.begin(), m_itransactors.end(), [&](const ITransactor* transactor) {
    return transactor->identifier() == identifier && (!transactor->asset() || transactor->asset() == asset);
  });
  return it == m_itransactors.end() ? nullptr : *it;
}
}
