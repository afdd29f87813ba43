#pragma once
// A transaction that spans several documents. It has a part in the manager of each document, and all parts are
// committed, aborted, undone and redone together.
//
//   const StrongRef<GlobalTransaction> move = GlobalTransaction::make(L"Move", {}, Change::eIdentified);
//   move->addDocument(from);
//   move->addDocument(to);
//   move->start({}, {});
//   ...  // the requests; after one that fails, abort(false)
//   move->commit(/*handOverChildren*/ false);
#include "DataModel/Refs/StrongRef.h"
#include "DataModel/Transactions/Change.h"
#include "Platform/Objects/Locks.h"

namespace Qv {
class Document;
class GlobalTransactionImpl;

// Its parts keep it alive, and so does whoever made it.
//
// Its documents may belong to several threads (TransactionUtil::TxnMgrThreadScope). The parts are ended, undone and
// redone only by a thread that owns all these documents. For any other thread, canUndo and canRedo return false. Its
// other calls are refused with an alert, and can be repeated later.
//
// When a document closes or forgets its part, as a commit forgets what could be redone, the step ends for the other
// documents too. Their parts can't be undone or redone any more, and no undo or redo gets past them. They stay in the
// histories until the threads that own the documents forget them.
class GlobalTransaction : public RefCounted, public VelkornObjectsCounter<GlobalTransaction> {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  static StrongRefCreator<GlobalTransaction> make(const std::wstring& userName, const std::wstring& cmdKey,
                                                  Change::EChangeType type);

  // Add the documents, then start the transaction, which opens a part in each of them. A document without a loaded
  // asset is loaded first, except on a worker. For one that stays without, and for one of another thread, the start
  // opens no part, and raises an alert. Parts may also be added one by one.
  void addDocument(Document* document);
  bool hasDocument(Document* document) const;
  void start(const std::wstring& clientEnvironementID, const std::wstring& clientAssetName);
  void addDocumentTransaction(Transaction* transaction);

  // These end all parts. A document may also end its part alone, or a transaction around it. Then the part leaves the
  // global transaction: that document undoes the part with its own history, and the others undo theirs without it.
  void commit(bool handOverChildren);
  void abort(bool handOverChildren);
  // An undo takes along the newer changes of each document, a redo the older undone ones. Nothing happens while one of
  // the documents can't follow (see TransactionMgr.h).
  void undo();
  void redo();

  void clearDoneChanges();  // forgets what could be undone in all parts
  void clearUndoneChanges();
  void destroyTxns();  // removes the ended parts from the histories of all documents

  bool isChanged() const;
  const std::wstring& userName() const;
  const std::wstring& cmdKey() const;
  Change::EChangeType type() const;
  std::wstring toString() const;
  std::wstring toDetailedString(unsigned level) const;
  GlobalTransactionImpl* impl() const { return m_pImpl; }
  static int getObjectCount() { return s_nObjectCount; }

private:
  friend VelkornObjectsCounter<GlobalTransaction>;
  static std::atomic<std::int32_t> s_nObjectCount;
  GlobalTransaction(const std::wstring& userName, const std::wstring& cmdKey, Change::EChangeType type);
  ~GlobalTransaction() override;

  GlobalTransactionImpl* m_pImpl;
};
}
