#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Transactions/GlobalTransaction.h"
#include "Tests/DataModel/Transactions/Cells.h"
#include "Tests/Seeds.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <random>
#include <span>

namespace Qv {
namespace {
// Random edits of three documents, each alone or together. After an undo or redo every document must be as it was when
// its transaction started or was last done, and the others untouched.
class Documents {
public:
  explicit Documents(unsigned seed) : m_random(seed) {}

  void step() {
    Doc& doc = m_docs[next(3)];
    switch (next(9)) {
      case 0:
      case 1: return edit({&doc});
      case 2: return edit({&m_docs[0], &m_docs[1 + next(2)]});
      case 3: return edit({&m_docs[0], &m_docs[1], &m_docs[2]});
      case 4: return doc.done.empty() ? void() : replay(doc, /*undoing*/ true);
      case 5: return doc.undone.empty() ? void() : replay(doc, /*undoing*/ false);
      case 6: return next(9) ? void() : forget(doc);
      default: doc.cells.set(next(3), ++m_value);
    }
  }

private:
  using State = Cells::State;
  struct Step {
    int edit;  // the same in all documents of a global transaction
    Transaction* transaction;
    State before, after;
  };
  using Steps = std::vector<Step>;  // the last one is the next to undo or redo
  struct Doc {
    Doc() { mgr->startTransacting(); }
    ~Doc() { mgr->destroy(); }
    TransactionMgr* mgr = TransactionMgr::make(nullptr);
    Cells cells{mgr, /*asEntities*/ true};
    Steps done, undone;
    std::optional<State> settled;  // since the last undo or redo; what was edited after it will be dropped
  };

  std::size_t next(std::size_t below) { return m_random() % below; }

  void edit(const std::vector<Doc*>& docs) {
    const StrongRef<GlobalTransaction> global = GlobalTransaction::make(L"", L"", Change::eIdentified);
    const bool aborts = next(4) == 0;
    std::vector<Step> steps;
    for (Doc* doc : docs) {
      doc->mgr->start(L"", L"", Change::eIdentified, L"", L"");
      steps.push_back({m_edits, doc->mgr->currentTransaction(), doc->cells.state(), {}});
      if (docs.size() > 1) global->addDocumentTransaction(doc->mgr->currentTransaction());
      doc->cells.set(next(3), ++m_value);
    }
    ++m_edits;
    if (docs.size() > 1)
      aborts ? global->abort(false) : global->commit(false);
    else
      aborts ? docs[0]->mgr->abort(false) : docs[0]->mgr->commit(false);
    for (std::size_t i = 0; i < docs.size(); ++i) {
      if (aborts)
        EXPECT_EQ(steps[i].before, docs[i]->cells.state()) << "abort";
      else
        loseUndone(*docs[i]);
    }
    for (std::size_t i = 0; i < docs.size() && !aborts; ++i) docs[i]->done.push_back(steps[i]);
  }

  void forget(Doc& doc) {  // as the close of an asset does
    doc.mgr->trimUndo();
    doc.mgr->trimRedo();
    if (!doc.done.empty()) lose(doc.done.back().edit);
    loseUndone(doc);
  }
  void loseUndone(Doc& doc) {
    if (!doc.undone.empty()) lose(doc.undone.back().edit);
    doc.settled.reset();
  }
  // What could only be undone or redone after the lost one is lost as well.
  void lose(int edit) {
    for (Doc& doc : m_docs) {
      for (Steps* steps : {&doc.done, &doc.undone}) {
        const auto found = std::ranges::find(*steps, edit, &Step::edit);
        if (found == steps->end()) continue;
        const Steps lost(steps->begin(), found);
        steps->erase(steps->begin(), found + 1);
        if (doc.undone.empty() && steps == &doc.undone) doc.settled.reset();
        for (const Step& step : lost) lose(step.edit);
      }
    }
  }

  void replay(Doc& doc, bool undoing) {
    const Steps& steps = undoing ? doc.done : doc.undone;
    const Step target = steps[next(steps.size())];
    std::vector<State> expected;
    for (const Doc& each : m_docs) expected.push_back(each.cells.state());
    move(target.edit, undoing, expected);
    GlobalTransaction* global = next(2) ? target.transaction->globalTransaction() : nullptr;
    if (global)
      undoing ? global->undo() : global->redo();
    else
      undoing ? doc.mgr->undo(target.transaction) : doc.mgr->redo(target.transaction);
    for (std::size_t i = 0; i < 3; ++i) EXPECT_EQ(expected[i], m_docs[i].cells.state()) << (undoing ? "undo" : "redo");
  }
  void move(int edit, bool undoing, std::vector<State>& states) {
    const auto from = [&](Doc& doc) -> Steps& { return undoing ? doc.done : doc.undone; };
    const auto has = [&](Doc& doc) { return std::ranges::count(from(doc), edit, &Step::edit) > 0; };
    for (Doc& doc : m_docs)
      while (has(doc) && from(doc).back().edit != edit) move(from(doc).back().edit, undoing, states);
    for (std::size_t i = 0; i < 3; ++i) {
      Doc& doc = m_docs[i];
      if (!has(doc)) continue;
      Step step = from(doc).back();
      from(doc).pop_back();
      if (undoing) step.after = doc.settled.value_or(states[i]);
      (undoing ? doc.undone : doc.done).push_back(step);
      doc.settled = states[i] = undoing ? step.before : step.after;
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

// A lost step takes what is older along in each document: here transactions of the first one, and steps of the second
// one whose parts lie inside them.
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
  for (int i = 0; i < 20; ++i) {  // their addresses decide which one dies first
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
  for (unsigned seed = 0; seed < seeds(200) && !HasFailure(); ++seed) {
    SCOPED_TRACE(seed);
    Documents documents(seed);
    for (int i = 0; i < 100 && !HasFailure(); ++i) documents.step();
  }
  EXPECT_EQ(transactions, Transaction::getObjectCount());
  EXPECT_EQ(globals, GlobalTransaction::getObjectCount());
}
}
