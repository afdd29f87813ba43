#include "DataModel/Transactor/DataModelTransactor.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/Impl/EntityObservers.h"
#include "DataModel/entity/Impl/EntityTxnStream.h"
#include "DataModel/entity/Impl/OwnerCircles.h"
#include "Platform/Base/CatchInto.h"

#include <algorithm>

namespace Qv {
DataModelTransactor::DataModelTransactor(TransactionMgr* manager)
    : ITransactor(manager, nullptr), m_pDocument(manager->document()) {}

const std::string& DataModelTransactor::staticIdentifier() {
  static const auto& identifier = *new std::string("DataModelTransactor");
  return identifier;
}

void DataModelTransactor::registerEntity(const StrongRef<Entity>& entity) {
  if (entity->m_bHeldByTransactor) return;
  entity->m_bHeldByTransactor = true;
  m_entities.push_back(entity);
}

bool DataModelTransactor::unregisterEntity(const StrongRef<Entity>& entity) {
  if (!entity->m_bHeldByTransactor) return false;
  entity->m_bHeldByTransactor = false;
  m_entities.erase(std::find(m_entities.begin(), m_entities.end(), entity));
  return true;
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

// The assets are again as they were when the transaction started, and the DMDocumentTransactor marks them if they were
// saved meanwhile. What it has recorded is not needed any more; previews abort one at each move of the mouse.
void DataModelTransactor::postAbort() {
  m_changedAssets.clear();
  finishReplay();
  auto* const txnStream = static_cast<EntityTxnStream*>(mgr()->txnState());
  const std::size_t aborted = openTransactions();
  if (txnStream && aborted < m_txnStateEnds.size()) txnStream->shorten(m_txnStateEnds[aborted]);
}

// ---- during a replay ----

std::uint32_t DataModelTransactor::noteScheduled(const Entity* entity) {
  if (!m_bCanDeleteEntity) m_scheduled.emplace_back(entity->segment(), entity->id());
  return m_replay;
}

void DataModelTransactor::noteExpecting(const Entity* subject) {
  const EntityObservers* const observers = subject->m_pSubscribedObservers;
  if (observers && observers->isExpecting()) m_expecting.emplace(subject);
}

void DataModelTransactor::markChanged(Asset* asset) {
  if (std::find(m_changedAssets.rbegin(), m_changedAssets.rend(), asset) == m_changedAssets.rend())
    m_changedAssets.push_back(asset);
}

// ---- the end of a replay ----

void DataModelTransactor::finishReplay() {
  subscribeExpected();
  for (const StrongRef<Entity>& entity : std::exchange(m_madeAgain, {}))
    catchAndAlert([&] { entity->postCreation(DataChange::eReplay); });
  for (Asset* const asset : std::exchange(m_changedAssets, {})) asset->markSmudge();
  destroyEntities();
  destroyCircles();
}

void DataModelTransactor::finishUndoOrRedo() {
  finishReplay();
  if (m_pDocument && m_pDocument->assets() != 0) m_pDocument->asset(0u)->markSmudge();
}

void DataModelTransactor::subscribeExpected() {
  std::erase_if(m_expecting, [](const PassiveRef<Entity>& ref) {
    Entity* const subject = ref.target();
    if (!subject || !subject->m_pSubscribedObservers) return true;
    subject->m_pSubscribedObservers->subscribeExpected(subject);
    return !subject->m_pSubscribedObservers->isExpecting();
  });
}

// Dying entities release others, which may die at once now.
void DataModelTransactor::destroyEntities() {
  m_bCanDeleteEntity = true;
  const std::vector<StrongRef<Entity>> entities = std::exchange(m_entities, {});
  for (const StrongRef<Entity>& entity : entities) entity->m_bHeldByTransactor = false;
}

// An entity that the replay has scheduled and that still lives is held by the application, or by a circle of owners.
void DataModelTransactor::destroyCircles() {
  const auto scheduled = std::exchange(m_scheduled, {});
  std::vector<Entity*> survivors;
  do {
    survivors.clear();
    for (const auto& [segment, id] : scheduled) {
      Entity* const entity = SegmentImpl::isLiveSegment(segment) ? segment->impl()->_entity(id) : nullptr;
      if (entity && entity->m_scheduledForDeletion == m_replay) survivors.push_back(entity);
    }
  } while (!survivors.empty() && breakOwnerCircles(survivors));
}
}
