#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Transactions/GlobalTransaction.h"
#include "Tests/Alerts.h"
#include "Tests/DataModel/Transactions/Cells.h"
#include "Tests/Seeds.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <span>

namespace Qv {
namespace {
// Random edits of three documents, each alone or together, with transactions that stay open meanwhile. After an undo or
// redo, every document that takes part must be as it was when its transaction started or was last done, and the others
// must be untouched. While one of the documents can't follow, none changes.
class Documents {
public:
  explicit Documents(unsigned seed) : m_random(seed) {}

  void step() {
    Doc& doc = m_docs[next(3)];
    switch (next(10)) {
      case 0:
      case 1: return start({&doc});
      case 2: return start({&m_docs[0], &m_docs[1 + next(2)]});
      case 3: return start({&m_docs[0], &m_docs[1], &m_docs[2]});
      case 4: return end(doc);
      case 5: return replay(doc, /*undoing*/ true);
      case 6: return replay(doc, /*undoing*/ false);
      case 7: return next(9) ? void() : forget(doc);
      default: doc.cells.set(next(3), ++m_value);
    }
  }

private:
  using State = Cells::State;
  struct Step {
    int edit;  // all documents of a global transaction have the same number here
    Transaction* transaction;
    State before, after;
  };
  using Steps = std::vector<Step>;  // the last step is the next to undo or redo
  struct Level {                    // an open transaction; the first one is the session
    Transaction* transaction;
    StrongRef<GlobalTransaction> global;
    State before;  // an abort leads back to this state
    Steps done, undone;
    std::optional<State> settled;  // the state after the last undo or redo, which drops later edits
  };
  struct Doc {
    Doc() { mgr->startTransacting(); }
    ~Doc() { mgr->destroy(); }
    Level& top() { return levels.back(); }
    TransactionMgr* mgr = TransactionMgr::make(nullptr);
    Cells cells{mgr, /*asEntities*/ true};
    std::vector<Level> levels{1};
    bool isTorn = false;  // an open transaction has lost changes
  };

  std::size_t next(std::size_t below) { return m_random() % below; }

  void start(const std::vector<Doc*>& docs) {
    const StrongRef<GlobalTransaction> global = GlobalTransaction::make(L"", L"", Change::eIdentified);
    for (Doc* doc : docs) {
      State before = doc->cells.state();
      doc->mgr->start(L"");
      Transaction* const transaction = doc->mgr->currentTransaction();
      doc->levels.push_back({transaction, {}, std::move(before), {}, {}, {}});
      if (docs.size() > 1) global->addDocumentTransaction(transaction);
      if (docs.size() > 1) doc->top().global = global;
      doc->cells.set(next(3), ++m_value);
    }
    if (next(3) || docs[0]->levels.size() > 3) end(*docs[0]);
  }

  void end(Doc& doc) {
    if (doc.levels.size() == 1) return;
    const bool commits = next(4) != 0;
    const StrongRef<GlobalTransaction> global = doc.top().global;
    std::vector<Doc*> parts{&doc};
    if (global.isNull() || next(4) == 0) {
      commits ? doc.mgr->commit() : doc.mgr->abort();
    } else {
      commits ? global->commit(false) : global->abort(false);
      parts.clear();
      for (Doc& each : m_docs)
        if (std::ranges::count(each.levels, global, &Level::global) != 0) parts.push_back(&each);
      for (Doc* part : parts)  // transactions that are open inside a part end first
        while (part->top().global != global) leave(*part, ++m_edits, commits);
    }
    const int edit = ++m_edits;
    for (Doc* part : parts) {
      const State before = leave(*part, edit, commits);
      EXPECT_TRUE(commits || before == part->cells.state()) << "abort";
    }
  }
  State leave(Doc& doc, int edit, bool commits) {
    loseUndone(doc.top());
    const Level ended = doc.top();
    doc.levels.pop_back();
    if (commits) {
      forEachPart(doc, [&](Doc&, Level& level) { loseUndone(level); });
      doc.top().done.push_back({edit, ended.transaction, ended.before, {}});
    }
    return ended.before;
  }
  // Calls the function for each part of the global transaction to which the innermost transaction belongs. If that
  // belongs to none, calls it for the innermost transaction alone.
  template <class Function>
  void forEachPart(Doc& doc, Function function) {
    const StrongRef<GlobalTransaction> global = doc.top().global;
    if (global.isNull()) return function(doc, doc.top());
    for (Doc& each : m_docs)
      for (Level& level : each.levels)
        if (level.global == global) function(each, level);
  }

  void forget(Doc& doc) {  // forgets the history, as the close of an asset does
    if (const StrongRef<GlobalTransaction> global = doc.top().global; global.isNotNull()) {
      Alerts alerts;
      global->destroyTxns();  // refused, since a transaction that is open is no history yet
      EXPECT_EQ(alerts.take().size(), 1u);
    }
    doc.mgr->trimUndo();
    doc.mgr->trimRedo();
    forEachPart(doc, [this](Doc& each, Level& level) {
      loseDone(each, level);
      loseUndone(level);
    });
    for (Doc& each : m_docs) {
      EXPECT_EQ(each.mgr->currentTransaction(),
                each.levels.size() > 1 ? each.top().transaction : each.mgr->sessionTransaction());
      if (!std::exchange(each.isTorn, false)) continue;
      while (each.levels.size() > 1) {  // commits, since an abort would keep the lost changes
        each.mgr->commit();
        leave(each, ++m_edits, /*commits*/ true);
      }
      forget(each);
    }
  }
  void loseDone(Doc& doc, const Level& level) {  // also loses what is older outside the level
    for (Level* each = &doc.levels.front(); each <= &level; ++each)
      if (!each->done.empty()) lose(each->done.back().edit);
    doc.isTorn = doc.levels.size() > 1;
  }
  void loseUndone(Level& level) {
    if (!level.undone.empty()) lose(level.undone.back().edit);
    level.settled.reset();
  }
  // Loses a step, and all steps that could be undone or redone only after it.
  void lose(int edit) {
    for (Doc& doc : m_docs)
      for (Level& level : doc.levels)
        for (Steps* steps : {&level.done, &level.undone}) {
          const auto found = std::ranges::find(*steps, edit, &Step::edit);
          if (found == steps->end()) continue;
          const Steps lost(steps->begin(), found);
          steps->erase(steps->begin(), found + 1);
          if (level.undone.empty() && steps == &level.undone) level.settled.reset();
          for (const Step& step : lost) lose(step.edit);
          if (steps == &level.done && &level != &doc.levels.front()) loseDone(doc, *(&level - 1));
        }
  }

  void replay(Doc& doc, bool undoing) {
    const Steps& steps = undoing ? doc.top().done : doc.top().undone;
    const bool hasNext = !steps.empty() && canMove(steps.back().edit, undoing);
    EXPECT_EQ(hasNext, undoing ? doc.mgr->canUndo() : doc.mgr->canRedo());
    if (steps.empty()) return;
    const Step target = steps[next(steps.size())];
    const bool isPossible = canMove(target.edit, undoing);
    std::vector<State> expected;
    for (const Doc& each : m_docs) expected.push_back(each.cells.state());
    if (isPossible) move(target.edit, undoing, expected);
    Alerts alerts;
    GlobalTransaction* global = next(2) ? target.transaction->globalTransaction() : nullptr;
    if (global)
      undoing ? global->undo() : global->redo();
    else
      undoing ? doc.mgr->undo(target.transaction) : doc.mgr->redo(target.transaction);
    EXPECT_EQ(alerts.take().empty(), isPossible);
    for (std::size_t i = 0; i < 3; ++i) EXPECT_EQ(expected[i], m_docs[i].cells.state()) << (undoing ? "undo" : "redo");
  }
  bool canMove(int edit, bool undoing) {
    for (Doc& doc : m_docs)
      for (const Level& level : doc.levels) {
        const Steps& steps = undoing ? level.done : level.undone;
        const auto found = std::ranges::find(steps, edit, &Step::edit);
        if (found == steps.end()) continue;
        if (&level != &doc.top()) return false;
        for (auto step = found + 1; step != steps.end(); ++step)
          if (!canMove(step->edit, undoing)) return false;
      }
    return true;
  }
  void move(int edit, bool undoing, std::vector<State>& states) {
    const auto from = [&](Doc& doc) -> Steps& { return undoing ? doc.top().done : doc.top().undone; };
    const auto has = [&](Doc& doc) { return std::ranges::count(from(doc), edit, &Step::edit) > 0; };
    for (Doc& doc : m_docs)
      while (has(doc) && from(doc).back().edit != edit) move(from(doc).back().edit, undoing, states);
    for (std::size_t i = 0; i < 3; ++i) {
      Doc& doc = m_docs[i];
      if (!has(doc)) continue;
      Step step = from(doc).back();
      from(doc).pop_back();
      if (undoing) step.after = doc.top().settled.value_or(states[i]);
      (undoing ? doc.top().undone : doc.top().done).push_back(step);
      doc.top().settled = states[i] = undoing ? step.before : step.after;
    }
  }

  std::mt19937 m_random;
  Doc m_docs[3];
  int m_edits = 0;
  int m_value = 0;
};
}

TEST(GlobalTransactionTest, AnUndoForgetsWhatIsToBeCopied) {
  TransactionMgr* const mgr = TransactionMgr::make(nullptr);
  mgr->startTransacting();
  {
    const StrongRef<GlobalTransaction> global = GlobalTransaction::make(L"", L"", Change::eIdentified);
    mgr->start(L"", L"", Change::eIdentified, L"", L"");
    global->addDocumentTransaction(mgr->currentTransaction());
    global->commit(/*handOverChildren*/ false);
    CloneManager::get()->setCutOff({});
    global->undo();
    EXPECT_TRUE(CloneManager::get()->cutOffs().empty());
  }
  mgr->destroy();
}

// When a step is lost, older steps of each document are lost with it. Here these are transactions of the first
// document, and steps of the second one whose parts lie inside the first one's transactions.
TEST(GlobalTransactionTest, APartMayBeLostWithTheTransactionAroundIt) {
  TransactionMgr* const managers[] = {TransactionMgr::make(nullptr), TransactionMgr::make(nullptr),
                                      TransactionMgr::make(nullptr)};
  for (TransactionMgr* const mgr : managers) mgr->startTransacting();
  const auto commitInFirst = [&](std::size_t count) {
    const StrongRef<GlobalTransaction> global = GlobalTransaction::make(L"", L"", Change::eIdentified);
    for (TransactionMgr* const mgr : std::span(managers, count)) {
      mgr->start(L"");
      global->addDocumentTransaction(mgr->currentTransaction());
    }
    global->commit(/*handOverChildren*/ false);
  };
  for (int i = 0; i < 20; ++i) {  // the addresses decide which transaction is destroyed first
    managers[0]->start(L"");
    commitInFirst(2);
    managers[0]->commit();
  }
  commitInFirst(3);
  managers[2]->trimUndo();
  EXPECT_FALSE(managers[0]->canUndo());
  EXPECT_FALSE(managers[1]->canUndo());
  for (TransactionMgr* const mgr : managers) mgr->destroy();
}

TEST(GlobalTransactionTest, APartThatItsDocumentEndsAloneLeaves) {
  TransactionMgr* const managers[] = {TransactionMgr::make(nullptr), TransactionMgr::make(nullptr)};
  for (TransactionMgr* const mgr : managers) mgr->startTransacting();
  Cells cells[] = {{managers[0], /*asEntities*/ true}, {managers[1], /*asEntities*/ true}};
  const StrongRef<GlobalTransaction> global = GlobalTransaction::make(L"", L"", Change::eIdentified);
  for (int i = 0; i < 2; ++i) {
    managers[i]->start(L"");
    global->addDocumentTransaction(managers[i]->currentTransaction());
    cells[i].set(0, 1);
  }
  managers[0]->commit();
  EXPECT_EQ(managers[0]->sessionTransaction()->doneChange(0).transaction()->globalTransaction(), nullptr);
  global->abort(/*handOverChildren*/ false);
  EXPECT_EQ(cells[0].state().size(), 1u);
  EXPECT_EQ(cells[1].state().size(), 0u);
  managers[0]->undo();
  EXPECT_EQ(cells[0].state().size(), 0u);
  for (TransactionMgr* const mgr : managers) mgr->destroy();
}

TEST(GlobalTransactionTest, RandomHistories) {
  const int transactions = Transaction::getObjectCount(), globals = GlobalTransaction::getObjectCount();
  for (unsigned seed = firstSeed(); seed < firstSeed() + seeds(200) && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    Documents documents(seed);
    for (int i = 0; i < 100 && !HasFailure(); ++i) documents.step();
  }
  EXPECT_EQ(transactions, Transaction::getObjectCount());
  EXPECT_EQ(globals, GlobalTransaction::getObjectCount());
}
}
