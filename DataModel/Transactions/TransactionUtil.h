#pragma once
// Transactions for callers that edit one asset. These functions do nothing when the asset has no transaction manager.
// Each start first loads the asset if it isn't loaded yet, except on a worker.
#include <cstdint>
#include <string>

namespace Qv {
class Asset;
class Document;
class TransactionMgr;

namespace TransactionUtil {
// Starts a transaction. Inside an identified top-level transaction the new one is unidentified, so that an undo takes
// both back together.
void startTransaction(Asset* asset, const std::string& name);
// False when no transaction was open. Also false when nothing was changed, and then the transaction is aborted.
bool commitTransaction(Asset* asset);
void abortTransaction(Asset* asset, bool restart);
void abortAndRestart(Asset* asset);

// A transaction for a scope. It is aborted unless it is committed. It belongs to the asset's document, so it is ended
// even if the asset is marked for deletion or closed meanwhile. Transactions that are left open inside it end with it.
// A transaction that was open before is never touched.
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
  std::uint64_t m_parentId = 0;     // the parent's id, since a restart replaces the transaction itself
};

// Hands a document to the calling thread until the end of the scope; null hands over none. A scope inside another one
// of the same thread changes nothing. A document belongs to the UI thread while no other thread has it; with a scope of
// its own, the UI thread keeps it from the others.
//
// The scope waits while another thread has the document, while a save or a copy reads it, and while a step of the
// history that it shares with others is started, ended, undone or redone. So the UI thread must not wait for this
// thread from inside an event of such a save, copy or step. Threads that take several documents must take them in the
// same order: when threads wait for each other, the last one gets an exception. The scope must end before main() does:
// afterwards the static objects that describe the classes are gone.
//
// The owner of a document uses its transactions, undo and redo, makes, changes, looks up and deletes its entities and
// roots, copies and pastes them, and marks its assets. Making, loading and closing assets, saving and closing stay with
// the UI thread, and wait until it has the document back. Meanwhile the UI thread leaves the document alone, and
// neither makes nor releases selections in it: an application keeps its SelectionSet as it is until the worker is done,
// and is told then which selections have become invalid. Whatever another thread than the owner does to the document
// all the same is refused, or leaves the document out, and says so. Only changes of single entities and roots are not
// checked: they become part of what the owner does. GlobalTransaction.h tells what that means for steps that several
// documents share.
//
// An entity may observe one of another document. The end of either changes both documents, so from then on the two
// belong together until one of them closes: a scope takes along all documents that are connected with its own in this
// way, and the UI thread leaves those alone, too. The scope waits while a transaction is open in a document that it
// only takes along. So when the UI thread waits for this thread inside a transaction, this thread must take the
// document of that transaction first. A subscription to an entity of a document that another thread has begins when the
// UI thread has the document back.
//
// A strong reference may lead into a document that another thread has. After an undo, redo or abort it then reads as
// null, until it is read by a thread that has both documents. So a worker that needs the parts of an assembly has to
// take these, too.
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
