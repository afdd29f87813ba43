#pragma once
// A transaction's step caches; most transactions have none.
#include "DataModel/Transactions/Transaction.h"

namespace Qv {
class StepCaches {
public:
  using Cache = Transaction::StepCache;
  using Pair = Transaction::StepCachePair;

  void add(Cache cache, ITransactionStepCacher::CacheContext context);
  void restore(bool undo);
  void clear();
  void clearMidSteps();  // from now on only the whole transaction is undone and redone

  const std::list<Cache>& userCaches(ITransactionStepCacher::CacheContext context);
  const std::list<Cache>& midStepCaches(bool undo);  // the caches from before each step, rebuilt on demand
  std::list<Pair>& pairs() { return m_midCachePairList; }
  bool canDoMidStep(bool undo) const { return !(undo ? m_undoMidStepPairs : m_redoMidStepPairs).empty(); }

private:
  std::list<Cache> m_undoStepCaches, m_redoStepCaches;
  std::list<Pair> m_midCachePairList;  // one pair for each step of the transaction; the last may lack its second cache
  std::list<Pair> m_undoMidStepPairs, m_redoMidStepPairs;
  std::list<Cache> m_undoView, m_redoView;
};
}
