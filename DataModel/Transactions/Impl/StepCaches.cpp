/*
 * Stores the caches that bring cachers back to an earlier or later state, for single steps within
 * a transaction or for the transaction as a whole. Finished steps move between an undo list and a
 * redo list as they are restored. When the wanted list is empty, the caches of the whole
 * transaction are used.
 */
#include "DataModel/Transactions/Impl/StepCaches.h"

#include "Platform/Base/BugAlert.h"

namespace Qv {
void StepCaches::add(Cache cache, ITransactionStepCacher::CacheContext context) {
  switch (context) {
    case ITransactionStepCacher::eUndoStep: m_undoStepCaches.push_back(std::move(cache)); return;
    case ITransactionStepCacher::eRedoStep: m_redoStepCaches.push_back(std::move(cache)); return;
    case ITransactionStepCacher::eMidStepBegin: m_midCachePairList.emplace_back(std::move(cache), nullptr); return;
    // Completes the pair that the last begin has opened; only then can the step be undone. An end
    // without any begin is dropped.
    case ITransactionStepCacher::eMidStepEnd:
      if (!QV_CHECK(!m_midCachePairList.empty())) return;
      QV_CHECK(m_midCachePairList.back().second == NULL);
      m_midCachePairList.back().second = std::move(cache);
      m_undoMidStepPairs.push_back(m_midCachePairList.back());
      m_redoMidStepPairs.clear();  // a new step ends what could be redone
  }
}

// After steps A and B, an undo restores B's first cache and moves B to the redo list. A redo then
// restores B's second cache and moves B back.
void StepCaches::restore(bool undo) {
  auto& from = undo ? m_undoMidStepPairs : m_redoMidStepPairs;
  auto& to = undo ? m_redoMidStepPairs : m_undoMidStepPairs;
  if (from.empty()) {
    // Goes over a copy of the list, since cachers may add caches while they restore.
    for (const Cache& cache : std::list<Cache>(undo ? m_undoStepCaches : m_redoStepCaches))
      ITransactionStepCacher::restoreStepCacheOnCacher(cache);
    return;
  }
  // This is a copy, since the entry leaves one list before it is appended to the other.
  const Pair step = from.back();
  const Cache& stepCache = undo ? step.first : step.second;
  QV_CHECK(stepCache);
  ITransactionStepCacher::restoreStepCacheOnCacher(stepCache);
  from.remove(step);
  to.push_back(step);
}

void StepCaches::clearMidSteps() {
  m_undoMidStepPairs.clear();
  m_redoMidStepPairs.clear();
  m_undoView.clear();
  m_redoView.clear();
}

void StepCaches::clear() {
  clearMidSteps();
  m_undoStepCaches.clear();
  m_redoStepCaches.clear();
}

const std::list<StepCaches::Cache>& StepCaches::userCaches(ITransactionStepCacher::CacheContext context) {
  if (context == ITransactionStepCacher::eUndoStep) return m_undoStepCaches;
  if (context == ITransactionStepCacher::eRedoStep) return m_redoStepCaches;
  return midStepCaches(context == ITransactionStepCacher::eMidStepBegin);
}

const std::list<StepCaches::Cache>& StepCaches::midStepCaches(bool undo) {
  auto& view = undo ? m_undoView : m_redoView;
  // Refilling the view also changes what an earlier call for the same direction returned.
  view.clear();
  for (const Pair& step : undo ? m_undoMidStepPairs : m_redoMidStepPairs) view.push_back(step.first);
  return view;
}
}
