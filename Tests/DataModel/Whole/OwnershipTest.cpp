// Documents that belong to several threads at once, and share steps of their histories.
#include "DataModel/Document/DelayDocumentClosing.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/Refs/LockingPassiveRef.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/GlobalTransaction.h"
#include "DataModel/Transactions/Transaction.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactions/TransactionUtil.h"
#include "Platform/Base/Application.h"
#include "Platform/Events/Tasks.h"
#include "Tests/DataModel/AutoSave/Backups.h"
#include "Tests/DataModel/entity/Node.h"
#include "Tests/Seeds.h"

#include <algorithm>
#include <array>
#include <condition_variable>
#include <list>
#include <map>
#include <optional>
#include <random>
#include <thread>

namespace Qv {
namespace {
using EntityTests::Node;
using EntityTests::Watcher;
using TransactionUtil::TxnMgrThreadScope;

// A thread that owns a document, and does there whatever it is told.
class OwnerThread {
public:
  // Returns once the new thread has the document: m_isDone becomes true only after the scope has
  // been made. The thread then holds m_mutex until it ends, except while it sleeps in the wait, so
  // work runs under the lock.
  explicit OwnerThread(const Document* document) {
    m_thread = std::thread([this, document] {
      const TxnMgrThreadScope owner(document->transactionMgr());
      std::unique_lock lock(m_mutex);
      m_isDone = true;
      for (;;) {
        m_changed.notify_all();
        m_changed.wait(lock, [this] { return !m_isDone; });
        // Empty work is the sign to end. The lock goes first and the ownership after it, in
        // reverse order of their making.
        if (!m_work) return;
        // Work must not call run() of the same OwnerThread, which would wait for m_mutex for ever.
        // An exception that leaves work ends the program, as nothing in this thread catches it.
        m_work();
        m_isDone = true;
      }
    });
    wait();
  }
  // The document has been given up when this returns, thanks to the join. A temporary OwnerThread
  // gives it up at the end of its statement.
  ~OwnerThread() {
    start({});
    m_thread.join();
  }
  void run(std::function<void()> work) {
    start(std::move(work));
    wait();
  }

private:
  void start(std::function<void()> work) {
    const std::lock_guard lock(m_mutex);
    m_work = std::move(work);
    // Without this, wait() would return at once on the result of the previous work.
    m_isDone = false;
    m_changed.notify_all();
  }
  void wait() {
    std::unique_lock lock(m_mutex);
    m_changed.wait(lock, [this] { return m_isDone; });
  }

  std::mutex m_mutex;
  std::condition_variable m_changed;
  std::function<void()> m_work;
  bool m_isDone = false;
  std::thread m_thread;
};

class OwnershipTest : public BackupsTest {
protected:
  // Makes one step that both histories share. A document that the calling thread does not own
  // keeps its age.
  void editBoth(int age) {
    const StrongRef<GlobalTransaction> both = GlobalTransaction::make(L"", L"", Change::eIdentified);
    both->addDocument(own);
    both->addDocument(part);
    both->start(L"", L"");
    for (const Document* const document : {own, part})
      if (document->transactionMgr()->isOwningThread()) setAge(document->activeAsset(), "Ann", age);
    both->commit(/*handOverChildren*/ false);
  }
  static int age(const Document* document) { return contents(document).at(L"A").at("Ann"); }
  template <class Work>
  static std::size_t alertsOf(Work work) {
    Alerts alerts;
    work();
    return alerts.take().size();
  }

  Document* const own = savedDocument("own.design");
  Document* const part = savedDocument("part.design");
  TransactionMgr* const history = own->transactionMgr();
  TransactionMgr* const partHistory = part->transactionMgr();
};

// The ages go from 1 to 2 in both documents, then to 3 in own alone, back to 2, and back to 1 when
// the common step is undone.
TEST_F(OwnershipTest, ACommonStepNeedsAThreadThatHasAllItsDocuments) {
  editBoth(2);
  {
    OwnerThread worker(part);
    EXPECT_FALSE(history->canUndo());
    EXPECT_FALSE(partHistory->canUndo());
    EXPECT_EQ(alertsOf([&] { history->undo(); }), 1u);
    worker.run([&] {
      EXPECT_FALSE(partHistory->canUndo());
      EXPECT_EQ(alertsOf([&] { partHistory->undo(); }), 1u);
      EXPECT_EQ(alertsOf([&] { history->start(L""); }), 1u);  // the history of the UI thread
    });
    EXPECT_EQ(alertsOf([&] { editBoth(3); }), 1u);  // leaves out the part that the other thread owns
    EXPECT_EQ(age(own), 3);
    // This step is in own alone, so it can be undone while the worker has part.
    history->undo();
  }
  EXPECT_EQ(age(own), 2);
  EXPECT_EQ(age(part), 2);
  ASSERT_TRUE(history->canUndo());
  history->undo();
  EXPECT_EQ(age(part), 1);
  EXPECT_TRUE(history->canRedo());

  OwnerThread(part).run([&] { edit(part->activeAsset(), 4); });  // forgets what could be redone in the part
  // A common step is redone in both documents or in neither.
  EXPECT_FALSE(history->canRedo());
  EXPECT_FALSE(partHistory->canRedo());
  edit(own->activeAsset(), 5);
  history->undo();
  partHistory->undo();
  EXPECT_EQ(age(own), 1);
  EXPECT_EQ(age(part), 1);
}

TEST_F(OwnershipTest, AWorkerThatTakesADocumentTwiceKeepsIt) {
  std::atomic<bool> hasSecond = false;
  // Declared outside the block, because it gets part only after worker has gone; a join inside
  // would wait for ever.
  std::thread second;
  {
    OwnerThread worker(part);
    worker.run([&] {
      { const TxnMgrThreadScope again(partHistory); }
      EXPECT_TRUE(partHistory->isOwningThread());
    });
    EXPECT_FALSE(partHistory->isOwningThread());
    second = std::thread([&] {
      const TxnMgrThreadScope owner(partHistory);
      hasSecond = true;
    });
    // Time for the second thread to get through if it could. If it starts late, the check below
    // passes all the same.
    std::this_thread::sleep_for(std::chrono::milliseconds(50));
    EXPECT_FALSE(hasSecond);
  }
  second.join();
  EXPECT_TRUE(partHistory->isOwningThread());
}

TEST_F(OwnershipTest, WhoWouldWaitForEverIsTold) {
  std::atomic<int> owners = 0, refused = 0;
  const auto takeBoth = [&](TransactionMgr* first, TransactionMgr* second) {
    const TxnMgrThreadScope owner(first);
    // Each thread must hold one document before either asks for the other. Otherwise one could
    // take both in turn and nobody would be refused.
    ++owners;
    while (owners != 2) std::this_thread::yield();
    // One of the two gets an exception here. Unwinding gives back its first document, which lets
    // the other go on, so one is refused and not both.
    const TxnMgrThreadScope both(second);
  };
  std::vector<std::thread> threads;
  for (const bool isReverse : {false, true})
    threads.emplace_back([&, isReverse] {
      try {
        isReverse ? takeBoth(partHistory, history) : takeBoth(history, partHistory);
      } catch (const Exception&) {
        ++refused;
      }
    });
  for (std::thread& thread : threads) thread.join();
  EXPECT_EQ(refused, 1);
  EXPECT_TRUE(history->isOwningThread());
  EXPECT_TRUE(partHistory->isOwningThread());
  history->start(L"");
  EXPECT_TRUE(history->hasActiveTransaction());
  history->abort();
}

// Entities of one document observe entities of another. The end of an entity changes the documents of its observers.
class ObservedPartTest : public OwnershipTest {
protected:
  static Segment* design(const Document* document) { return document->activeAsset()->segment(SegmentType::eDesign); }
  // Ties the documents together: whoever takes part from now on takes own too. Tests that need own
  // to stay on the UI thread do without this call.
  void observe() const {
    node()->subscribe(watcher().target());
    EXPECT_TRUE(isHeard());
  }
  StrongRef<Node> node() const { return design(part)->rootEntity("node"); }
  StrongRef<Watcher> watcher() const { return design(own)->rootEntity("watcher"); }
  // Compares the counts, because the number is often 1 already: setting it to the same value again
  // has to be heard too.
  bool isHeard() const {
    const int before = watcher()->heard;
    node()->number(1);
    return watcher()->heard > before;
  }
  void SetUp() override {
    OwnershipTest::SetUp();
    own->activeAsset()->addAssetRef(part->activeAsset(), LinkMgmtType::ELinkType::eRequired,
                                    LinkMgmtType::EPathType::eAbsolute);
    design(part)->addRoot(Node::make(design(part)), "node");
    design(own)->addRoot(Watcher::make(design(own)), "watcher");
  }
};

TEST_F(ObservedPartTest, WhoeverTakesADocumentTakesThoseThatObserveIt) {
  observe();
  {
    // Takes own along with part, since removing node also changes watcher, which lies in own.
    OwnerThread worker(part);
    EXPECT_FALSE(history->isOwningThread());
    EXPECT_EQ(alertsOf([&] { history->start(L""); }), 1u);
    worker.run([&] {
      partHistory->start(L"");
      design(part)->removeRoot("node");
      partHistory->commit();
      EXPECT_FALSE(watcher()->isHasEntitySubjects());
      partHistory->undo();
      EXPECT_TRUE(isHeard());
    });
  }
  EXPECT_TRUE(history->isOwningThread());
  EXPECT_TRUE(isHeard());

  // An open transaction in own is enough to hold back a thread that wants part, as it would have
  // to take own as well. The join must follow the abort, which lets that thread through.
  history->start(L"");
  std::atomic<bool> isTaken = false;
  std::thread worker([&] {
    const TxnMgrThreadScope owner(partHistory);
    isTaken = true;
  });
  std::this_thread::sleep_for(std::chrono::milliseconds(50));
  EXPECT_FALSE(isTaken);
  history->abort();
  worker.join();
}

// Two of the documents always belong together. A thread that would wait for ever gives back what it has.
TEST_F(ObservedPartTest, ANodeIsHeardAgainWhoeverOwnedItLast) {
  observe();
  StrongRef<Node>(watcher())->child(node());
  const auto step = [](TransactionMgr* manager, const std::function<void()>& change) {
    manager->start(L"");
    change();
    manager->commit();
  };
  step(partHistory, [&] { design(part)->removeRoot("node"); });
  step(partHistory, [&] { design(part)->addRoot(Node::make(design(part)), "other"); });
  // Takes back the adding of "other", so that the removal of "node" is the newest step again and
  // the last undo of the test brings the node back.
  partHistory->undo();
  step(history, [&] {
    StrongRef<Node>(watcher())->child()->number(2);
    StrongRef<Node>(watcher())->child({});
  });
  partHistory->undo();
  EXPECT_TRUE(isHeard());
}

TEST_F(ObservedPartTest, ThreadsTakeDocumentsInAnyOrderAndHaveThemAlone) {
  // A second thread in the same document would raise the count to 2 and fail the test. A copy of a
  // Use would count down once too often, so it is kept in a list, which does not move its
  // elements.
  struct Use {
    explicit Use(std::atomic<int>& users) : users(users) { EXPECT_EQ(++users, 1); }
    ~Use() { --users; }
    std::atomic<int>& users;
  };
  observe();
  std::array<Document*, 4> documents{own, part, savedDocument("third.design"), savedDocument("fourth.design")};
  std::map<const Document*, std::atomic<int>> users;
  // All keys exist before the threads start. These only look them up, so the map needs no lock.
  for (const Document* const document : documents) users[document] = 0;
  std::atomic<unsigned> working = 4;
  std::vector<std::thread> threads;
  for (unsigned seed = 1; seed <= 4; ++seed)
    threads.emplace_back([&, order = documents, random = std::minstd_rand(seed)]() mutable {
      // An exception ends one round: the lists unwind, the thread gives back what it had, and the
      // next round begins.
      for (unsigned round = 0; round < 200 * seeds(1); ++round) try {
          std::list<TxnMgrThreadScope> owners;
          // Declared after owners and so destroyed first: the count falls while the document is
          // still owned. The other way round, the next owner could find a count that has not
          // fallen yet.
          std::list<Use> uses;
          std::ranges::shuffle(order, random);
          // The random number is drawn anew for each check: 0 passes for each remainder, 1 for two
          // of the three, 2 for one and 3 for none. A thread thus takes one to three of the four
          // documents.
          for (std::size_t i = 0; i <= random() % 3; ++i) {
            owners.emplace_back(order[i]->transactionMgr());
            uses.emplace_back(users.at(order[i]));
            edit(order[i]->activeAsset(), static_cast<int>(round));
          }
        } catch (const Exception&) {  // the other threads go on
        }
      --working;
    });
  Status status;
  // The UI thread goes on saving and running tasks until the last thread has counted down, and
  // joins them after that.
  for (std::size_t i = 0; working != 0; ++i) {
    documents[i % documents.size()]->save(status);  // the save may be refused
    Application::get()->tasks().executeAll();
  }
  for (std::thread& thread : threads) thread.join();
  for (const Document* const document : documents) EXPECT_TRUE(document->transactionMgr()->isOwningThread());
}

TEST_F(ObservedPartTest, AnEntityOfAWorkerOutlivesItsLastOwnerInAnotherDocument) {
  StrongRef<Node>(watcher())->child(node());
  design(part)->removeRoot("node");
  const std::size_t entities = design(part)->entities();
  {
    const OwnerThread worker(part);
    // The last reference to the node goes on a thread that does not own its document. The node
    // stays counted until part is back and the tasks have run.
    design(own)->removeRoot("watcher");
    Application::get()->tasks().executeAll();
    EXPECT_EQ(design(part)->entities(), entities);
  }
  Application::get()->tasks().executeAll();
  EXPECT_EQ(design(part)->entities(), entities - 1);
}

TEST_F(ObservedPartTest, AReferenceToAnEntityOfAWorkerIsPendingAfterALoad) {
  StrongRef<Node>(watcher())->child(node());
  for (Document* const document : {part, own}) {
    document->activeAsset()->markDirty(/*newRevision*/ true);
    save(document);
  }
  const auto openCopy = [this](const char* name) -> StrongRef<Node> {
    const std::filesystem::path copy = m_folder.path() / name;
    std::filesystem::copy_file(own->path(), copy);
    Status status;
    Document* const document = DocumentMgr::get()->open(copy.wstring(), status);
    document->activeAsset()->fullyInitializeIfNeeded(status);
    EXPECT_TRUE(status.isOk()) << status.toString();
    return design(document)->rootEntity("watcher");
  };
  const StrongRef<Node> first = openCopy("first.design");
  ASSERT_TRUE(first->child());
  StrongRef<Node> second;
  {
    // The document is asked of the child and not taken to be part, since the link decides which
    // one was loaded.
    const OwnerThread worker(first->child()->segment()->document());
    second = openCopy("second.design");
    // The load itself succeeds and its status is good; the child alone is missing until the worker
    // has gone.
    EXPECT_FALSE(second->child());
  }
  EXPECT_EQ(second->child(), first->child());
}

TEST_F(ObservedPartTest, ASubscriptionWaitsForTheDocumentOfAWorker) {
  // The round with false comes first: it leaves heard at 0, on which the check in the second round
  // relies.
  for (const bool isStillWanted : {false, true}) {
    {
      OwnerThread worker(part);
      node()->subscribe(watcher().target());
      EXPECT_TRUE(history->isOwningThread());
      worker.run([&] { node()->number(2); });
      EXPECT_EQ(watcher()->heard, 0);
    }
    // Withdraws a subscription that still waits, so it has to come before the tasks run.
    if (!isStillWanted) node()->unsubscribe(watcher().target());
    Application::get()->tasks().executeAll();
    EXPECT_EQ(isHeard(), isStillWanted);
  }
}

TEST_F(OwnershipTest, WhatReachesADocumentOfAWorkerLeavesItOut) {
  std::wstring report;
  {
    const OwnerThread worker(part);
    EXPECT_EQ(alertsOf([&] { EXPECT_FALSE(Asset::create(part, L"new", assetType())); }), 1u);
    EXPECT_EQ(part->allAssets(), 1u);
    Status status;
    Document::loadAllPersistedSegments({own, part}, status);
    EXPECT_TRUE(status.isError());
    EXPECT_FALSE(DocumentMgr::get()->validate(report));
    EXPECT_NE(report.find(L"part.design"), report.npos);
    EXPECT_EQ(report.find(L"own.design"), report.npos);
  }
  EXPECT_TRUE(DocumentMgr::get()->validate(report)) << report;
}

TEST_F(OwnershipTest, AnAssetLoadsWhenItsDocumentIsBack) {
  const std::wstring path = part->path();
  // Opening the file anew gives a document whose segments are not loaded yet. The pointers part
  // and partHistory belong to the closed one and are not used after this.
  part->close();
  Status refused, status;
  Document* const document = DocumentMgr::get()->open(path, status);
  {
    const OwnerThread worker(document);
    document->activeAsset()->fullyInitializeIfNeeded(refused);
    EXPECT_TRUE(refused.isError());
    EXPECT_FALSE(document->activeAsset()->segmentsLoaded());
  }
  document->activeAsset()->fullyInitializeIfNeeded(status);
  EXPECT_TRUE(status.isOk() && document->activeAsset()->fullyInitialized());
}

TEST_F(OwnershipTest, WhatAWorkerMayNotDeleteGoesWhenTheDocumentIsBack) {
  Segment* const segment = part->activeAsset()->segment(SegmentType::eDesign);
  // Does not keep Ann alive by itself: the count falls to 0 at the end although ann still exists.
  // Meanwhile locked holds her.
  const LockingPassiveRef<SimplePerson> ann(StrongRef<SimplePerson>(segment->rootEntity("Ann")));
  {
    OwnerThread worker(part);
    auto locked = ann.lock();
    worker.run([&] { segment->removeRoot("Ann"); });
    // Ends the last hold on Ann while a worker owns her document, so she stays counted until the
    // tasks run after its end.
    locked.unlock();
    Application::get()->tasks().executeAll();
    EXPECT_EQ(segment->entities(), 1u);
  }
  Application::get()->tasks().executeAll();
  EXPECT_EQ(segment->entities(), 0u);
}

TEST_F(OwnershipTest, AWorkerUndoesTheMakingOfAnAsset) {
  partHistory->start(L"");
  createAsset(part, L"new");
  partHistory->commit();
  // The worker is gone at the end of the statement, so the last count is taken by the UI thread
  // again.
  OwnerThread(part).run([&] {
    partHistory->undo();
    EXPECT_EQ(part->assets(), 1u);
    partHistory->redo();
  });
  EXPECT_EQ(part->assets(), 2u);
}

TEST_F(OwnershipTest, ACloseEndsTheBackupThatItsHolderWaitsFor) {
  edit(part->activeAsset(), 2);
  std::atomic<bool> isHeld = false;
  std::thread holder([&] {
    const DelayDocumentClosing held(part);
    isHeld = true;
    EXPECT_FALSE(controller().forceCrashRecoveryBackup(part));  // a backup needs a delivery of events
  });
  while (!isHeld || controller().documentBeingAutoSaved() != part) std::this_thread::yield();
  // The close waits for held, held lasts until the backup returns, and the backup waits for events
  // that this thread does not deliver while it closes. The close therefore has to end the backup,
  // which then returns false.
  EXPECT_TRUE(part->close());
  holder.join();
}
}
}
