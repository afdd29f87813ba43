#pragma once
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Transactions/Bulletin.h"
#include "DataModel/Transactions/Impl/HistoryStamp.h"
#include "DataModel/Transactions/Impl/Ownership.h"
#include "DataModel/Transactions/TransactionMgr.h"

#include <atomic>
#include <memory>
#include <optional>
#include <utility>
#include <vector>

namespace Qv {
class TransactionImpl;

class TransactionMgrImpl {
public:
  TransactionMgrImpl(TransactionMgr* facade, Document* document)
      : m_pInterface(facade), m_pDocument(document), m_pOwnership(std::make_shared<Ownership>(nullptr)) {}
  ~TransactionMgrImpl();
  TransactionMgrImpl(const TransactionMgrImpl&) = delete;
  TransactionMgrImpl& operator=(const TransactionMgrImpl&) = delete;

  void startTransacting();
  void stopTransacting();
  bool isTransacting() const;
  // Null when the start is refused.
  Transaction* start(const std::wstring& userName, const std::wstring& cmdKey, Change::EChangeType type,
                     const std::wstring& clientEnvironementID, const std::wstring& clientAssetName);
  void commit(bool handOver);
  void abort(bool handOver);
  void abortAndRestart();
  void undo(Transaction* target);
  void redo(Transaction* target);
  bool canUndo(Transaction* target) const;
  bool canRedo(Transaction* target) const;
  void trimUndo();
  void trimRedo();
  void setUnidentifiedForMerge(const std::vector<Transaction*>& transactions);

  Transaction* currentTransaction() const { return m_pCurrentTransaction; }
  Transaction* sessionTransaction() const { return m_pSessionTransaction; }
  // Does nothing while the session transaction is the current one.
  void setCurrentTransaction(Transaction* transaction);
  void setCurrentTransactionUserName(const std::wstring& name);
  GlobalTransaction* getActiveGlobalTransaction();
  bool isDoingUndoRedoOrAbort() const { return m_bDoingUndoRedoOrAbort; }
  bool isInHooks() const { return m_bInHooks; }
  bool isTrimming() const { return m_bTrimming; }
  void isDoingUndoRedoOrAbort(bool replaying) { m_bDoingUndoRedoOrAbort = replaying; }

  // Atomic, since the UI thread may read a flag just when a worker takes the document. The UI thread then waits for the
  // worker, or is refused.
  class Flag {
  public:
    operator bool() const { return m_bSet.load(std::memory_order_relaxed); }
    Flag& operator=(bool set) {
      m_bSet.store(set, std::memory_order_relaxed);
      return *this;
    }

  private:
    std::atomic<bool> m_bSet = false;
  };
  struct FlagScope {  // true until the end of the scope, also when a hook throws
    explicit FlagScope(Flag& flag) : flag(flag), before(flag) { flag = true; }
    ~FlagScope() { flag = before; }
    FlagScope(const FlagScope&) = delete;
    Flag& flag;
    const bool before;
  };
  // Set while the history releases what the application has recorded in it, since destructors and hooks of the
  // application then run.
  [[nodiscard]] FlagScope forgetting() { return FlagScope(m_bForgetting); }
  bool isForgetting() const { return m_bForgetting; }

  const std::shared_ptr<Ownership>& ownership() const { return m_pOwnership; }
  void ownership(const std::shared_ptr<Ownership>& ownership) { m_pOwnership = ownership; }
  void setOwningThread() { m_pOwnership->take(); }
  void resetThreadId() { m_pOwnership->giveBack(); }

  void add(ITransactor* transactor);
  void remove(ITransactor* transactor);
  ITransactor* findTransactor(const std::string& identifier, Asset* asset) const;
  void handleAssetDelete(Asset* asset);
  ITempStream* txnState() const { return m_pTxnState; }
  void txnState(ITempStream* stream) { m_pTxnState = stream; }
  Document* document() const { return m_pDocument; }

  bool canEnd() const;  // a transaction is open, and no hook or replay runs

  // The phases of each replay. A global transaction runs a phase in all its documents before the next phase begins.
  using Phase = void (TransactionMgrImpl::*)(Transaction*);
  static const Phase abortPhases[4], undoPhases[4], redoPhases[4];
  // These drop what was recorded outside transactions since the last undo or redo.
  static void (TransactionMgrImpl::*const dropPhases[2])();

  // Destroys a transaction at the end of an abort. If the abort has failed early, the transaction is still in its
  // parent's list, and stays.
  struct DestroyAborted {
    void operator()(Transaction* transaction) const;
  };
  using Aborted = std::unique_ptr<Transaction, DestroyAborted>;

  // Why a step can't be undone (redone) together with the documents that it takes along; empty when it can. The reason
  // may be that one of the documents belongs to another thread, or has a transaction open that is no part of the step.
  // The calling thread keeps these documents from now on. For a replay that is to begin (eReplay) or to continue
  // (eFollow), Occupation is asked about each document, too.
  static std::wstring refusalToReplay(const Transaction* step, bool undoing, OwnedDocuments&,
                                      std::optional<Occupation::EOperation> now = {});
  // Whether the step can be undone (redone) now. If it can't, an alert tells why.
  static bool canReplayNow(const Transaction* step, bool undoing, OwnedDocuments&, Occupation::EOperation);
  // Undoes (redoes) what comes before the child, but not the child. False when that has failed.
  bool replayUpTo(const Transaction* child, bool undoing);

  // The steps of a commit. In prepareCommit a hook may refuse, and then the transaction stays open. closeCommitted
  // makes the parent the current transaction, and finishCommit tells the hooks. A transaction that is not nested and
  // has no bulletins of its own can leave its children to the session instead.
  void prepareCommit(Transaction* transaction);
  void closeCommitted(const Transaction* transaction);
  void finishCommit(Transaction* transaction);
  bool canHandOver(const Transaction* transaction) const;
  void handOverChildren(Transaction* transaction);

  // These merge bulletins, so that each object keeps as few as possible. mergeBulletins returns the bulletins that
  // stay; the others become zombies.
  static void compressBulletins(Transaction* transaction);
  static std::vector<Bulletin*> mergeBulletins(std::vector<Bulletin*> bulletins);
  // Tests switch it off, to use bulletins of other objects than entities.
  static void setBulletinCompressionEnabled(bool enabled);

private:
  friend class GlobalTransactionImpl;
  void leaveGlobalTransactions();  // called for the open transactions when the manager ends
  void askTransactors(void (ITransactor::*hook)());
  void tellTransactors(void (ITransactor::*hook)());
  void tellStart(Transaction* parent);
  void tellOthers(Transaction* transaction, void (Bulletin::*hook)(Transaction*));
  void tellBulletins(Transaction* transaction, void (Bulletin::*hook)(Transaction*), bool reverse);
  void preNotify(Transaction* transaction, bool undoing);  // an undo begins with the newest change
  void postNotify(Transaction* transaction, bool undoing);

  // Forgets the undone changes of the current transaction; for callers that may change the history.
  void clearUndoneChanges();
  bool keep(OwnedDocuments&) const;  // false, with an alert, when another thread owns the document
  void makeCurrent(Transaction* transaction);
  bool canReplay(const Transaction* step, bool undoing) const;
  Transaction* nextToReplay(bool undoing) const;
  bool replayNext(bool undoing);  // false when a global transaction could not be replayed
  void preAbort(Transaction* transaction);
  void abortOutsideEntities(Transaction* transaction);
  void leave(Transaction* transaction);
  void postAbort(Transaction* transaction);
  void preDrop();
  void postDrop();
  void preUndo(Transaction* transaction);
  void moveToUndone(Transaction* transaction);
  void postUndo(Transaction* transaction);
  void notifyUndone(Transaction* transaction);
  void preRedo(Transaction* transaction);
  void moveToDone(Transaction* transaction);
  void postRedo(Transaction* transaction);
  void notifyRedone(Transaction* transaction);
  void check(const Transaction* ended) const;

  TransactionMgr* m_pInterface;
  Document* m_pDocument;
  Transaction* m_pSessionTransaction = nullptr;  // owned
  Historic<Transaction*> m_pCurrentTransaction = nullptr;
  ITempStream* m_pTxnState = nullptr;        // owned
  std::vector<ITransactor*> m_itransactors;  // owned, in the order of registration
  bool m_bTransacting = false;
  bool m_bDestroying = false;
  Flag m_bDoingUndoRedoOrAbort;
  Flag m_bInHooks;
  Flag m_bTrimming;
  Flag m_bForgetting;
  std::shared_ptr<Ownership> m_pOwnership;  // the same object as that of the document
  struct Answer {
    const Transaction* step = nullptr;
    std::uint64_t stamp = 0;
    bool isYes = false;
  };
  mutable Answer m_canUndo, m_canRedo;  // the last answers
};
}
