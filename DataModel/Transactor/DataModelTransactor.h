#pragma once
// Keeps entities alive while an abort, undo or redo may still need them.
#include "DataModel/Refs/StrongRef.h"
#include "DataModel/Transactions/ITransactor.h"

#include <vector>

namespace Qv {
class Document;

// Every document registers one, as the first transactor of its manager.
class DataModelTransactor : public ITransactor {
public:
  explicit DataModelTransactor(TransactionMgr* pMgr);
  static const std::string& staticIdentifier();  // "DataModelTransactor"
  const std::string& identifier() const override { return staticIdentifier(); }

  void preStart() override {}
  void postStart() override;
  void preCommit() override {}
  void postCommit() override {}
  void preAbort() override { startReplay(); }
  void postAbort() override;
  void preAbortUnidentifiedChanges() override { startReplay(); }
  void postAbortUnidentifiedChanges() override { destroyEntities(); }
  void preUndo() override { startReplay(); }
  void postUndo() override { finishReplay(); }
  void preRedo() override { startReplay(); }
  void postRedo() override { finishReplay(); }

private:
  friend class Entity;
  friend class EntityBulletin;
  friend class EntityTxnStream;
  // An entity whose last reference goes meanwhile, or that was made again, lives until the operation ends.
  void registerEntity(const StrongRef<Entity>& entity);
  bool unregisterEntity(const StrongRef<Entity>& entity);  // false: it isn't held
  bool canDeleteEntity() const { return m_bCanDeleteEntity; }
  std::uint32_t replay() const { return m_replay; }  // the number of the present operation, or of the last one
  void startReplay() {
    m_bCanDeleteEntity = false;
    ++m_replay;
  }
  void destroyEntities();
  void finishReplay();  // and the document has changed
  std::size_t openTransactions() const;

  std::vector<StrongRef<Entity>> m_entities;
  bool m_bCanDeleteEntity = true;
  std::uint32_t m_replay = 0;
  std::vector<std::uint64_t> m_txnStateEnds;  // of the temporary stream when each open transaction began
  Document* const m_pDocument;
};
}
