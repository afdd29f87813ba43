#pragma once
// What tests do with a transaction manager, in short.
#include "DataModel/Transactions/TransactionMgr.h"

#include <functional>

namespace Qv {
struct TransactionSteps {
  void start(const std::wstring& userName, const std::wstring& cmdKey = {}) {
    pTransMgr->start(userName, cmdKey, Change::eIdentified, L"", L"");
  }
  void commit() { pTransMgr->commit(false); }
  void abort() { pTransMgr->abort(false); }
  void undo() { pTransMgr->undo(nullptr); }
  void redo() { pTransMgr->redo(nullptr); }
  void transaction(const std::wstring& userName, const std::function<void()>& changes) {
    start(userName);
    changes();
    commit();
  }

  TransactionMgr* pTransMgr = nullptr;
};
}
