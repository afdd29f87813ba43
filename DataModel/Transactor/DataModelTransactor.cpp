#include "DataModel/Transactor/DataModelTransactor.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Blob/Impl/BlobHistory.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactor/Impl/RunningReplays.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/Impl/EntityObservers.h"
#include "DataModel/entity/Impl/EntityTxnStream.h"
#include "DataModel/entity/Impl/WaitingObservers.h"
#include "Platform/Base/CatchInto.h"

#include <algorithm>

namespace Qv {
DataModelTransactor::DataModelTransactor(TransactionMgr* manager)
    : ITransactor(manager, nullptr),
      m_pWaitingObservers(std::make_unique<WaitingObservers>()),
      m_pDocument(manager->document()) {}
DataModelTransactor::~DataModelTransactor() = default;

const std::string& DataModelTransactor::staticIdentifier() {
  static const auto& identifier = *new std::string("DataModelTransactor");
  return identifier;
}

std::size_t DataModelTransactor::openTransactions() const {
  std::size_t count = 0;
  for (const Transaction* t = mgr()->currentTransaction(); t && t->parent(); t = t->parent()) ++count;
  return count;
}

void DataModelTransactor::postStart() {
  const auto* const txnStream = static_cast<EntityTxnStream*>(mgr()->txnState());
  m_txnStateEnds.resize(openTransactions());
  if (txnStream && !m_txnStateEnds.empty()) m_txnStateEnds.back() = txnStream->end();
}

// The assets are again as they were when the transaction started. If they were saved meanwhile, the
// DMDocumentTransactor marks them. The states that the transaction has recorded are dropped at once: previews abort one
// at each move of the mouse.
void DataModelTransactor::postAbort() {
  m_changedAssets.clear();
  finishReplay();
  auto* const txnStream = static_cast<EntityTxnStream*>(mgr()->txnState());
  const std::size_t aborted = openTransactions();
  if (txnStream && aborted < m_txnStateEnds.size()) txnStream->shorten(m_txnStateEnds[aborted]);
}

// ---- during a replay ----

void DataModelTransactor::startReplay(bool aborting) {
  RunningReplays::start();
  m_bAborting = aborting;
  ++m_replay;
}

bool DataModelTransactor::bringsBack(const Entity* entity) const {
  return !m_bJoining && entity->isScheduledForDeletion() && entity->m_scheduledForDeletion == m_replay;
}

void DataModelTransactor::noteExpecting(const Entity* subject) {
  const EntityObservers* const observers = subject->m_pSubscribedObservers;
  if (observers && observers->isExpecting()) m_expecting.emplace(subject);
}

// Also takes back blob folders that a save has swept, since entities that come back may need them.
void DataModelTransactor::markChanged(Asset* asset) {
  if (std::find(m_changedAssets.rbegin(), m_changedAssets.rend(), asset) != m_changedAssets.rend()) return;
  m_changedAssets.push_back(asset);
  catchAndAlert([&] { asset->impl()->blobHistory().takeBackFolders(); });
}

// ---- the end of a replay ----

void DataModelTransactor::finishReplay() {
  subscribeExpected();
  // Assets that refer to an earlier state of the changed assets have to hear of the present state.
  for (Asset* const asset : std::exchange(m_changedAssets, {})) asset->markHardSmudge();
  // The entities that end in the next step existed before the aborted transaction: the abort brought them back, but
  // nothing owns them.
  m_bAborting = false;
  RunningReplays::end();
}

void DataModelTransactor::finishUndoOrRedo() {
  finishReplay();
  if (!m_pDocument || m_pDocument->assets() == 0) return;
  Asset* const first = m_pDocument->asset(0u);
  if (first->segmentsLoaded())
    first->markSmudge();
  else
    m_pDocument->markChange(EChangeType::eSmudge, /*newVersion*/ false);  // a mark would have the save load the asset
}

void DataModelTransactor::subscribeExpected() {
  std::erase_if(m_expecting, [](const PassiveRef<Entity>& ref) {
    Entity* const subject = ref.target();
    if (!subject || !subject->m_pSubscribedObservers) return true;
    subject->m_pSubscribedObservers->subscribeExpected(subject);
    return !subject->m_pSubscribedObservers->isExpecting();
  });
}
}
