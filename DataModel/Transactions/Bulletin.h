#pragma once
// One recorded change of one object. It belongs to a transaction and reverts, re-applies and reports the change.
// ITransactor.h tells in which order the hooks of an undo come, and how the data stands at each. While a bulletin is
// destroyed, or hears that an asset is deleted, the document can't be saved or closed, nor its history changed.
#include "DataModel/Transactions/Change.h"
#include "Platform/Objects/Locks.h"
#include "Platform/Streams/Streams.h"

namespace Qv {
class Asset;
class ITransactor;
class Segment;
class TransactionMgr;

class Bulletin : public VelkornObjectsCounter<Bulletin> {
public:
  enum EAction : std::uint32_t { eCreate = 0, eModify = 1, eDelete = 2, eZombie = 3 };  // eZombie: made and deleted

protected:
  // Both record the bulletin in the current transaction of the transactor's manager.
  Bulletin(ITransactor* transactor, EAction action, Change::EChangeType type);
  // For entities. Segment and id decide which bulletins are about the same entity. The hooks postStart and postCommit
  // are not called for such a bulletin, and preStart only once: the entity then has to let go of its bulletin.
  Bulletin(ITransactor* transactor, EAction action, Change::EChangeType type, Segment* segment, uint64 entityId);
  virtual ~Bulletin();

private:
  // The transaction that starts, ends or is replayed. It may be an ancestor of the bulletin's own transaction.
  virtual void onPreStart(Transaction* transaction) = 0;
  virtual void onPostStart(Transaction* transaction) = 0;
  virtual void onPreCommit(Transaction* transaction) = 0;
  virtual void onPostCommit(Transaction* transaction) = 0;
  virtual void onPreAbort(Transaction* transaction) = 0;
  virtual void onPostAbort(Transaction* transaction) = 0;
  virtual void onPreUndo(Transaction* transaction) = 0;
  virtual void onPostUndo(Transaction* transaction) = 0;
  virtual void onPreRedo(Transaction* transaction) = 0;
  virtual void onPostRedo(Transaction* transaction) = 0;
  virtual void onPreNotifyChange(bool undoing) = 0;  // undoing: true in an abort or undo, false in a redo
  virtual void onPostNotifyChange(bool undoing) = 0;
  virtual void onPostTransactNotifyChange(bool) {}
  virtual bool onIsSameTypeChange(Bulletin* other) const = 0;
  virtual std::wstring onToString() const = 0;
  virtual bool onIsSameObject(Bulletin*) const { return false; }
  virtual void onMergeBulletin(Bulletin*) {}
  virtual bool onHandleAssetDelete(Asset* asset) = 0;

public:
  void preStart(Transaction* transaction) { onPreStart(transaction); }
  void postStart(Transaction* transaction) { onPostStart(transaction); }
  void preCommit(Transaction* transaction) { onPreCommit(transaction); }
  void postCommit(Transaction* transaction) { onPostCommit(transaction); }
  void preAbort(Transaction* transaction) { onPreAbort(transaction); }
  void postAbort(Transaction* transaction) { onPostAbort(transaction); }
  void preUndo(Transaction* transaction) { onPreUndo(transaction); }
  void postUndo(Transaction* transaction) { onPostUndo(transaction); }
  void preRedo(Transaction* transaction) { onPreRedo(transaction); }
  void postRedo(Transaction* transaction) { onPostRedo(transaction); }
  void preNotifyChange(bool undoing) { onPreNotifyChange(undoing); }
  void postNotifyChange(bool undoing) { onPostNotifyChange(undoing); }
  void postTransactNotifyChange(bool undoing) { onPostTransactNotifyChange(undoing); }
  bool isSameTypeChange(Bulletin* other) const { return onIsSameTypeChange(other); }
  std::wstring toString() const { return onToString(); }
  bool isSameObject(Bulletin* other) const { return onIsSameObject(other); }
  void mergeBulletin(Bulletin* other) { onMergeBulletin(other); }
  bool handleAssetDelete(Asset* asset) { return onHandleAssetDelete(asset); }

  // `detach` is false when the caller takes the entry out of the transaction's list itself.
  void destroy(bool detach);
  void changeParentTo(Transaction* transaction);

  EAction action() const { return m_action; }
  void action(EAction action);
  Change::EChangeType type() const { return m_type; }
  Transaction* transaction() const { return m_pTransaction; }
  ITransactor* itransactor() const { return m_pTransactor; }
  TransactionMgr* mgr() const;
  static int getObjectCount() { return s_nObjectCount; }

  // For bulletins of entities. For all others these return false, null and 0.
  bool isEntityBulletin() const { return m_bEntity; }
  Segment* segment() const { return m_pSegment; }
  uint64 entityId() const { return m_entityId; }

protected:
  void forgetSegment() { m_pSegment = nullptr; }  // called when the segment's asset is deleted

private:
  friend VelkornObjectsCounter<Bulletin>;
  friend class TransactionImpl;  // moves bulletins between transactions
  static std::atomic<std::int32_t> s_nObjectCount;

  Transaction* m_pTransaction;
  ITransactor* m_pTransactor;
  Segment* m_pSegment;
  uint64 m_entityId;
  // These share one byte and come last, so that a derived class can use the rest of the word.
  EAction m_action : 2;
  Change::EChangeType m_type : 1;
  bool m_bDetach : 1;
  bool m_bEntity : 1;
};
}
