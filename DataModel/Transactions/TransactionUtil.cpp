#include "DataModel/Transactions/TransactionUtil.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetUtil.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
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
}

void startTransaction(Asset* asset, const std::string& name) {
  TransactionMgr* mgr = transactingMgr(asset);
  if (!mgr) return;
  mgr->start(ToIString(name), L"", typeOfNext(mgr), L"", asset->name());
  mgr->currentTransaction()->markAsPreview(false);
}

bool commitTransaction(Asset* asset) {
  TransactionMgr* mgr = transactingMgr(asset);
  if (!mgr) return false;
  mgr->currentTransaction()->markAsNonCancellableStepTxn(true);
  const bool isChanged = mgr->isChanged();
  if (isChanged)
    mgr->commit(/*handOverChildren*/ false);
  else
    mgr->abort(/*handOverChildren*/ false);
  return isChanged;
}

void abortTransaction(Asset* asset, bool restart) {
  if (restart) return abortAndRestart(asset);
  if (TransactionMgr* mgr = transactingMgr(asset)) mgr->abort(/*handOverChildren*/ false);
}

void abortAndRestart(Asset* asset) {
  if (TransactionMgr* mgr = transactingMgr(asset)) mgr->abortAndRestart();
}

Transactor::Transactor(Asset* asset, const std::string& name) : m_pAsset(asset) {
  if (asset) startTransaction(asset, name);
}

Transactor::~Transactor() {
  if (!m_bFinished && hasTransaction()) abortTransaction(m_pAsset, /*restart*/ false);
}

void Transactor::commit() {
  if (hasTransaction()) commitTransaction(m_pAsset);
  m_bFinished = true;
}

bool Transactor::hasTransaction() const {
  return AssetUtil::isValidAsset(m_pAsset, /*inUseOnly*/ true) && transactingMgr(m_pAsset);
}

TxnMgrThreadScope::TxnMgrThreadScope(TransactionMgr* mgr) : m_pTransactionMgr(mgr) {
  if (mgr) mgr->setOwningThread();
}

TxnMgrThreadScope::~TxnMgrThreadScope() {
  if (m_pTransactionMgr) m_pTransactionMgr->resetThreadId();
}
}
