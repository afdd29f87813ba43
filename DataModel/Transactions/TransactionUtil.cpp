#include "DataModel/Transactions/TransactionUtil.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetHandle.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Text.h"

namespace Qv::TransactionUtil {
namespace {
// The asset's manager. Null when there is none, or when it was never started.
TransactionMgr* transactingMgr(const Asset* asset) {
  TransactionMgr* mgr = asset->transactionMgr();
  return mgr && mgr->currentTransaction() ? mgr : nullptr;
}

// The manager for a new edit of the asset, which is loaded first.
TransactionMgr* mgrForEdit(Asset* asset) {
  if (!asset->fullyInitialized()) {
    const AssetHandle handle(asset);
    asset->impl()->loadForEdit();
    if (!handle.get()) return nullptr;
  }
  return transactingMgr(asset);
}

Change::EChangeType typeOfNext(const TransactionMgr* mgr) {
  const Transaction* top = mgr->currentTransaction();
  if (top == mgr->sessionTransaction()) return Change::eIdentified;
  while (top->parent() != mgr->sessionTransaction()) top = top->parent();
  return top->type() == Change::eIdentified ? Change::eUnidentified : Change::eIdentified;
}

void start(TransactionMgr* mgr, const Asset* asset, const std::string& name) {
  const Transaction* const parent = mgr->currentTransaction();
  mgr->start(ToIString(name), L"", typeOfNext(mgr), L"", asset->name());
  // If the transaction is still the same, the start was refused.
  if (mgr->currentTransaction() != parent) mgr->currentTransaction()->markAsPreview(false);
}

bool commitIfChanged(TransactionMgr* mgr) {
  const Transaction* const open = mgr->currentTransaction();
  mgr->currentTransaction()->markAsNonCancellableStepTxn(true);
  const bool isChanged = mgr->isChanged();
  if (isChanged)
    mgr->commit(/*handOverChildren*/ false);
  else
    mgr->abort(/*handOverChildren*/ false);
  return isChanged && mgr->currentTransaction() != open;
}
}

void startTransaction(Asset* asset, const std::string& name) {
  if (TransactionMgr* const mgr = mgrForEdit(asset)) start(mgr, asset, name);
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
  TransactionMgr* const mgr = asset ? mgrForEdit(asset) : nullptr;
  if (!mgr) return;
  m_pDocument = asset->document();
  m_parentId = mgr->currentTransaction()->id();
  start(mgr, asset, name);
}

Transactor::~Transactor() {
  catchAndAlert([&] {
    while (TransactionMgr* const mgr = mgrWithOpenTransaction()) mgr->abort(/*handOverChildren*/ false);
  });
}

void Transactor::commit() {
  while (TransactionMgr* const mgr = mgrWithOpenTransaction()) commitIfChanged(mgr);
  m_pDocument = nullptr;
}

// The manager, if the scope's transaction is still open and can be ended; else null. Transaction ids are unique in the
// process. So the manager of a later document at the same address can't be mistaken for this one.
TransactionMgr* Transactor::mgrWithOpenTransaction() const {
  if (!m_pDocument || !DocumentMgr::get()->isValid(m_pDocument, /*acceptOpening*/ true)) return nullptr;
  TransactionMgr* const mgr = m_pDocument->transactionMgr();
  for (const Transaction* open = mgr ? mgr->currentTransaction() : nullptr; open; open = open->parent())
    if (open->parent() && open->parent()->id() == m_parentId) return mgr->impl()->canEnd() ? mgr : nullptr;
  return nullptr;
}

TxnMgrThreadScope::TxnMgrThreadScope(TransactionMgr* mgr) : m_pTransactionMgr(mgr) {
  if (mgr) mgr->setOwningThread();
}

TxnMgrThreadScope::~TxnMgrThreadScope() {
  if (m_pTransactionMgr) m_pTransactionMgr->resetThreadId();
}
}
