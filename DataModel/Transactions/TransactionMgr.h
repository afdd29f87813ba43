#pragma once
// A document's change log: it starts, commits, aborts, undoes and redoes transactions, in the thread that owns it.
#include "DataModel/Transactions/Change.h"

namespace Qv {
class Asset;
class Document;
class GlobalTransaction;
class ITempStream;
class ITransactor;
class TransactionMgrImpl;

// Each document owns one. The history is a tree: its root is the session transaction, and each transaction holds what
// was recorded in it and the transactions that were started inside it. Changes outside any transaction are recorded
// too. They are undone with the transaction before them, and when they follow an undo or redo, the next undo or redo
// drops them.
//
// A commit makes an edit undoable, not saved: the caller marks the asset that it has changed (Asset::markDirty).
// TransactedRequestProcessor does both. A call that is not possible now raises an alert and changes nothing. That goes
// for every change of the history from inside a hook, and from a receiver that an abort, undo or redo has called.
class TransactionMgr {
public:
  // The caller owns the result. The document may be null.
  static TransactionMgr* make(Document* document);
  void destroy();  // the history and the transactors are destroyed with it
  TransactionMgr(const TransactionMgr&) = delete;
  TransactionMgr& operator=(const TransactionMgr&) = delete;
  ~TransactionMgr();

  // Recording begins once in a manager's life, and can't begin again after a stop. Applications call the functions of
  // these names of the document or the asset. While the options disable transactions, both do nothing.
  void startTransacting();
  void stopTransacting();
  // Whether changes are recorded now: it has started, the options allow it, and no SuppressTransactions forbids it.
  bool isTransacting() const;

  // Opens a transaction inside the current one. The names are only stored, so that the application can display them.
  void start(const std::wstring& userName, const std::wstring& cmdKey = {},
             Change::EChangeType type = Change::eIdentified, const std::wstring& clientEnvironementID = {},
             const std::wstring& clientAssetName = {});
  // Ends the current transaction, even if it is empty, and forgets what could be redone. When a transactor's preCommit
  // throws, the transaction stays open. With handOverChildren, a top-level transaction that has recorded nothing itself
  // dissolves, and each of its children becomes a step of the history.
  void commit(bool handOverChildren = false);
  // Takes the current transaction's changes back and destroys it. What could be redone before can still be redone.
  // Marks of assets stay. With handOverChildren, a transaction that can dissolve does so, as in commit, and nothing is
  // taken back.
  void abort(bool handOverChildren = false);
  // Aborts a nested transaction and starts one of the same name, as a preview does at each move of the mouse.
  void abortAndRestart();

  // These undo and redo children of the current transaction, up to the target and including it. With null they take
  // only the next step. Unidentified transactions go with the identified one before them.
  // - Pointers to entities may be stale afterwards, while a PassiveRef finds its target again.
  // - The document becomes as clean or dirty as it was before or after the transaction. When it has been saved or
  //   marked in between, it is dirty. (An abort clears no mark.)
  // - A part of a GlobalTransaction takes the other documents along, each with its newer changes. Such a document can't
  //   follow while another thread owns it, or while a transaction is open in it that was started after its part. Then
  //   canUndo and canRedo return false, and undo and redo change nothing in any document.
  // - An abort, undo or redo always runs to its end: what a hook or a receiver throws becomes an alert.
  void undo(Transaction* target = nullptr);
  void redo(Transaction* target = nullptr);
  bool canUndo(Transaction* target = nullptr) const;
  bool canRedo(Transaction* target = nullptr) const;
  // Forgets all changes up to now, so that nobody can undo them. When the current transaction is a part of a
  // GlobalTransaction, the other documents forget theirs, too. If a transaction is open now, its abort will keep those
  // changes. An application calls this once a new document has its first entities, since its user could undo these
  // otherwise.
  void trimUndo();
  void trimRedo();  // forgets the changes that could be redone
  // Makes each of the transactions unidentified, so that it forms one step with the one before it.
  void setUnidentifiedForMerge(std::vector<Transaction*> transactions);

  // The manager owns its transactions. These two return null before startTransacting.
  Transaction* currentTransaction() const;  // the innermost open one, or the session transaction when none is open
  Transaction* sessionTransaction() const;
  bool hasActiveTransaction() const;
  bool isChanged() const;  // whether the current transaction has recorded anything
  // Whether a packet of the next transaction to redo is "sick" (see TransactionPacket::isSick).
  bool isRedoSick() const;
  void setCurrentTransactionUserName(const std::wstring& name);  // the session transaction cannot be renamed
  // The global transaction to which the current transaction belongs, or null.
  GlobalTransaction* getActiveGlobalTransaction();

  // True while a replay gives entities their former states back. A receiver must not make changes of its own then.
  bool isDoingUndoRedoOrAbort() const;
  void isDoingUndoRedoOrAbort(bool replaying);

  // The UI thread owns the manager, until another thread takes it. TransactionUtil::TxnMgrThreadScope calls the last
  // two of these functions, and tells more. Each setOwningThread needs one resetThreadId, from any thread.
  bool isOwningThread() const;
  void setOwningThread();
  void resetThreadId();

  // The first transactor of that kind that is bound to the asset, or to no asset; null when there is none.
  ITransactor* findTransactor(const std::string& identifier, Asset* asset) const;
  // Forgets the asset's changes in the whole history, and destroys its packets and transactors. Always returns true.
  bool handleAssetDelete(Asset* asset);
  ITempStream* txnState() const;       // the stream with the states of entities that the history needs
  void txnState(ITempStream* stream);  // the manager owns the stream from now on
  Document* document() const;
  TransactionMgrImpl* impl() const { return m_pImpl; }

private:
  explicit TransactionMgr(Document* document);
  TransactionMgrImpl* m_pImpl;
};
}
