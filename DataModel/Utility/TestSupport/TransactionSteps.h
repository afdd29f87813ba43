/*
 * Passes each step on to transactionMgr, which starts as null, so the deriving test must set it
 * before the first step.
 */
#pragma once
// Short forms of what tests do with a transaction manager.
#include "DataModel/Transactions/TransactionMgr.h"

#include <functional>

namespace Qv {
struct TransactionSteps {
  void start(const std::wstring& userName, const std::wstring& cmdKey = {}) {
    transactionMgr->start(userName, cmdKey, Change::eIdentified, L"", L"");
  }
  void commit() { transactionMgr->commit(false); }
  void abort() { transactionMgr->abort(false); }
  void undo() { transactionMgr->undo(nullptr); }
  void redo() { transactionMgr->redo(nullptr); }
  // changes() must not throw, since commit() would then be left out and the transaction would stay
  // open.
  void transaction(const std::wstring& userName, const std::function<void()>& changes) {
    start(userName);
    changes();
    commit();
  }

  TransactionMgr* transactionMgr = nullptr;
};
}
