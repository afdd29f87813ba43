#pragma once
// The state of a replay, that is an abort, undo or redo: it keeps entities alive while the replay may still need them,
// and does at its end what has to wait until all of them have their states.
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/Refs/StrongRef.h"
#include "DataModel/Transactions/ITransactor.h"

#include <set>
#include <vector>

namespace Qv {
class Asset;
class Document;

// Every document registers one, as the first transactor of its manager.
class DataModelTransactor : public ITransactor {
public:
  explicit DataModelTransactor(TransactionMgr* manager);
  static const std::string& staticIdentifier();  // "DataModelTransactor"
  const std::string& identifier() const override { return staticIdentifier(); }

  void preStart() override {}
  void postStart() override;
  void preCommit() override {}
  void postCommit() override {}
  void preAbort() override { startReplay(); }
  void postAbort() override;
  void preAbortUnidentifiedChanges() override { startReplay(); }
  void postAbortUnidentifiedChanges() override { finishReplay(); }
  void preUndo() override { startReplay(); }
  void postUndo() override { finishUndoOrRedo(); }
  void preRedo() override { startReplay(); }
  void postRedo() override { finishUndoOrRedo(); }

private:
  friend class Entity;
  friend class EntityBulletin;
  friend class EntityObservers;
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
  std::uint32_t noteScheduled(const Entity* entity);  // for deletion by this replay, whose number is the answer
  void noteMadeAgain(const StrongRef<Entity>& lostEntity) { m_madeAgain.push_back(lostEntity); }
  void noteExpecting(const Entity* subject);  // if it waits for observers that were lost
  void markChanged(Asset* asset);

  void finishReplay();
  void finishUndoOrRedo();
  void subscribeExpected();
  void destroyEntities();
  void destroyCircles();
  std::size_t openTransactions() const;

  std::vector<StrongRef<Entity>> m_entities;
  std::vector<std::pair<Segment*, uint64>> m_scheduled;
  std::vector<StrongRef<Entity>> m_madeAgain;
  std::set<PassiveRef<Entity>> m_expecting;  // outlasts the replay
  std::vector<Asset*> m_changedAssets;
  bool m_bCanDeleteEntity = true;
  std::uint32_t m_replay = 0;
  std::vector<std::uint64_t> m_txnStateEnds;  // of the temporary stream when each open transaction began
  Document* const m_pDocument;
};
}
