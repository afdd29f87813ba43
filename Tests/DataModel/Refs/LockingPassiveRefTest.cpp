// References that workers use while the UI thread deletes, undoes and closes.
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/Refs/LockingPassiveRef.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/Tasks.h"
#include "Tests/DataModel/Documents.h"

#include <optional>
#include <thread>

namespace Qv {
namespace {
struct LockingPassiveRefTest : DocumentsTest {
  // Each member is initialized from the ones above it, so their order matters.
  Document* const document = createDocument();
  Asset* const asset = document->asset(0u);
  Segment* const segment = asset->segment(SegmentType::eDesign);
  TransactionMgr* const mgr = document->transactionMgr();

  static StrongRef<SimplePerson> makeRoot(Segment* segment) {
    const StrongRef<SimplePerson> person = SimplePerson::make(segment, L"", "", true, 30);
    segment->addRoot(person, "root");
    return person;
  }
  StrongRef<SimplePerson> makeRoot() const { return makeRoot(segment); }
};

TEST_F(LockingPassiveRefTest, ADeletionClearsItAndAnUndoDoesNot) {
  mgr->start(L"", L"", Change::eIdentified, L"", L"");
  const LockingPassiveRef<SimplePerson> ref = makeRoot();
  mgr->commit(false);
  {
    // Keeps the entity referenced through the undo, so the empty lock below can't be explained by
    // the entity having been freed.
    const StrongRef<Entity> held = ref.lock().getStrongRef();
    mgr->undo(nullptr);
    EXPECT_FALSE(ref.lock());
  }
  EXPECT_EQ(ref.getSegment(), segment);
  mgr->redo(nullptr);
  EXPECT_EQ(ref.lock().getTarget(), segment->rootEntity("root").target());

  // Now the removal itself is the transaction. Undoing it doesn't bring the reference back: it was
  // cleared for good, unlike after the undone creation above, where it kept its segment and worked
  // again after the redo.
  mgr->start(L"", L"", Change::eIdentified, L"", L"");
  segment->removeRoot("root");
  mgr->commit(false);
  mgr->undo(nullptr);
  EXPECT_EQ(ref.getSegment(), nullptr);
}

TEST_F(LockingPassiveRefTest, TheOwningThreadDeletesWhatAWorkerLetGoLast) {
  const std::function<void()> ways[] = {[] { Application::get()->tasks().executeAll(); },
                                        [&] { LockedStrongRefBase::waitForLockedDocument(document); },
                                        [&] { EXPECT_TRUE(document->close()); }};
  // Once the root is removed, the lock holds the last reference. The worker gives it up and is
  // joined, yet the entity is still counted, because deleting it is left to this thread. Each way
  // must then do so. The way that closes the document has to come last, since the rounds use its
  // segment.
  for (const auto& release : ways) {
    const LockingPassiveRef<SimplePerson> ref = makeRoot();
    LockedStrongRef<SimplePerson> locked = ref.lock();
    segment->removeRoot("root");
    std::thread([&] { locked.unlock(); }).join();
    EXPECT_EQ(segment->entities(), 1u);
    release();
    EXPECT_EQ(ref.getSegment(), nullptr);
  }
  Application::get()->tasks().executeAll();
}

// The entity must outlast the report, and then nothing keeps the document in memory.
TEST_F(LockingPassiveRefTest, ACloseReportsAnEntityThatAWorkerUnlocksMeanwhile) {
  LockedStrongRef<SimplePerson> locked = LockingPassiveRef<SimplePerson>(makeRoot()).lock();
  const Alerts alerts;
  std::wstring log;
  AppLogMgr::receiver([&](const AppLogMgr::Entry& entry) {
    log += entry.text;
    // Joining here makes the count drop to 0 in the middle of the report. The text logged
    // afterwards has to show that count, so the entity must still be readable.
    if (entry.text.starts_with(L"Could not find any referencing")) std::thread([&] { locked.unlock(); }).join();
  });
  EXPECT_TRUE(document->close());
  // The receiver refers to local variables, so it is removed before they go out of scope.
  AppLogMgr::receiver({});
  EXPECT_NE(log.find(L"Ref count: 0] "), log.npos) << ToHString(log);
}

TEST_F(LockingPassiveRefTest, EachWaiterCounts) {
  std::optional<LockedStrongRef<SimplePerson>> locked = LockingPassiveRef<SimplePerson>(makeRoot()).lock();
  std::atomic<int> woken = 0;
  const auto wait = [&] {
    LockedStrongRefBase::waitForLockedAsset(asset);
    ++woken;
  };
  // The loop below ends as soon as one thread waits; the other may come later. Both must return
  // after the reset, or a join would hang, and no waiter may remain counted.
  std::thread first(wait), second(wait);
  while (!LockedStrongRefBase::assetHasWaiters(asset)) std::this_thread::yield();
  EXPECT_EQ(woken, 0);
  locked.reset();
  first.join();
  second.join();
  EXPECT_FALSE(LockedStrongRefBase::assetHasWaiters(asset));
}

// An alert would be raised if a worker revived an entity. The sanitizers find the other faults.
TEST_F(LockingPassiveRefTest, WorkersCopyAndLockWhileEntitiesDieAndDocumentsClose) {
  // This thread assigns it while both workers copy it, with no lock in the test, so the class
  // itself has to guard these accesses.
  LockingPassiveRef<SimplePerson> shared;
  std::atomic<bool> ends = false;
  std::atomic<int> locks = 0;
  const auto work = [&] {
    while (!ends) {
      const LockingPassiveRef<SimplePerson> copy = shared;
      if (const auto locked = copy.lock()) locks += locked->age() == 30;
    }
  };
  std::thread first(work), second(work);
  // Goes on past 3000 rounds until the workers have locked a living person 100 times; otherwise
  // the test could pass without any overlap.
  for (int round = 0; round < 3000 || locks < 100; ++round) {
    shared = makeRoot();
    if (round % 64 == 0) std::this_thread::yield();
    segment->removeRoot("root");
  }
  const Alerts leaks;  // a worker may hold the entity until after the close
  for (int round = 0; round < 300; ++round) {
    Document* const closing = createDocument();
    Segment* const design = closing->asset(0u)->segment(SegmentType::eDesign);
    shared = makeRoot(design);
    LockedStrongRef<SimplePerson> locked = shared.lock();
    // In even rounds the lock alone keeps the entity when the close begins; in odd rounds the root
    // still holds it as well.
    if (round % 2 == 0) design->removeRoot("root");
    std::thread last([&] { locked.unlock(); });
    while (!closing->close()) std::this_thread::yield();
    last.join();
  }
  // The workers must end before the shared reference goes out of scope. The tasks then delete what
  // they let go last, so the count can reach 0.
  ends = true;
  first.join();
  second.join();
  Application::get()->tasks().executeAll();
  EXPECT_EQ(segment->entities(), 0u);
}
}
}
