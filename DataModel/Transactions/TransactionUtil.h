#pragma once
// Transactions for callers that edit one asset. Nothing happens when it has no transaction manager.
#include <string>

namespace Qv {
class Asset;
class TransactionMgr;

namespace TransactionUtil {
// Inside an identified top-level transaction the new one is unidentified: an undo takes them together.
void startTransaction(Asset* asset, const std::string& name);
bool commitTransaction(Asset* asset);  // false: nothing was changed, so it was aborted
void abortTransaction(Asset* asset, bool restart);
void abortAndRestart(Asset* asset);

// A transaction for a scope, aborted unless it is committed. The asset may go meanwhile.
class Transactor {
public:
  Transactor(Asset* asset, const std::string& name);
  ~Transactor();
  Transactor(const Transactor&) = delete;
  Transactor& operator=(const Transactor&) = delete;
  void commit();

private:
  bool hasTransaction() const;

  Asset* m_pAsset;
  bool m_bFinished = false;
};

// The calling thread owns the manager, null for none, until the end of the scope; then the UI thread does.
class TxnMgrThreadScope {
public:
  explicit TxnMgrThreadScope(TransactionMgr* mgr);
  ~TxnMgrThreadScope();
  TxnMgrThreadScope(const TxnMgrThreadScope&) = delete;
  TxnMgrThreadScope& operator=(const TxnMgrThreadScope&) = delete;

private:
  TransactionMgr* m_pTransactionMgr;
};
}
}
