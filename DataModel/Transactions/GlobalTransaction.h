#pragma once
// A transaction that spans several documents: a part in the manager of each, and all parts share their fate.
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
// redone only by a thread that owns all these documents. For any other, canUndo and canRedo answer no, and the rest is
// refused with an alert and can be repeated later.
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

  // Add the documents, then start the transaction: it opens a part in each of them. A document of another thread gets
  // none, which an alert tells. Parts may also be added one by one.
  void addDocument(Document* document);
  bool hasDocument(Document* document) const;
  void start(const std::wstring& clientEnvironementID, const std::wstring& clientAssetName);
  void addDocumentTransaction(Transaction* transaction);

  // These end all parts. A part leaves the global transaction when its document ends it alone, or ends a transaction
  // around it. That document then undoes the part with its own history, and the others undo theirs without it.
  void commit(bool handOverChildren);
  void abort(bool handOverChildren);
  // An undo takes along what is newer in each document, a redo what is older. Nothing happens while one of the
  // documents can't follow, as TransactionMgr.h tells.
  void undo();
  void redo();

  void clearDoneChanges();  // of the parts
  void clearUndoneChanges();
  void destroyTxns();  // the parts, once they have ended, out of the histories of all documents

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
