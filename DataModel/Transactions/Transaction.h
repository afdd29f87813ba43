#pragma once
// A node of a document's change log. It holds what was recorded in it, its child transactions, and the transactors'
// packets.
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
  // Makes a transaction and adds it to the parent's done list.
  static Transaction* makeChildTransaction(Transaction* parent, const std::wstring& userName,
                                           const std::wstring& cmdKey, Change::EChangeType type,
                                           const std::wstring& clientEnvironementID,
                                           const std::wstring& clientAssetName);
  void destroy();

  // Packets. Identifiers are compared by address. With a null asset, the search finds the first packet of the
  // identifier.
  void add(TransactionPacket* packet);     // takes ownership of the packet
  void remove(TransactionPacket* packet);  // gives the packet back to the caller
  TransactionPacket* findPacket(const std::string& identifier, Asset* asset = nullptr) const;
  void handleAssetDelete(Asset* asset);

  // Changes, the oldest first. The undone changes begin with the next one to redo. The lists are valid until the
  // transaction changes.
  struct Changes : std::span<const Change> {
    Changes(std::span<const Change> changes) : span(changes) {}
    operator std::vector<Change>() const { return {begin(), end()}; }  // makes a copy, which can be kept longer
  };
  Changes doneChanges() const;
  Changes undoneChanges() const;
  const Change& doneChange(unsigned index) const;  // an empty change past the end
  const Change& undoneChange(unsigned index) const;
  unsigned totalDoneChanges() const;
  unsigned totalUndoneChanges() const;
  Transaction* transactionToUndo(bool allowUncommitted = false, bool skipUnidentified = true) const;
  Transaction* transactionToRedo() const;

  // ---- State ----
  bool isChanged() const;  // true when anything was recorded, or when a packet says so
  bool isSick() const;
  bool isCommitted() const;
  bool isPreview() const;
  bool isPreviewOrPreviewDescendant() const;
  void markAsPreview(bool preview);
  bool isNonCancellableStepTxn() const;
  void markAsNonCancellableStepTxn(bool marked);
  bool undoable() const;
  void undoable(bool undoable);
  GlobalTransaction* globalTransaction() const;  // null when the transaction belongs to this document alone
  void globalTransaction(GlobalTransaction* global);

  uint64 id() const;  // unique in the process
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

  // ---- Step caches ----
  using StepCache = std::shared_ptr<TransactionStepUserCache>;
  // The caches from before and after a step; the second may still be missing.
  using StepCachePair = std::pair<StepCache, StepCache>;
  void addStepCache(StepCache cache, ITransactionStepCacher::CacheContext context);
  // Restores the cache of the last step inside the transaction, or else those of the whole transaction.
  void restoreStepCache(bool undo);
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
