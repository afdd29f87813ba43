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

// A commit makes an edit undoable, not saved: the caller marks the asset that it has changed (Asset::markDirty).
class TransactionMgr {
public:
  static TransactionMgr* make(Document* document);  // null: a manager without a document
  void destroy();                                   // with its history and its transactors
  TransactionMgr(const TransactionMgr&) = delete;
  TransactionMgr& operator=(const TransactionMgr&) = delete;
  ~TransactionMgr();

  void startTransacting();
  void stopTransacting();
  // Changes are recorded: transacting, enabled by the options, and not suppressed for the document.
  bool isTransacting() const;

  // Transactions nest. None of these may be called from the hooks of a transactor or bulletin.
  void start(const std::wstring& userName, const std::wstring& cmdKey = {},
             Change::EChangeType type = Change::eIdentified, const std::wstring& clientEnvironementID = {},
             const std::wstring& clientAssetName = {});
  // True: the children of a top-level transaction that recorded nothing itself take its place.
  void commit(bool handOverChildren = false);
  void abort(bool handOverChildren = false);
  void abortAndRestart();  // of a nested transaction

  // Up to and with the target; null: the next one. Nothing happens when it is not in the current transaction's list.
  void undo(Transaction* target = nullptr);
  void redo(Transaction* target = nullptr);
  bool canUndo(Transaction* target = nullptr) const;
  bool canRedo(Transaction* target = nullptr) const;
  void trimUndo();  // forget the done, the undone changes of the current transaction
  void trimRedo();
  void setUnidentifiedForMerge(std::vector<Transaction*> transactions);

  Transaction* currentTransaction() const;  // the session transaction when none is open
  Transaction* sessionTransaction() const;  // null before startTransacting
  bool hasActiveTransaction() const;
  bool isChanged() const;
  bool isRedoSick() const;
  void setCurrentTransactionUserName(const std::wstring& name);
  GlobalTransaction* getActiveGlobalTransaction();

  // History is replayed: changes must not be recorded or reacted to.
  bool isDoingUndoRedoOrAbort() const;
  void isDoingUndoRedoOrAbort(bool replaying);

  bool isOwningThread() const;  // the UI thread, until another takes the manager
  void setOwningThread();
  void resetThreadId();

  ITransactor* findTransactor(const std::string& identifier, Asset* asset) const;
  bool handleAssetDelete(Asset* asset);
  ITempStream* txnState() const;       // entity states of the history
  void txnState(ITempStream* stream);  // takes it over
  Document* document() const;
  TransactionMgrImpl* impl() const { return m_pImpl; }

private:
  explicit TransactionMgr(Document* document);
  TransactionMgrImpl* m_pImpl;
};
}
