#include "DataModel/Transactor/Impl/RunningReplays.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/Impl/OwnerCircles.h"
#include "Platform/Base/CatchInto.h"

#include <algorithm>
#include <memory>
#include <set>

namespace Qv {
constinit thread_local DataModelTransactor::RunningReplays* DataModelTransactor::RunningReplays::s_here = nullptr;

void DataModelTransactor::RunningReplays::start() noexcept {
  if (!s_here) s_here = new RunningReplays;
  ++s_here->m_nReplays;
}

// When the last replay has ended, the held entities die. Those that they release may now die at once, too.
void DataModelTransactor::RunningReplays::end() {
  if (s_here->m_nReplays == 1) s_here->tellMadeAgain();
  if (--s_here->m_nReplays != 0) return;
  const std::unique_ptr<RunningReplays> ended(std::exchange(s_here, nullptr));
  Joining joining;
  ended->joinEnding(joining);
  ended->destroyEntities();
  ended->destroyCircles();
}

void DataModelTransactor::RunningReplays::hold(const StrongRef<Entity>& entity) {
  if (!s_here || entity->m_bHeldByTransactor) return;
  s_here->m_held.push_back(entity);
  entity->m_bHeldByTransactor = true;  // set only now: an entity that is marked but not held would end again and again
}

void DataModelTransactor::RunningReplays::noteScheduled(const Entity* entity) {
  if (!s_here) return;
  try {
    s_here->m_scheduled.emplace_back(entity->segment(), entity->id());
  } catch (const std::bad_alloc&) {  // entities that own each other in a circle then live until their asset closes
  }
}

void DataModelTransactor::RunningReplays::letGoOf(const Asset* asset) {
  if (!s_here) return;
  std::vector<StrongRef<Entity>>& held = s_here->m_held;
  const auto first = std::stable_partition(held.begin(), held.end(),
                                           [=](const StrongRef<Entity>& entity) { return entity->asset() != asset; });
  const std::vector<StrongRef<Entity>> ended(first, held.end());  // their destructors may add others
  held.erase(first, held.end());
  for (const StrongRef<Entity>& entity : ended) entity->m_bHeldByTransactor = false;
}

// ---- documents that join in ----

void DataModelTransactor::RunningReplays::Joining::add(TransactionMgr* history) {
  if (!history || history == m_pLast) return;
  m_pLast = history;
  if (history->isDoingUndoRedoOrAbort() || !history->txnState() || !history->impl()->ownership()->isMine()) return;
  join(history, true);
  m_joined.push_back(history);
}

void DataModelTransactor::RunningReplays::Joining::join(TransactionMgr* history, bool joining) {
  DataModelTransactor* const transactor = history->document()->impl()->dataModelTransactor();
  transactor->m_bJoining = joining;
  transactor->m_bAborting = false;
  history->isDoingUndoRedoOrAbort(joining);
}

DataModelTransactor::RunningReplays::Joining::~Joining() {
  for (TransactionMgr* const history : m_joined) join(history, false);
}

void DataModelTransactor::RunningReplays::joinEnding(Joining& joining) const {
  for (const StrongRef<Entity>& entity : m_held) joining.add(entity->transactionMgr());
  for (const auto& [segment, id] : m_scheduled)
    if (SegmentImpl::isLiveSegment(segment) && segment->document()) joining.add(segment->document()->transactionMgr());
}

void DataModelTransactor::RunningReplays::noteMadeAgain(const Entity* lostEntity) {
  if (s_here) s_here->m_madeAgain.emplace_back(lostEntity);
}

// Observers that are told may undo other documents, which makes further entities again. Then these are reported, too.
void DataModelTransactor::RunningReplays::tellMadeAgain() {
  while (!m_madeAgain.empty()) {
    const std::vector<PassiveRef<Entity>> madeAgain = std::exchange(m_madeAgain, {});
    Joining joining;
    std::set<DataModelTransactor*> transactors;
    for (const PassiveRef<Entity>& made : madeAgain) {
      if (!made) continue;
      joining.add(made->transactionMgr());
      transactors.insert(made->owningTransactor());
    }
    for (DataModelTransactor* const transactor : transactors) transactor->subscribeExpected();
    for (const PassiveRef<Entity>& made : madeAgain)
      if (const StrongRef<Entity> entity = made.target(); entity && !entity->isScheduledForDeletion())
        catchAndAlert([&] { entity->postCreation(DataChange::eReplay); });
  }
}

// ---- the end ----

void DataModelTransactor::RunningReplays::destroyEntities() {
  for (const StrongRef<Entity>& entity : m_held) entity->m_bHeldByTransactor = false;
  m_held.clear();
}

// Breaks circles of owners. An entity that was scheduled for deletion and still lives is held by the application, or by
// such a circle.
void DataModelTransactor::RunningReplays::destroyCircles() const {
  std::vector<Entity*> survivors;
  do {
    survivors.clear();
    for (const auto& [segment, id] : m_scheduled) {
      Entity* const entity = SegmentImpl::isLiveSegment(segment) ? segment->impl()->_entity(id) : nullptr;
      if (entity && entity->isScheduledForDeletion()) survivors.push_back(entity);
    }
  } while (!survivors.empty() && breakOwnerCircles(survivors));
}
}
