/*
 * Drives a transaction manager with random starts, commits, aborts, undos, redos and restarts, and
 * mirrors its nesting in a stack of levels. A level holds the state before its transaction, and
 * the steps done and undone in it. After a commit, abort, undo, redo or restart, the state read
 * through the given function must equal the one that the stack predicts. The owner calls step()
 * repeatedly and edits something itself when that returns false. The bottom level stands for what
 * lies outside the transactions started here and is never popped.
 */
#pragma once
// Random steps through nested transactions, and the state that each of them must leave. After an abort, undo or redo
// the state must be what it was when the transaction started or was last done.
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"

#include <algorithm>
#include <functional>
#include <gtest/gtest.h>
#include <optional>
#include <random>
#include <utility>
#include <vector>

namespace Qv {
template <class State>
class HistoryModel {
public:
  HistoryModel(unsigned seed, TransactionMgr* mgr, std::function<State()> read)
      : m_random(seed), m_mgr(mgr), m_read(std::move(read)) {}

  std::size_t next(std::size_t below) { return m_random() % below; }

  // Takes a random step. False when it is the turn of an edit, which the test makes itself.
  bool step() {
    const Level& level = m_levels.back();
    const bool isOpen = m_levels.size() > 1;
    // Seven of the 18 values make a step, the other eleven ask for an edit. A step that isn't
    // possible now is skipped, but still returns true.
    switch (next(18)) {
      case 0:
        if (m_levels.size() < 5) start();
        return true;
      case 1:
        if (isOpen) commit(/*handOver*/ false);
        return true;
      case 2:
        if (isOpen) abort(/*handOver*/ false);
        return true;
      case 3:
        if (!level.done.empty()) undo(1 + next(level.done.size()));
        return true;
      case 4:
        if (!level.undone.empty()) redo(1 + next(level.undone.size()));
        return true;
      case 5:
        if (m_levels.size() > 2) restart();
        return true;
      case 6:
        if (isOpen) next(2) ? commit(/*handOver*/ true) : abort(/*handOver*/ true);
        return true;
      default: return false;
    }
  }

private:
  struct Step {
    Transaction* transaction;
    State before, after;
  };
  struct Level {
    State before;  // the state before the transaction of this level
    std::vector<Step> done, undone;
    std::optional<State> settled;  // the state after the last undo or redo, which drops later edits
  };

  void start() {
    m_levels.push_back({m_read(), {}, {}, {}});
    m_mgr->start(L"", L"", Change::eIdentified, L"", L"");
  }
  void restart() {
    m_mgr->abortAndRestart();
    m_levels.back() = {m_levels.back().before, {}, {}, {}};
    EXPECT_EQ(m_levels.back().before, m_read()) << "restart";
  }
  void commit(bool handOver) {
    const State state = m_read();
    Transaction* const transaction = m_mgr->currentTransaction();
    // Asked before the commit, while the transaction is still open and its changes can be looked
    // at.
    const bool isReplaced = handOver && leavesItsChildren(transaction);
    m_mgr->commit(handOver);
    EXPECT_EQ(state, m_read()) << "commit";
    leave(isReplaced, {transaction, m_levels.back().before, {}});
  }
  void abort(bool handOver) {
    const State state = m_read();
    const bool isReplaced = handOver && leavesItsChildren(m_mgr->currentTransaction());
    m_mgr->abort(handOver);
    EXPECT_EQ(isReplaced ? state : m_levels.back().before, m_read()) << "abort";
    if (isReplaced)
      leave(isReplaced, {});
    else
      m_levels.pop_back();
  }
  // A hand-over puts the children in the place of their transaction if that is the outermost one
  // and none of its own changes is a bulletin. Otherwise it ends like a plain commit or abort.
  bool leavesItsChildren(const Transaction* transaction) const {
    const auto isBulletin = [](const Change& change) { return change.bulletin(); };
    return m_levels.size() == 2 && std::ranges::none_of(transaction->doneChanges(), isBulletin);
  }
  void leave(bool isReplaced, const Step& step) {
    const Level ended = std::move(m_levels.back());
    m_levels.pop_back();
    Level& level = m_levels.back();
    if (isReplaced)
      level.done.insert(level.done.end(), ended.done.begin(), ended.done.end());
    else
      level.done.push_back(step);
    level.undone.clear();
    level.settled.reset();
  }
  void undo(std::size_t steps) {
    Level& level = m_levels.back();
    // Edits made since the last step belong to that step and come back with its redo. But after an
    // undo or redo the next one drops them, so the settled state counts then.
    State after = level.settled ? *level.settled : m_read();
    // Naming the earliest of the steps undoes the later ones too: with A, B, C done and two steps,
    // B is named.
    m_mgr->undo(level.done[level.done.size() - steps].transaction);
    for (; steps > 0; --steps) {
      Step step = level.done.back();
      level.done.pop_back();
      // Passes the states down the chain. If A led from 0 to 1 and B from 1 to 2, B gets 2 as its
      // after, then A gets 1, and 0 is left as the state to expect.
      step.after = std::exchange(after, step.before);
      level.undone.push_back(step);
    }
    level.settled = after;
    EXPECT_EQ(after, m_read()) << "undo";
  }
  void redo(std::size_t steps) {
    Level& level = m_levels.back();
    m_mgr->redo(level.undone[level.undone.size() - steps].transaction);
    for (; steps > 0; --steps) {
      level.done.push_back(level.undone.back());
      level.undone.pop_back();
    }
    level.settled = level.done.back().after;
    EXPECT_EQ(*level.settled, m_read()) << "redo";
  }

  std::mt19937 m_random;
  TransactionMgr* const m_mgr;
  const std::function<State()> m_read;
  std::vector<Level> m_levels = std::vector<Level>(1);
};
}
