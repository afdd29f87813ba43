/*
 * Checks a transaction manager through small fixed histories: the order of its hooks, what happens
 * when a hook throws or tries to change the history, and what an undo, redo, abort or hand-over
 * takes along. Cells hold the data, so their state shows what was really undone. A logging
 * transactor and its bulletins write the names of their hooks into one string, and can run an
 * action in a chosen hook. Further tests cover deleted assets and the step caches of a
 * transaction.
 */
#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Transactions/TransactionPacket.h"
#include "Tests/Alerts.h"
#include "Tests/DataModel/Transactions/Cells.h"

#include <functional>
#include <gtest/gtest.h>
#include <random>

namespace Qv {
namespace {
// The manager is declared before the cells, which are built with it. It is destroyed in the body
// of the destructor, thus before the cells.
class TransactionMgrTest : public testing::Test {
protected:
  TransactionMgrTest() { m_mgr->startTransacting(); }
  ~TransactionMgrTest() override { m_mgr->destroy(); }
  Transaction* start(const std::wstring& name = L"T") {
    m_mgr->start(name, L"key", Change::eIdentified, L"", L"");
    return m_mgr->currentTransaction();
  }
  TransactionMgr* m_mgr = TransactionMgr::make(nullptr);
  Cells m_cells{m_mgr, /*asEntities*/ true};
};

// Writes down the name of each hook, and runs the action in the hook of that name.
class LogTransactor : public ITransactor {
public:
  LogTransactor(TransactionMgr* mgr, std::string& log) : ITransactor(mgr, nullptr), m_log(log) {}
  std::string actionHook;
  // Runs in each hook whose text equals actionHook, until it is set to null. What it throws goes
  // on to the caller of the hook.
  std::function<void()> action;

// The name of the function becomes the logged text, so the log and actionHook use the same
// spelling.
#define LOG_HOOK(hook) \
  void hook() override { add(#hook); }
  LOG_HOOK(preStart)
  LOG_HOOK(postStart)
  LOG_HOOK(preCommit)
  LOG_HOOK(postCommit)
  LOG_HOOK(preAbort)
  LOG_HOOK(abort)
  LOG_HOOK(postAbort)
  LOG_HOOK(preAbortUnidentifiedChanges)
  LOG_HOOK(postAbortUnidentifiedChanges)
  LOG_HOOK(preUndo)
  LOG_HOOK(undo)
  LOG_HOOK(postUndo)
  LOG_HOOK(preRedo)
  LOG_HOOK(redo)
  LOG_HOOK(postRedo)
#undef LOG_HOOK
  const std::string& identifier() const override { return m_identifier; }
  void add(const std::string& text) {
    // Logged before the action runs, so a hook that throws is in the log too.
    m_log += text + " ";
    if (action && text == actionHook) action();
  }

private:
  const std::string m_identifier = "Log";
  std::string& m_log;
};

// Making one is enough to record it, in the open transaction or outside of any. The tests keep no
// pointer to it. It logs through its transactor, so an action can also be tied to a hook of a
// single bulletin.
class LogBulletin : public Bulletin {
public:
  LogBulletin(LogTransactor* transactor, std::string name)
      : Bulletin(transactor, eModify, Change::eIdentified), m_log(*transactor), m_name(std::move(name)) {}

private:
// The logged text starts with the name of the bulletin, such as "a.onPreUndo". The notifying hooks
// further down append their argument, so an actionHook for them must contain it, as in
// "b.onPreNotifyChange(true)".
#define LOG_HOOK(hook) \
  void hook(Transaction*) override { m_log.add(m_name + "." #hook); }
  LOG_HOOK(onPreStart)
  LOG_HOOK(onPostStart)
  LOG_HOOK(onPreCommit)
  LOG_HOOK(onPostCommit)
  LOG_HOOK(onPreAbort)
  LOG_HOOK(onPostAbort)
  LOG_HOOK(onPreUndo)
  LOG_HOOK(onPostUndo)
  LOG_HOOK(onPreRedo)
  LOG_HOOK(onPostRedo)
#undef LOG_HOOK
#define LOG_HOOK(hook) \
  void hook(bool undoing) override { m_log.add(m_name + "." #hook + (undoing ? "(true)" : "(false)")); }
  LOG_HOOK(onPreNotifyChange)
  LOG_HOOK(onPostNotifyChange)
  LOG_HOOK(onPostTransactNotifyChange)
#undef LOG_HOOK
  bool onIsSameTypeChange(Bulletin*) const override { return false; }
  std::wstring onToString() const override { return L"log"; }
  bool onHandleAssetDelete(Asset*) override { return true; }

  LogTransactor& m_log;
  const std::string m_name;
};

class AssetPacket : public TransactionPacket {
public:
  explicit AssetPacket(Asset* asset) : TransactionPacket(asset) {}
  const std::string& identifier() const override { return kind(); }
  // Static, so that findPacket() can be asked for this kind without a packet at hand.
  static const std::string& kind() {
    static const std::string text = "Packet";
    return text;
  }

private:
  std::wstring onToString() const override { return L"packet"; }
};
}

TEST_F(TransactionMgrTest, AnUndoForgetsWhatIsToBeCopied) {
  start();
  m_mgr->commit(false);
  CloneManager::get()->setCutOff({});
  m_mgr->undo(nullptr);
  EXPECT_TRUE(CloneManager::get()->cutOffs().empty());
}

TEST_F(TransactionMgrTest, HooksRunInOrder) {
  std::string log;
  auto* transactor = new LogTransactor(m_mgr, log);
  // Empties the log as well, so the next expectation sees just the hooks that ran since.
  const auto take = [&] { return std::exchange(log, {}); };
  start();
  new LogBulletin(transactor, "a");
  take();
  start();
  EXPECT_EQ(take(), "preStart a.onPreStart postStart a.onPostStart ");
  // Recorded in the inner transaction, yet the commit of the outer one must call it too, after a.
  new LogBulletin(transactor, "b");
  m_mgr->commit(false);
  take();
  m_mgr->commit(false);
  EXPECT_EQ(take(), "preCommit a.onPreCommit b.onPreCommit a.onPostCommit b.onPostCommit postCommit ");
  new LogBulletin(transactor, "c");  // recorded outside transactions: undone with the transaction before it
  m_mgr->undo(nullptr);
  // An undo goes from the last bulletin to the first, and finishes one kind of hook for all of
  // them before the next kind begins. The hooks of the transactor enclose these rounds.
  EXPECT_EQ(take(),
            "preAbortUnidentifiedChanges postAbortUnidentifiedChanges preUndo "
            "c.onPreNotifyChange(true) b.onPreNotifyChange(true) a.onPreNotifyChange(true) "
            "c.onPreUndo b.onPreUndo a.onPreUndo undo c.onPostUndo b.onPostUndo a.onPostUndo "
            "c.onPostNotifyChange(true) b.onPostNotifyChange(true) a.onPostNotifyChange(true) "
            "c.onPostTransactNotifyChange(true) b.onPostTransactNotifyChange(true) "
            "a.onPostTransactNotifyChange(true) postUndo ");
  new LogBulletin(transactor, "d");  // recorded after an undo: dropped by the next undo or redo
  m_mgr->redo(nullptr);
  // First d is dropped, with abort hooks instead of undo hooks. Then the redo goes through a, b
  // and c in the order in which they were recorded.
  EXPECT_EQ(
      take(),
      "preAbortUnidentifiedChanges d.onPreNotifyChange(true) d.onPreAbort d.onPostAbort d.onPostNotifyChange(true) "
      "postAbortUnidentifiedChanges preRedo "
      "a.onPreNotifyChange(false) b.onPreNotifyChange(false) c.onPreNotifyChange(false) "
      "a.onPreRedo b.onPreRedo c.onPreRedo redo a.onPostRedo b.onPostRedo c.onPostRedo "
      "a.onPostNotifyChange(false) b.onPostNotifyChange(false) c.onPostNotifyChange(false) "
      "a.onPostTransactNotifyChange(false) b.onPostTransactNotifyChange(false) "
      "c.onPostTransactNotifyChange(false) postRedo ");
  start();
  new LogBulletin(transactor, "e");
  take();
  m_mgr->abort(false);
  // An abort calls the abort hooks of the bulletin, but the same notifying hooks as an undo.
  EXPECT_EQ(take(),
            "preAbort e.onPreNotifyChange(true) e.onPreAbort abort e.onPostAbort e.onPostNotifyChange(true) "
            "e.onPostTransactNotifyChange(true) postAbort ");
}

TEST_F(TransactionMgrTest, HooksCannotChangeHistory) {
  std::string log;
  auto* transactor = new LogTransactor(m_mgr, log);
  start();
  m_cells.set(1, 1);
  Alerts alerts;
  transactor->actionHook = "preCommit";
  // All six calls come in the middle of a commit. Each must be turned down with an alert and
  // without an exception, so that the outer commit can finish as if nothing had happened.
  transactor->action = [&] {
    start(L"inner");
    m_mgr->commit(false);
    m_mgr->abort(false);
    m_mgr->undo(nullptr);
    m_mgr->redo(nullptr);
    m_mgr->trimUndo();
  };
  m_mgr->commit(false);
  EXPECT_EQ(alerts.take().size(), 6u);
  EXPECT_FALSE(m_mgr->hasActiveTransaction());
  EXPECT_TRUE(m_mgr->canUndo());
}

TEST_F(TransactionMgrTest, AReplayEndsThoughAHookThrows) {
  std::string log;
  auto* transactor = new LogTransactor(m_mgr, log);
  transactor->action = [] { throw std::runtime_error("hook"); };
  // The hooks of a run in the undo and redo of the first transaction, those of b when the loose
  // edit is dropped and when the second transaction is aborted.
  for (const char* hook :
       {"preUndo", "undo", "a.onPreUndo", "a.onPostUndo", "preRedo", "a.onPostRedo", "abort", "b.onPreAbort",
        "b.onPostAbort", "b.onPreNotifyChange(true)", "b.onPostNotifyChange(true)"}) {
    SCOPED_TRACE(hook);
    transactor->actionHook = hook;
    Alerts alerts;
    const auto edit = [&](const char* name, int value) {
      // The bulletin lies between two cells. Whichever way the replay goes, one cell comes after
      // the hook that throws, and it must be replayed all the same.
      m_cells.set(1, value);
      new LogBulletin(transactor, name);
      m_cells.set(2, value);
    };
    start();
    edit("a", 1);
    m_mgr->commit(false);
    m_mgr->undo(nullptr);
    EXPECT_TRUE(m_cells.state().empty());
    edit("b", 2);  // the redo drops this edit
    m_mgr->redo(nullptr);
    start();
    edit("b", 3);
    m_mgr->abort(false);
    // The values 2 and 3 are gone and the redone 1 is back in both cells, although a hook threw on
    // the way.
    EXPECT_EQ(m_cells.state(), (Cells::State{{1, 1}, {2, 1}}));
    // Empties the cells again for the next hook in the list.
    m_mgr->undo(nullptr);
    // Shows that the hook did run and throw; a misspelt name in the list would leave no alert.
    EXPECT_FALSE(alerts.take().empty());
  }
}

TEST_F(TransactionMgrTest, ACommitThatAHookRefusesCanBeRepeated) {
  std::string log;
  auto* transactor = new LogTransactor(m_mgr, log);
  transactor->actionHook = "preCommit";
  transactor->action = [] { throw std::runtime_error("hook"); };
  Transaction* const transaction = start();
  EXPECT_THROW(m_mgr->commit(false), std::runtime_error);
  // The refused commit must leave the same transaction open, so that the second commit finishes
  // it.
  EXPECT_TRUE(m_mgr->currentTransaction() == transaction && !transaction->isCommitted());
  transactor->action = nullptr;
  m_mgr->commit(false);
  EXPECT_TRUE(m_mgr->canUndo());
}

TEST_F(TransactionMgrTest, OnlyTheFirstHooksCanRefuse) {
  std::string log;
  auto* transactor = new LogTransactor(m_mgr, log);
  transactor->action = [] { throw std::runtime_error("hook"); };
  transactor->actionHook = "preStart";
  // An exception before the start reaches the caller, and no transaction is opened.
  EXPECT_THROW(start(), std::runtime_error);
  EXPECT_FALSE(m_mgr->hasActiveTransaction());
  Alerts alerts;
  transactor->actionHook = "postStart";
  start();
  transactor->actionHook = "postCommit";
  m_mgr->commit(false);
  // Once the start or commit has happened, an exception can't stop it any more. It becomes an
  // alert, one for postStart and one for postCommit.
  EXPECT_EQ(alerts.take().size(), 2u);
  EXPECT_TRUE(m_mgr->canUndo() && !m_mgr->hasActiveTransaction());
}

TEST_F(TransactionMgrTest, WhatAHookChangesBeforeAStartIsNoPartOfTheTransaction) {
  std::string log;
  auto* transactor = new LogTransactor(m_mgr, log);
  // Recorded outside a transaction, so that the next start has a bulletin whose onPreStart it can
  // call.
  new LogBulletin(transactor, "a");
  for (const char* const hook : {"preStart", "a.onPreStart"}) {
    m_cells.set(1, 1);
    transactor->actionHook = hook;
    transactor->action = [&] { m_cells.set(1, 2); };
    start();
    transactor->action = nullptr;
    m_cells.set(1, 3);
    m_mgr->abort(false);
    // The cell goes from 1 to 2 in the hook and to 3 in the transaction. The abort must go back to
    // 2; a return to 1 would mean that the edit of the hook had been counted in.
    EXPECT_EQ(m_cells.state(), (Cells::State{{1, 2}})) << hook;
  }
}

TEST_F(TransactionMgrTest, HandsOverChildrenUnlessItRecordedSomethingItself) {
  for (const bool recordsItself : {false, true}) {
    const unsigned before = m_mgr->sessionTransaction()->totalDoneChanges();
    start(L"outer");
    for (int child : {1, 2}) {
      start(L"inner");
      m_cells.set(child, 1);
      m_mgr->commit(false);
    }
    if (recordsItself) m_cells.set(3, 1);
    m_mgr->commit(true);
    // Without an edit of its own the outer transaction is replaced by its two children, so the
    // session gains 2 changes. With one, it stays as a single change that holds them.
    EXPECT_EQ(m_mgr->sessionTransaction()->totalDoneChanges() - before, recordsItself ? 1u : 2u);
    // Also when the children are handed over, the next one to undo carries the name of the outer
    // transaction instead of "inner".
    EXPECT_EQ(m_mgr->sessionTransaction()->transactionToUndo()->userName(), L"outer");
    while (m_mgr->canUndo()) m_mgr->undo(nullptr);
    EXPECT_TRUE(m_cells.state().empty());
  }
}

TEST_F(TransactionMgrTest, UnidentifiedTransactionsGoWithTheIdentifiedOneBeforeThem) {
  std::vector<Transaction*> transactions;
  for (int id = 1; id <= 4; ++id) {
    transactions.push_back(start());
    m_cells.set(id, 1);
    m_mgr->commit(false);
  }
  // Makes the third transaction unidentified. The first undo then takes back the fourth alone, the
  // second one takes the third and the second together, and the redo brings these two back
  // together.
  m_mgr->setUnidentifiedForMerge({transactions[2], nullptr});
  m_mgr->undo(nullptr);
  m_mgr->undo(nullptr);
  EXPECT_EQ(m_cells.state(), (Cells::State{{1, 1}}));
  m_mgr->redo(nullptr);
  EXPECT_EQ(m_cells.state(), (Cells::State{{1, 1}, {2, 1}, {3, 1}}));
}

TEST_F(TransactionMgrTest, TheNextToUndoIsTheLastIdentifiedOneAtAnyTime) {
  const Transaction* const session = m_mgr->sessionTransaction();
  // Seeded by default, so the sequence is the same in each run.
  std::mt19937 random;
  for (int i = 0; i < 10000; ++i) {
    const auto step = random() % 8;
    if (step == 0 && m_mgr->canUndo()) m_mgr->undo();
    if (step == 1 && m_mgr->canRedo()) m_mgr->redo();
    // The transaction may be null here, if no identified one is left to undo.
    if (step == 2) m_mgr->setUnidentifiedForMerge({session->transactionToUndo()});
    // Five of the eight values add a transaction, and about one in four of those is identified.
    if (step > 2) {
      m_mgr->start(L"", L"", random() % 4 ? Change::eUnidentified : Change::eIdentified);
      m_mgr->commit();
    }
    if (random() % 4) continue;  // much may happen between two questions, so the answers may be outdated
    // Finds the expected answer the slow way, by going through all that is done. No bulletins are
    // recorded in this test, so each change has a transaction. Null stays if none is identified.
    const Transaction* last = nullptr;
    for (const Change& change : session->doneChanges())
      if (change.transaction()->type() == Change::eIdentified) last = change.transaction();
    ASSERT_EQ(session->transactionToUndo(), last);
  }
}

TEST_F(TransactionMgrTest, PassesOverTransactionsThatCannotBeUndone) {
  start();
  for (const bool undoable : {true, false}) {
    start()->undoable(undoable);
    // The flag is also the id: cell 1 is set in the transaction that can be undone, cell 0 in the
    // one that can't.
    m_cells.set(undoable, 1);
    m_mgr->commit(false);
  }
  // Set directly in the outer transaction, which stays open. The undo takes this edit back, passes
  // over the transaction of cell 0 and undoes that of cell 1.
  m_cells.set(2, 1);
  m_mgr->undo(nullptr);
  EXPECT_EQ(m_cells.state(), (Cells::State{{0, 1}}));
  m_mgr->redo(nullptr);
  EXPECT_EQ(m_cells.state(), (Cells::State{{0, 1}, {1, 1}, {2, 1}}));
}

TEST_F(TransactionMgrTest, UnknownTargetChangesNothing) {
  start();
  Transaction* inner = start();
  m_cells.set(1, 1);
  m_mgr->commit(false);
  m_mgr->commit(false);
  Alerts alerts;
  // The inner transaction is a child of a committed one, so it can't be the target of an undo or
  // redo by itself. The third call fails because nothing has been undone. All three give an alert
  // and leave the cell alone.
  m_mgr->undo(inner);
  m_mgr->redo(inner);
  m_mgr->redo(nullptr);
  EXPECT_EQ(alerts.take().size(), 3u);
  EXPECT_EQ(m_cells.state().size(), 1u);
}

TEST_F(TransactionMgrTest, StartIsToldToAnEntityBulletinOnce) {
  start();
  for (int i = 0; i < 10; ++i) {
    m_cells.set(i, 1);
    start();
    m_cells.set(i, 2);
    m_mgr->commit(false);
  }
  // One call for each of the ten cells. If each start told it to all cells set so far, there would
  // be 1 + 2 + ... + 10 = 55.
  EXPECT_EQ(m_cells.preStarts, 10);
}

TEST_F(TransactionMgrTest, ForgetsADeletedAsset) {
  // The two addresses merely tell one asset from another. There is no asset behind them, so they
  // must not be dereferenced.
  Asset* const asset = reinterpret_cast<Asset*>(this);
  Asset* const other = reinterpret_cast<Asset*>(&m_cells);
  const int transactors = ITransactor::getObjectCount();
  for (Asset* of : {asset, asset, other}) new SilentTransactor(m_mgr, of);
  Transaction* undone = start();
  for (Asset* of : {asset, other}) undone->add(new AssetPacket(of));
  m_mgr->commit(false);
  // Puts the transaction among the undone ones, to show that packets are removed there too.
  m_mgr->undo(nullptr);
  m_mgr->handleAssetDelete(asset);
  // Both transactors of the deleted asset are gone, and the one of the other asset is left.
  EXPECT_EQ(ITransactor::getObjectCount() - transactors, 1);
  EXPECT_EQ(undone->findPacket(AssetPacket::kind(), asset), nullptr);
  EXPECT_NE(undone->findPacket(AssetPacket::kind(), other), nullptr);
}

TEST_F(TransactionMgrTest, RestartKeepsNameAndStepCaches) {
  // Logs the name of a cache when it is restored, so the log shows which ones were used and in
  // which order.
  struct Cacher : ITransactionStepCacher {
    std::shared_ptr<TransactionStepUserCache> onCacheStep(CacheContext) override { return cache(L""); }
    void onRestoreCache(std::shared_ptr<TransactionStepUserCache> cache) override { log += cache->getCacheName(); }
    std::shared_ptr<TransactionStepUserCache> cache(const std::wstring& name) {
      return std::make_shared<TransactionStepUserCache>(this, name);
    }
    std::wstring log;
  } cacher;
  start();
  Transaction* inner = start(L"inner");
  inner->addStepCache(cacher.cache(L"whole "), ITransactionStepCacher::eUndoStep);
  for (const wchar_t* step : {L"1", L"2"}) {
    inner->addStepCache(cacher.cache(L"before" + std::wstring(step) + L" "), ITransactionStepCacher::eMidStepBegin);
    inner->addStepCache(cacher.cache(L"after" + std::wstring(step) + L" "), ITransactionStepCacher::eMidStepEnd);
  }
  // Undoing a mid step restores the cache of its beginning, redoing one that of its end. While
  // there are mid steps to undo, the cache of the whole transaction isn't used.
  for (const bool undo : {true, true, false}) inner->restoreStepCache(undo);
  EXPECT_EQ(std::exchange(cacher.log, {}), L"before2 before1 after1 ");

  m_cells.set(1, 1);
  m_mgr->abortAndRestart();
  EXPECT_TRUE(m_cells.state().empty());
  // Fetched again, because the restart may have put another transaction in the place of the old
  // one.
  inner = m_mgr->currentTransaction();
  EXPECT_EQ(inner->userName() + inner->cmdKey(), L"innerkey");
  // Both mid steps are still listed after the restart, but count as undone. So the next undo falls
  // back to the cache of the whole transaction.
  EXPECT_EQ(inner->getTransactionMidStepUserCachePairList().size(), 2u);
  EXPECT_FALSE(inner->canDoMidStepUndo());
  inner->restoreStepCache(/*undo*/ true);
  EXPECT_EQ(std::exchange(cacher.log, {}), L"whole ");

  // Once the inner transaction is committed, steps that were taken back inside it can't be redone.
  inner->addStepCache(cacher.cache(L"3 "), ITransactionStepCacher::eMidStepBegin);
  inner->addStepCache(cacher.cache(L"4 "), ITransactionStepCacher::eMidStepEnd);
  // Restores "3 " and leaves this mid step undone, so that a redo inside the transaction would
  // restore "4 ".
  inner->restoreStepCache(/*undo*/ true);
  inner->addStepCache(cacher.cache(L"redone "), ITransactionStepCacher::eRedoStep);
  m_cells.set(1, 1);
  m_mgr->commit(false);
  // After the commit an undo and a redo work on the transaction as a whole: they restore "whole "
  // and "redone ", and "4 " doesn't appear.
  inner->restoreStepCache(/*undo*/ true);
  inner->restoreStepCache(/*undo*/ false);
  EXPECT_EQ(cacher.log, L"3 whole redone ");
}
}
