#pragma once
#include "DataModel/Transactions/Bulletin.h"
#include "DataModel/Transactions/GlobalTransaction.h"
#include "DataModel/Transactions/Impl/HistoryStamp.h"
#include "DataModel/Transactions/Impl/StepCaches.h"
#include "DataModel/Transactions/Impl/UndoneChanges.h"
#include "DataModel/Transactions/Transaction.h"

#include <boost/container/small_vector.hpp>

namespace Qv {
class TransactionImpl {
public:
  TransactionImpl(Transaction* facade, TransactionMgr* mgr, const std::wstring& userName, const std::wstring& cmdKey,
                  Change::EChangeType type, const std::wstring& clientEnvironementID,
                  const std::wstring& clientAssetName);
  void joinParent(Transaction* parent);  // becomes the last of the parent's done changes
  ~TransactionImpl();
  TransactionImpl(const TransactionImpl&) = delete;
  TransactionImpl& operator=(const TransactionImpl&) = delete;

  // ---- Packets ----
  void add(TransactionPacket* packet);
  void remove(TransactionPacket* packet);
  TransactionPacket* findPacket(const std::string& identifier, Asset* asset) const;
  void handleAssetDelete(Asset* asset);
  void handleAssetDeleteBelow(Asset* asset);  // handles all done and undone changes, at every depth

  // Recording. Only these operations may run on several threads.
  void add(Bulletin* bulletin);
  void remove(Bulletin* bulletin);
  void removeZombieBulletins();  // removes the zombies at every depth
  // Whether bulletins may have to be merged. False while no object can have two bulletins in this transaction. An
  // entity gets a second bulletin only after it has let go of the first, at the start of a child transaction.
  bool needsCompression() const { return m_bNeedsCompression; }
  void setNeedsCompression() { m_bNeedsCompression = true; }
  void forbidRedo() { m_bRedoable = false; }  // called when a state that the redo needs could not be kept

  // ---- Lists ----
  std::span<const Change> doneChanges() const { return m_doneChanges; }
  std::span<const Change> undoneChanges() const { return m_undoneChanges.all(); }
  Transaction* transactionToUndo(bool allowUncommitted, bool skipUnidentified) const;
  Transaction* transactionToRedo() const { return Change::findFirstTransaction(undoneChanges()); }
  // Compares addresses alone, so the pointer may be stale.
  bool isDoneChild(const Transaction* child) const { return positionOfDoneChild(child) < m_doneChanges.size(); }
  // True while the parent lists this transaction as a done or undone child.
  bool isListed() const { return m_place != EPlace::eNowhere; }
  bool isUndoneChild(const Transaction* child) const { return Change::checkTransactionExists(undoneChanges(), child); }
  // Whether an undo (redo) can reach the child now. The child may belong to any transaction.
  bool isStep(const Transaction* child, bool undoing) const;
  bool canRedoUpTo(const Transaction* child) const;  // false when a state that the redo needs is missing
  // The parts of global transactions that an undo (redo) up to the child would meet.
  std::vector<const Transaction*> partsUpTo(const Transaction* child, bool undoing) const;
  // Called at the end of this transaction: its children leave their global transactions, and are undone with it.
  void releaseParts();
  void clearDoneChanges();  // also clears the transactions around this one, but leaves what is still open
  void clearUndoneChanges();
  // Also takes out all changes that can't be undone or redone without the child.
  std::vector<Change> takeOut(Transaction* child);
  void remove(Transaction* child);  // removes the child from its list; it keeps its parent until it is destroyed
  void moveChildTransactionsTo(Transaction* target);
  bool hasBulletins() const;  // true when this transaction has bulletins of its own

  // Undoes and redoes the bulletins that were recorded after the child together with the child. False when there are
  // none.
  bool moveLooseBulletinsTo(Transaction* child);
  // Whether an undo or redo drops the changes since the one before it.
  bool dropsLooseChanges() const { return m_bTrackUnidentified; }
  void undoLastTransaction(Transaction* child);
  void redoNextTransaction();
  void preAbortUnidentifiedChanges();
  void postAbortUnidentifiedChanges();
  static std::vector<Bulletin*> _compressEntityBulletins(std::vector<Bulletin*> bulletins);

  // Hooks. preStart is called before a child starts.
  void preStart();
  // Calls the hook of all bulletins except those of entities, for which it does nothing.
  void tellOthers(void (Bulletin::*hook)(Transaction*), Transaction* transaction) const;
  template <class Function>
  void forEachBulletin(bool reverse, Function&& function) const;  // child transactions included

  // ---- State ----
  bool isChanged() const;
  bool isSick() const;
  void markAsCommitted();
  void reopen() {  // for a failed commit; the entities may have let go of their bulletins
    m_bIsCommitted = false;
    m_bNeedsCompression = true;
  }
  bool isCommitted() const { return m_bIsCommitted; }
  bool isPreview() const { return m_bPreview; }
  bool isPreviewOrPreviewDescendant() const;
  void markAsPreview(bool preview) { m_bPreview = preview; }
  bool isNonCancellableStepTxn() const { return m_bNonCancellableStepTxn; }
  void markAsNonCancellableStepTxn(bool marked) { m_bNonCancellableStepTxn = marked; }
  bool undoable() const { return m_bUndoable; }
  void undoable(bool undoable);
  bool isAbortingForRestart() const { return m_bAbortingForRestart; }
  void setAbortingForRestart(bool aborting) { m_bAbortingForRestart = aborting; }
  bool isUnidentified() const { return m_type == Change::eUnidentified; }
  void setUnidentified() { m_type = Change::eUnidentified; }
  Change::EChangeType type() const { return m_type; }
  GlobalTransaction* globalTransaction() const { return m_globalTransaction.target(); }
  void globalTransaction(GlobalTransaction* global);
  void leaveGlobalTransaction();  // from now on the transaction belongs to this document alone

  Transaction* interface() const { return m_pInterface; }
  TransactionMgr* mgr() const { return m_pTransactionMgr; }
  Transaction* parent() const { return m_pParent; }
  uint64 id() const { return m_id; }
  const std::wstring& userName() const { return m_userName; }
  const std::wstring& cmdKey() const { return m_cmdKey; }
  const std::wstring& clientEnvironementID() const { return m_clientEnvId; }
  const std::wstring& clientAssetName() const { return m_clientAssetName; }
  void setUserName(const std::wstring& name) { m_userName = name; }
  void setCmdKey(const std::wstring& key) { m_cmdKey = key; }
  StepCaches* stepCaches() const { return m_pStepCaches.get(); }  // null when there are none yet
  StepCaches& makeStepCaches();
  std::wstring toString() const;
  std::wstring toDetailedString(unsigned level) const;
  void check() const;  // raises an alert when the lists and their entries disagree

private:
  enum class EPlace : std::uint8_t { eNowhere, eDone, eUndone };  // the parent's list that contains the transaction
  void appendDone(Change change);
  void eraseDone(std::size_t first, std::size_t count = 1);
  void truncateDone(std::size_t size);
  void destroyDone(bool keepOpenChild);
  void destroyUndone();
  static void destroyEntry(Change removed);
  void destroyPackets(const std::vector<TransactionPacket*>& packets) const;
  void markOthers();
  void trackUnidentifiedChanges();
  std::size_t positionOfDoneChild(const Transaction* child) const;
  Transaction* doneChild(std::size_t i) const { return m_doneChanges[m_doneChildren[i]].transaction(); }
  bool hasOpenChild() const;
  // A range of children that a search from the end has skipped once, and need not look at again.
  struct Range {
    std::size_t first = 0, end = 0;
    void limit(std::size_t children) { *this = {std::min(first, children), std::min(end, children)}; }
  };
  template <class Skips>
  std::size_t endOfOthers(Range& skipped, Skips skips) const;
  std::size_t endOfIdentified() const;  // the index after the last identified child
  std::size_t endOfParts() const;       // the index after the last child that is part of a global transaction
  std::size_t childrenUpTo(const Transaction* child) const;
  void limitSkipped(std::size_t children);  // call this before a child at this index or after it changes its place

  Transaction* m_pInterface;
  std::wstring m_userName, m_cmdKey;
  TransactionMgr* m_pTransactionMgr;
  Transaction* m_pParent = nullptr;
  boost::container::small_vector<Change, 4> m_doneChanges;  // most transactions change little
  std::vector<std::uint32_t> m_doneChildren;                // the indices of the child transactions in m_doneChanges
  mutable Range m_unidentified, m_local;
  UndoneChanges m_undoneChanges;
  StrongRef<GlobalTransaction> m_globalTransaction;
  std::wstring m_clientEnvId, m_clientAssetName;
  uint64 m_id;
  std::vector<TransactionPacket*> m_packets;
  std::vector<Bulletin*> m_compressedUnindentifiedBulletins;  // bulletins that are being aborted
  std::unique_ptr<StepCaches> m_pStepCaches;

  // The entries up to this index were done before the last undo or redo. Bulletins after it are dropped by the next
  // one.
  std::int32_t m_nUnidentifiedBoundary = -1;
  std::uint32_t m_nStartTold = 0;  // the number of done entries, from the first on, that have been told of a start
  Historic<Change::EChangeType> m_type;
  Historic<EPlace> m_place = EPlace::eNowhere;
  bool m_bTrackUnidentified = false;
  bool m_bNeedsCompression = false;
  bool m_bOthers = false;  // true when there are bulletins of other objects than entities, at any depth
  Historic<bool> m_bIsCommitted = false;
  bool m_bPreview = false;
  bool m_bAbortingForRestart = false;
  bool m_bNonCancellableStepTxn = false;
  Historic<bool> m_bUndoable = true;
  Historic<bool> m_bRedoable = true;
  tbb::spin_mutex m_lock;  // guards the change lists while bulletins come and go
};

// This loop uses indexes, since hooks may record further bulletins.
template <class Function>
void TransactionImpl::forEachBulletin(bool reverse, Function&& function) const {
  const auto visit = [&](const Change change) {
    if (change.bulletin())
      function(change.bulletin());
    else
      change.transaction()->impl()->forEachBulletin(reverse, function);
  };
  if (reverse)
    for (std::size_t i = m_doneChanges.size(); i-- > 0;) visit(m_doneChanges[i]);
  else
    for (std::size_t i = 0; i < m_doneChanges.size(); ++i) visit(m_doneChanges[i]);
}
}
