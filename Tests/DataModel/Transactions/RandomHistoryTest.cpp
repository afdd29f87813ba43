// Random edits of cells, in nested transactions and outside transactions.
#include "DataModel/Transactions/Impl/TransactionMgrImpl.h"
#include "Tests/DataModel/Transactions/Cells.h"
#include "Tests/DataModel/Transactions/HistoryModel.h"
#include "Tests/Seeds.h"

namespace Qv {
namespace {
// Joins the cells to the model: the model reads their state and makes the transaction steps, and
// this class makes the edits that it asks for.
class CellHistory {
public:
  CellHistory(unsigned seed, bool asEntities)
      : m_cells(m_mgr, asEntities), m_history(seed, m_mgr, [this] { return m_cells.state(); }) {}
  ~CellHistory() { m_mgr->destroy(); }

  void step() {
    if (!m_history.step()) edit();
  }

private:
  void edit() {
    const Cells::State& state = m_cells.state();
    if (state.size() < 3) return m_cells.set(++m_highestId, ++m_value);
    // Picks one of the existing cells. In 1 of 3 cases it is set to nullopt, else to a new value.
    const uint64 id = std::next(state.begin(), m_history.next(state.size()))->first;
    m_cells.set(id, m_history.next(3) ? std::optional(++m_value) : std::nullopt);
  }

  // Declared first, because the cells and the model are built with it. The destructor destroys the
  // manager while both still exist.
  TransactionMgr* m_mgr = [] {
    TransactionMgr* mgr = TransactionMgr::make(nullptr);
    mgr->startTransacting();
    return mgr;
  }();
  Cells m_cells;
  HistoryModel<Cells::State> m_history;
  uint64 m_highestId = 0;  // ids are never used again
  int m_value = 0;
};

void runHistories(bool asEntities) {
  TransactionMgrImpl::setBulletinCompressionEnabled(asEntities);
  // Each history is gone at the end of its loop pass, so both counts must be back at these
  // numbers; a higher one means that something was leaked.
  const int bulletins = Bulletin::getObjectCount(), transactions = Transaction::getObjectCount();
  for (unsigned seed = firstSeed(); seed < firstSeed() + seeds(500) && !testing::Test::HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    CellHistory history(seed, asEntities);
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
