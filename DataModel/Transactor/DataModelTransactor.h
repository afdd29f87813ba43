#pragma once
// The steps of a replay (an abort, undo or redo) of one document that have to wait until all entities have their
// states. Transactor/Impl/RunningReplays.h keeps entities alive meanwhile.
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/Refs/StrongRef.h"
#include "DataModel/Transactions/ITransactor.h"

#include <memory>
#include <set>
#include <vector>

namespace Qv {
class Asset;
class Document;
class WaitingObservers;

// Every document registers one, as the first transactor of its manager.
class DataModelTransactor : public ITransactor {
public:
  explicit DataModelTransactor(TransactionMgr* manager);
  ~DataModelTransactor() override;
  static const std::string& staticIdentifier();  // "DataModelTransactor"
  const std::string& identifier() const override { return staticIdentifier(); }

  void preStart() override {}
  void postStart() override;
  void preCommit() override {}
  void postCommit() override {}
  void preAbort() override { startReplay(/*aborting*/ true); }
  void postAbort() override;
  void preAbortUnidentifiedChanges() override { startReplay(/*aborting*/ true); }
  void postAbortUnidentifiedChanges() override { finishReplay(); }
  void preUndo() override { startReplay(/*aborting*/ false); }
  void postUndo() override { finishUndoOrRedo(); }
  void preRedo() override { startReplay(/*aborting*/ false); }
  void postRedo() override { finishUndoOrRedo(); }

private:
  friend class AssetImpl;
  friend class Entity;
  friend class EntityBulletin;
  friend class EntitySubjects;
  friend class EntityTxnStream;
  class RunningReplays;
  std::uint32_t replay() const { return m_replay; }  // the number of the present replay, or of the last one
  bool isAborting() const { return m_bAborting; }    // entities that an abort deletes never come back
  // True when this replay has taken the entity away: the reverse replay makes it again.
  bool bringsBack(const Entity*) const;
  void noteExpecting(const Entity* subject);  // call it for an entity that may wait for lost observers
  void markChanged(Asset* asset);

  void startReplay(bool aborting);
  void finishReplay();
  void finishUndoOrRedo();
  void subscribeExpected();
  std::size_t openTransactions() const;

  std::set<PassiveRef<Entity>> m_expecting;                     // outlasts the replay
  const std::unique_ptr<WaitingObservers> m_pWaitingObservers;  // outlasts the replay, too
  std::vector<Asset*> m_changedAssets;
  std::uint32_t m_replay = 0;
  bool m_bAborting = false;
  bool m_bJoining = false;                    // true while the document takes part in a replay of another one
  std::vector<std::uint64_t> m_txnStateEnds;  // the ends of the temporary stream when each open transaction began
  Document* const m_pDocument;
};
}
