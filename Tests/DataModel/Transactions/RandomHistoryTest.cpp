// Random edits in nested transactions and beside them. After each abort, undo and redo the cells must be what they were
// when the transaction started or was last done.
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"
#include "Tests/DataModel/Transactions/Cells.h"
#include "Tests/Seeds.h"

#include <gtest/gtest.h>
#include <random>

namespace Qv {
namespace {
class History {
public:
  History(unsigned seed, bool asEntities) : m_random(seed), m_cells(m_mgr, asEntities) {}
  ~History() { m_mgr->destroy(); }

  void step() {
    Level& level = m_levels.back();
    switch (next(10)) {
      case 0:
        if (m_levels.size() < 5) start();
        return;
      case 1:
        if (m_levels.size() > 1) commit();
        return;
      case 2:
        if (m_levels.size() > 1) abort();
        return;
      case 3: return level.done.empty() ? void() : undo(1 + next(level.done.size()));
      case 4: return level.undone.empty() ? void() : redo(1 + next(level.undone.size()));
      default: edit();
    }
  }

private:
  using State = Cells::State;
  struct Step {
    Transaction* transaction;
    State before, after;
  };
  struct Level {
    State before;  // the transaction of this level
    std::vector<Step> done, undone;
    std::optional<State> settled;  // since the last undo or redo; what was edited after it will be dropped
  };

  std::size_t next(std::size_t below) { return m_random() % below; }

  void edit() {
    const State& state = m_cells.state();
    if (state.size() < 3) return m_cells.set(++m_highestId, ++m_value);
    const uint64 id = std::next(state.begin(), next(state.size()))->first;
    m_cells.set(id, next(3) ? std::optional(++m_value) : std::nullopt);
  }
  void start() {
    m_levels.push_back({m_cells.state(), {}, {}, {}});
    m_mgr->start(L"", L"", Change::eIdentified, L"", L"");
  }
  void commit() {
    const State state = m_cells.state();
    Transaction* transaction = m_mgr->currentTransaction();
    m_mgr->commit(false);
    EXPECT_EQ(state, m_cells.state()) << "commit";
    const State before = m_levels.back().before;
    m_levels.pop_back();
    m_levels.back().done.push_back({transaction, before, {}});
    m_levels.back().undone.clear();
    m_levels.back().settled.reset();
  }
  void abort() {
    m_mgr->abort(false);
    EXPECT_EQ(m_levels.back().before, m_cells.state()) << "abort";
    m_levels.pop_back();
  }
  void undo(std::size_t steps) {
    Level& level = m_levels.back();
    State after = level.settled.value_or(m_cells.state());
    m_mgr->undo(level.done[level.done.size() - steps].transaction);
    for (; steps > 0; --steps) {
      Step step = level.done.back();
      level.done.pop_back();
      step.after = std::exchange(after, step.before);
      level.undone.push_back(step);
    }
    level.settled = after;
    EXPECT_EQ(after, m_cells.state()) << "undo";
  }
  void redo(std::size_t steps) {
    Level& level = m_levels.back();
    m_mgr->redo(level.undone[level.undone.size() - steps].transaction);
    for (; steps > 0; --steps) {
      level.done.push_back(level.undone.back());
      level.undone.pop_back();
    }
    level.settled = level.done.back().after;
    EXPECT_EQ(level.settled, m_cells.state()) << "redo";
  }

  std::mt19937 m_random;
  TransactionMgr* m_mgr = [] {
    TransactionMgr* mgr = TransactionMgr::make(nullptr);
    mgr->startTransacting();
    return mgr;
  }();
  Cells m_cells;
  std::vector<Level> m_levels = std::vector<Level>(1);
  uint64 m_highestId = 0;  // ids are never used again
  int m_value = 0;
};

void runHistories(bool asEntities) {
  TransactionMgrImpl::setBulletinCompressionEnabled(asEntities);
  const int bulletins = Bulletin::getObjectCount(), transactions = Transaction::getObjectCount();
  for (unsigned seed = 0; seed < seeds(500) && !testing::Test::HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    History history(seed, asEntities);
    for (int i = 0; i < 100 && !testing::Test::HasFailure(); ++i) history.step();
  }
  TransactionMgrImpl::setBulletinCompressionEnabled(true);
  EXPECT_EQ(bulletins, Bulletin::getObjectCount());
  EXPECT_EQ(transactions, Transaction::getObjectCount());
}
}

TEST(RandomHistory, Entities) { runHistories(/*asEntities*/ true); }
TEST(RandomHistory, OtherObjects) { runHistories(/*asEntities*/ false); }
}
