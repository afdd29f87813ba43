#include "DataModel/Transactions/TransactionUtil.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Text.h"

namespace Qv::TransactionUtil {
namespace {
// Null when the asset has no manager, or one that never started.
TransactionMgr* transactingMgr(const Asset* asset) {
  TransactionMgr* mgr = asset->transactionMgr();
  return mgr && mgr->currentTransaction() ? mgr : nullptr;
}

Change::EChangeType typeOfNext(const TransactionMgr* mgr) {
  const Transaction* top = mgr->currentTransaction();
  if (top == mgr->sessionTransaction()) return Change::eIdentified;
  while (top->parent() != mgr->sessionTransaction()) top = top->parent();
  return top->type() == Change::eIdentified ? Change::eUnidentified : Change::eIdentified;
}

bool commitIfChanged(TransactionMgr* mgr) {
  mgr->currentTransaction()->markAsNonCancellableStepTxn(true);
  const bool isChanged = mgr->isChanged();
  if (isChanged)
    mgr->commit(/*handOverChildren*/ false);
  else
    mgr->abort(/*handOverChildren*/ false);
  return isChanged;
}
}

void startTransaction(Asset* asset, const std::string& name) {
  TransactionMgr* mgr = transactingMgr(asset);
  if (!mgr) return;
  mgr->start(ToIString(name), L"", typeOfNext(mgr), L"", asset->name());
  mgr->currentTransaction()->markAsPreview(false);
}

bool commitTransaction(Asset* asset) {
  TransactionMgr* mgr = transactingMgr(asset);
  return mgr && commitIfChanged(mgr);
}

void abortTransaction(Asset* asset, bool restart) {
  if (restart) return abortAndRestart(asset);
  if (TransactionMgr* mgr = transactingMgr(asset)) mgr->abort(/*handOverChildren*/ false);
}

void abortAndRestart(Asset* asset) {
  if (TransactionMgr* mgr = transactingMgr(asset)) mgr->abortAndRestart();
}

Transactor::Transactor(Asset* asset, const std::string& name) {
  if (!asset || !transactingMgr(asset)) return;
  m_pDocument = asset->document();
  startTransaction(asset, name);
}

Transactor::~Transactor() {
  if (TransactionMgr* mgr = mgrWithOpenTransaction()) catchAndAlert([&] { mgr->abort(/*handOverChildren*/ false); });
}

void Transactor::commit() {
  if (TransactionMgr* mgr = mgrWithOpenTransaction()) commitIfChanged(mgr);
  m_pDocument = nullptr;
}

// Null also when the document has been closed or has stopped transacting.
TransactionMgr* Transactor::mgrWithOpenTransaction() const {
  if (!m_pDocument || !DocumentMgr::get()->isValid(m_pDocument, /*acceptOpening*/ true)) return nullptr;
  TransactionMgr* mgr = m_pDocument->transactionMgr();
  return mgr && mgr->currentTransaction() && mgr->hasActiveTransaction() ? mgr : nullptr;
}

TxnMgrThreadScope::TxnMgrThreadScope(TransactionMgr* mgr) : m_pTransactionMgr(mgr) {
  if (mgr) mgr->setOwningThread();
}

TxnMgrThreadScope::~TxnMgrThreadScope() {
  if (m_pTransactionMgr) m_pTransactionMgr->resetThreadId();
}
}
