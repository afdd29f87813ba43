#pragma once
// A node of a document's change log: what was recorded in it, its child transactions, and the transactors' packets.
#include "DataModel/Transactions/Change.h"
#include "DataModel/Transactions/TransactionStepCache.h"
#include "Platform/Objects/Locks.h"
#include "Platform/Streams/Streams.h"

#include <list>

namespace Qv {
class Asset;
class GlobalTransaction;
class TransactionImpl;
class TransactionMgr;
class TransactionPacket;

class Transaction : public VelkornObjectsCounter<Transaction> {
public:
  static Transaction* makeSessionTransaction(TransactionMgr* mgr);
  // The child is in the parent's done list from now on.
  static Transaction* makeChildTransaction(Transaction* parent, const std::wstring& userName,
                                           const std::wstring& cmdKey, Change::EChangeType type,
                                           const std::wstring& clientEnvironementID,
                                           const std::wstring& clientAssetName);
  void destroy();

  // Packets. Identifiers are compared by address; a null asset finds the first packet.
  void add(TransactionPacket* packet);     // takes it over
  void remove(TransactionPacket* packet);  // gives it back
  TransactionPacket* findPacket(const std::string& identifier, Asset* asset = nullptr) const;
  void handleAssetDelete(Asset* asset);

  // Changes, oldest first; the undone ones begin with the next to redo. Valid until the transaction changes.
  struct Changes : std::span<const Change> {
    Changes(std::span<const Change> changes) : span(changes) {}
    operator std::vector<Change>() const { return {begin(), end()}; }  // to keep
  };
  Changes doneChanges() const;
  Changes undoneChanges() const;
  const Change& doneChange(unsigned index) const;  // an empty change past the end
  const Change& undoneChange(unsigned index) const;
  unsigned totalDoneChanges() const;
  unsigned totalUndoneChanges() const;
  Transaction* transactionToUndo(bool allowUncommitted = false, bool skipUnidentified = true) const;
  Transaction* transactionToRedo() const;

  // State
  bool isChanged() const;  // anything was recorded, or a packet says so
  bool isSick() const;
  bool isCommitted() const;
  bool isPreview() const;
  bool isPreviewOrPreviewDescendant() const;
  void markAsPreview(bool preview);
  bool isNonCancellableStepTxn() const;
  void markAsNonCancellableStepTxn(bool marked);
  bool undoable() const;
  void undoable(bool undoable);
  GlobalTransaction* globalTransaction() const;  // null: of this document alone
  void globalTransaction(GlobalTransaction* global);

  uint64 id() const;  // session-wide
  Change::EChangeType type() const;
  TransactionMgr* mgr() const;
  Transaction* parent() const;  // null for the session transaction
  const std::wstring& userName() const;
  const std::wstring& cmdKey() const;
  const std::wstring& clientEnvironementID() const;
  const std::wstring& clientAssetName() const;
  void setUserName(const std::wstring& name) const;
  void setCmdKey(const std::wstring& key) const;
  std::wstring toString() const;
  std::wstring toDetailedString(unsigned level) const;

  // Step caches
  using StepCache = std::shared_ptr<TransactionStepUserCache>;
  using StepCachePair = std::pair<StepCache, StepCache>;  // before and after a step; the last may still be open
  void addStepCache(StepCache cache, ITransactionStepCacher::CacheContext context);
  void restoreStepCache(bool undo);  // the last step inside the transaction, else the whole transaction's caches
  void clearStepCache();
  bool canDoMidStepUndo() const;
  bool canDoMidStepRedo() const;
  const std::list<StepCache>& getTransactionUserCache(ITransactionStepCacher::CacheContext context) const;
  const std::list<StepCache>& getTransactionMidStepUserCache(bool undo) const;
  const std::list<StepCachePair>& getTransactionMidStepUserCachePairList() const;
  void setTransactionMidStepUserCachePair(const std::list<StepCachePair>& pairs);

  TransactionImpl* impl() const { return m_pImpl; }
  static int getObjectCount() { return s_nObjectCount; }

private:
  friend VelkornObjectsCounter<Transaction>;
  static std::atomic<std::int32_t> s_nObjectCount;
  Transaction(TransactionMgr* mgr, Transaction* parent, const std::wstring& userName, const std::wstring& cmdKey,
              Change::EChangeType type, const std::wstring& clientEnvironementID, const std::wstring& clientAssetName);
  ~Transaction();

  TransactionImpl* m_pImpl;
};
}
