#pragma once
// Transactions for callers that edit one asset. Nothing happens when it has no transaction manager.
#include <cstdint>
#include <string>

namespace Qv {
class Asset;
class Document;
class TransactionMgr;

namespace TransactionUtil {
// Inside an identified top-level transaction the new one is unidentified: an undo takes them together.
void startTransaction(Asset* asset, const std::string& name);
bool commitTransaction(Asset* asset);  // false: nothing was changed, so it was aborted, or none was open
void abortTransaction(Asset* asset, bool restart);
void abortAndRestart(Asset* asset);

// A transaction for a scope, aborted unless it is committed. It belongs to the asset's document, so it is ended
// also when the asset is marked for deletion or closed meanwhile. Transactions that are left open inside it end
// with it, and one that was open before it is never touched.
class Transactor {
public:
  Transactor(Asset* asset, const std::string& name);
  ~Transactor();
  Transactor(const Transactor&) = delete;
  Transactor& operator=(const Transactor&) = delete;
  void commit();

private:
  TransactionMgr* mgrWithOpenTransaction() const;

  Document* m_pDocument = nullptr;  // null when no transaction was started, and after the commit
  std::uint64_t m_parentId = 0;     // The parent is remembered, because a restart replaces the transaction itself.
};

// Hands a document to the calling thread until the end of the scope; null hands over none. A scope inside another one
// of the same thread changes nothing. Every document is the UI thread's as long as no other has it; with a scope of its
// own that keeps it from the others.
//
// The scope waits while another thread has the document, while a save or a copy reads it, and while a step of the
// history that it shares with others is started, ended, undone or redone. So the UI thread must not wait for this one
// from inside an event of those, and threads that take several documents take them in the same order.
//
// The owner of a document uses its transactions, undo and redo, makes, changes, looks up and deletes its entities and
// roots, copies and pastes them, and marks its assets. Making, loading and closing assets, saving and closing stay with
// the UI thread, and wait until it has the document back. Meanwhile it leaves the document alone, and neither makes nor
// releases selections in it: an application keeps its SelectionSet as it is until the worker is done. What reaches the
// document all the same, from any thread but the owner, is refused or leaves it out, and says so. GlobalTransaction.h
// tells what that means for steps that several documents share.
//
// An entity may observe one of another thread's document, and hears of its changes on that thread. But the end of
// either, also by an undo or redo, changes both documents. So a thread that may bring it takes all documents that are
// connected in this way: nothing refuses it otherwise.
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
