#pragma once
// Takes part in a document's transactions. The transactors are told of every phase, in the order of their registration.
//
// The hooks of an undo and how the data stands at each; a redo has its own in the same order. Each goes to all
// transactors or bulletins before the next. ARCHITECTURE.md tells the whole way.
//
//   ITransactor::preUndo          all is as the transaction has left it
//   Bulletin::preNotifyChange     the same; observers hear that a change is coming
//   Bulletin::preUndo             missing entities are made again, still empty
//   ITransactor::undo             the transaction is about to move to the undone ones
//   Bulletin::postUndo            states and root names are written back, in any order
//   Bulletin::postNotifyChange    all states are back; observers hear of the changes
//   ITransactor::postUndo         the first transactor lets entities die that nobody holds any more
#include "Platform/Objects/Locks.h"

#include <string>

namespace Qv {
class Asset;
class TransactionMgr;

class ITransactor : public VelkornObjectsCounter<ITransactor> {
public:
  virtual ~ITransactor();  // takes the transactor out of its manager

  // Names the kind of transactor. All transactors of one kind return the same string object.
  virtual const std::string& identifier() const = 0;

  // Hooks must not start, end, undo or redo a transaction of the same manager. When preStart or preCommit throws, the
  // caller gets the exception, and the transaction is neither started nor ended. What any other hook throws becomes an
  // alert.
  virtual void preStart() = 0;
  virtual void postStart() = 0;  // the new transaction is current
  virtual void preCommit() = 0;
  virtual void postCommit() = 0;
  virtual void preAbort() = 0;
  virtual void abort() {}  // the aborted transaction is still current
  virtual void postAbort() = 0;
  virtual void preAbortUnidentifiedChanges() = 0;
  virtual void postAbortUnidentifiedChanges() = 0;
  virtual void preUndo() = 0;
  virtual void undo() {}
  virtual void postUndo() = 0;
  virtual void preRedo() = 0;
  virtual void redo() {}
  virtual void postRedo() = 0;

  void destroy();
  TransactionMgr* mgr() const { return m_pTransactionMgr; }
  Asset* asset() const { return m_pAsset; }  // null: for the whole document
  // A flag for the transactor itself: hooks are called whatever it says.
  void enable(bool enabled) { m_bEnabled = enabled; }
  bool isEnabled() const { return m_bEnabled; }
  static int getObjectCount() { return s_nObjectCount; }

protected:
  // Registers with the manager, which owns the transactor from now on.
  ITransactor(TransactionMgr* mgr, Asset* asset);

private:
  friend VelkornObjectsCounter<ITransactor>;
  static std::atomic<std::int32_t> s_nObjectCount;

  TransactionMgr* m_pTransactionMgr;
  Asset* m_pAsset;
  bool m_bEnabled = true;
};
}
