// When backups are made, and what they hold.
#include "DataModel/AutoSave/AutoSaveInterruptTask.h"
#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/AutoSave/Impl/RecoveryList.h"
#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/Cloning/CloningContext.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/MemberSet/Samples/SimplePerson.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Transactions/Impl/Ownership.h"
#include "DataModel/Transactions/TransactionMgr.h"
#include "DataModel/Transactions/TransactionUtil.h"
#include "Platform/Base/Analytics.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/Tasks.h"
#include "Platform/Objects/InterfaceOf.h"
#include "Tests/DataModel/AutoSave/Backups.h"
#include "Tests/DataModel/entity/Node.h"
#include "Tests/FailingCall.h"
#include "Tests/Seeds.h"

#include <random>
#include <thread>

namespace Qv {
namespace {
using namespace std::chrono_literals;

// Lets each test answer the question whether a document may be backed up now. Without an answer
// set, the event passes untouched and the backup goes ahead.
class BackupTest : public BackupsTest {
protected:
  void queryAutoSavePermission(AutoSaveQueryPermissionEvent* event) override {
    if (m_onPermission) m_onPermission(event);
  }
  // Tests put lambdas here that hold references to their locals. It may be called on a thread
  // other than the UI thread.
  std::function<void(AutoSaveQueryPermissionEvent*)> m_onPermission;
};

TEST_F(BackupTest, ACopyIsListedUntilTheSaveOrClose) {
  Document* const document = savedDocument("a.design");
  EXPECT_FALSE(document->needsAutoSave());
  // The first round ends the copy by a save, the second by closing the document with its change
  // unsaved.
  for (const bool saves : {true, false}) {
    edit(document->activeAsset(), saves ? 2 : 3);
    backUp(document);
    EXPECT_EQ(takeEvents(), "started saved");
    EXPECT_EQ(contentsOfCopy(document), contents(document));
    // A backup is no save: the document still counts as changed by the user.
    EXPECT_TRUE(document->isDirty(false));
    // The path is asked for before the save or close, because afterwards the controller no longer
    // knows a copy.
    const std::wstring copy = controller().getAutoSavedFile(document);
    const AutoSavedFiles listed = controller().getAutoSavedFiles({});
    ASSERT_TRUE(listed.contains(copy));
    EXPECT_EQ(listed.at(copy).oriSourceFile(), document->path());
    if (saves)
      save(document);
    else
      document->close();
    EXPECT_FALSE(std::filesystem::exists(copy));
  }
}

TEST_F(BackupTest, ACopyHoldsNoUndoneChange) {
  Document* const document = savedDocument("a.design");
  Asset* const second = createAsset(document, L"B");
  edit(second, 1);
  save(document);
  // The saved age is 1. The edits lead to 2 and 3, each as an undo step of its own, so the two
  // undos below pass 2 and return to 1.
  for (const int age : {2, 3}) edit(second, age);
  backUp(document);
  for (const int age : {2, 1}) {  // the second undo leads back to what was saved
    document->transactionMgr()->undo(nullptr);
    backUp(document);
    EXPECT_EQ(contentsOfCopy(document)[L"B"]["Ann"], age);
  }
  document->transactionMgr()->start(L"", L"", Change::eIdentified, L"", L"");
  setAge(second, "Ann", 9);
  // A forced backup doesn't wait for the open transaction, so the copy holds the uncommitted 9.
  EXPECT_TRUE(controller().forceCrashRecoveryBackup(document));
  EXPECT_EQ(contentsOfCopy(document)[L"B"]["Ann"], 9);
  document->transactionMgr()->abort(false);
  // The abort has brought back age 1, and the copy with 9 has to be replaced although nothing was
  // committed.
  backUp(document);
  EXPECT_EQ(contentsOfCopy(document)[L"B"]["Ann"], 1);
}

TEST_F(BackupTest, AChangeCancelsTheReadingButALookDoesNot) {
  Document* const document = savedDocument("a.design");
  Asset* const asset = document->activeAsset();
  // So many persons keep the reading busy long enough for this thread to act in the middle of it.
  for (int i = 0; i < 20000; ++i) setAge(asset, std::to_string(i), 1);
  const PassiveRef<Entity> ann = asset->segment(SegmentType::eDesign)->rootEntity("Ann");
  // Returns as soon as the backup has borrowed data to read. It also returns if the backup is
  // already complete, since a fast one may slip through between two looks.
  const auto startReading = [&] {
    asset->markDirty(/*newRevision*/ true);
    controller().wakeUp();
    deliverUntil([&] { return AutoSaveGate::isAnythingLent() || !document->needsAutoSave(); });
  };

  startReading();
  // Making an owner out of the passive reference, reading through it and letting a selection
  // observe the entity are looks. None of them may stop the reading.
  const StrongRef<SimplePerson> owner(ann);
  EXPECT_EQ(owner->age(), 1);
  EXPECT_GE(owner->refCount(), 2);  // reading the reference has made it an owner
  struct : INonTxdEntityObserver {
  } selection;
  owner->subscribe(&selection);
  owner->unsubscribe(&selection);
  deliverUntil([&] { return !controller().isInAutoSavingProcess(); });
  EXPECT_EQ(takeEvents(), "started saved");

  // On a crowded machine the reading may be over before this thread runs again.
  std::string events;
  // Each round tries to catch a reading with a change, and the first cancellation ends the loop.
  // The new age differs each time, so that it is a real change.
  for (unsigned short age = 2; age < 20 && events.find("cancel") == std::string::npos; ++age) {
    startReading();
    owner->age(age);
    // The change has returned, so the reader must have given back all that it borrowed.
    EXPECT_FALSE(AutoSaveGate::isAnythingLent());
    while (controller().isInAutoSavingProcess()) std::this_thread::sleep_for(1ms);
    events = takeEvents();
    // Whether the reading was cancelled or was over before the change, the newest age is in no
    // copy yet.
    EXPECT_TRUE(document->needsAutoSave());
  }
  EXPECT_EQ(events, "started cancelStarted cancelFinished");
  deliverUntil([&] { return !document->needsAutoSave(); });  // this doesn't wait for the next sweep

  // A subscription that had to wait for another thread changes its observer when it begins. So the backup has to stop
  // reading first.
  using namespace EntityTests;
  const StrongRef<Watcher> watcher = Watcher::make(asset->segment(SegmentType::eDesign));
  Document* const part = createDocument();
  const StrongRef<Node> subject = Node::make(part->activeAsset()->segment(SegmentType::eDesign));
  // The thread has ended but still counts as the owner of the part. So the subscription in the
  // next line has to wait until the owner is reset.
  std::thread([&] { part->transactionMgr()->setOwningThread(); }).join();
  subject->subscribe(watcher.target());
  part->transactionMgr()->resetThreadId();
  startReading();
  // This runs the subscription that was put off, while the backup may be reading the watcher's
  // document.
  Application::get()->tasks().executeAll();
  EXPECT_FALSE(AutoSaveGate::isAnythingLent());
  EXPECT_TRUE(watcher->isObserving(subject.target()));
}

TEST_F(BackupTest, ObserversKeepTheirOrderThoughSelectionsEndMeanwhile) {
  using namespace EntityTests;
  Document* const document = savedDocument("a.design");
  Segment* const segment = document->activeAsset()->segment(SegmentType::eDesign);
  const StrongRef<Node> subject = Node::make(segment);
  segment->addRoot(subject, "subject");
  struct : INonTxdEntityObserver {
  } selections[3];
  // The selections subscribe before the watchers and so take the first three places. They aren't
  // saved with the document.
  for (auto& selection : selections) subject->subscribe(&selection);
  const StrongRef<Watcher> first = Watcher::make(segment);
  const StrongRef<Hooked> between = Hooked::make(segment);
  const StrongRef<Watcher> second = Watcher::make(segment);
  for (const StrongRef<Watcher>& watcher : {first, second}) subject->subscribe(watcher.target());
  segment->addRoot(first, "first");
  // This root lies between the two watchers, so its hook can remove the selections after one
  // watcher is saved and before the other is.
  segment->addRoot(between, "between");
  segment->addRoot(second, "second");
  // With the selections in front, the watchers have places 3 and 4. Once the selections are gone,
  // the second has place 1. If each were saved with its place of that moment, 3 and 1 would turn
  // their order round in the copy.
  Hooked::told = [&](const std::string& hook) {
    if (hook != "preSave") return;
    for (auto& selection : selections) subject->unsubscribe(&selection);
  };
  document->activeAsset()->markDirty(/*newRevision*/ true);
  EXPECT_TRUE(controller().forceCrashRecoveryBackup(document));
  // The hook refers to locals of this test, and opening the copy below must not run it.
  Hooked::told = {};
  EXPECT_FALSE(subject->hasEntityObserver(&selections[0]));

  Status status;
  Document* const copy = DocumentMgr::get()->open(controller().getAutoSavedFile(document), status, nullptr);
  // The observers can be asked for only after the copy's asset is completely loaded.
  copy->activeAsset()->fullyInitializeIfNeeded(status);
  std::vector<IEntityObserver*> observers;
  const Segment* const copied = copy->activeAsset()->segment(SegmentType::eDesign);
  copied->rootEntity("subject")->entityObservers(observers);
  ASSERT_EQ(observers.size(), 2u);
  EXPECT_EQ(interfaceOf<Entity>(observers[0]), copied->rootEntity("first"));
  copy->close();
}

TEST_F(BackupTest, WhatHoldsOneDocumentBackLetsTheOthersThrough) {
  Document* const document = savedDocument("a.design");
  TransactionMgr* const mgr = document->transactionMgr();
  // The thread is joined at once, but a document that it took stays its own until resetThreadId().
  const auto onOtherThread = [](const std::function<void()>& work) { std::thread(work).join(); };
  // Each case holds the document back and later releases it. The last member tells whether a
  // forced backup gets through while the hold lasts.
  const struct {
    const char* name;
    std::function<void()> hold, release;
    bool canBeForced;
  } cases[] = {
      {"disabled", [&] { controller().disable(document, false); },
       [&] {
         // Enabling one document must also work while all are disabled. The disabler for all ends
         // with this block, after the document is enabled.
         const AutoSaveDisabler all(nullptr);
         controller().enable(document);
       },
       true},
      {"global command", [&] { controller().disable(document, true); }, [&] { controller().enable(document); }, false},
      {"transaction", [&] { mgr->start(L"", L"", Change::eIdentified, L"", L""); }, [&] { mgr->commit(false); }, true},
      {"other thread", [&] { onOtherThread([&] { mgr->setOwningThread(); }); }, [&] { mgr->resetThreadId(); }, false},
      {"denied",
       [&] {
         m_onPermission = [&](AutoSaveQueryPermissionEvent* event) {
           if (event->document() == document) event->denyPermission();
         };
       },
       [&] { m_onPermission = {}; }, false},
      {"receiver that throws",
       [&] {
         m_onPermission = [&](AutoSaveQueryPermissionEvent* event) {
           if (event->document() == document) throw std::runtime_error("no answer");
         };
       },
       [&] { m_onPermission = {}; }, false},
      {"manual", [&] { document->needsManualAutoSave(true); }, [&] { document->needsManualAutoSave(false); }, true},
  };
  for (const auto& one : cases) {
    SCOPED_TRACE(one.name);
    edit(document->activeAsset(), 2);
    one.hold();
    sweep();
    EXPECT_TRUE(document->needsAutoSave());
    // Only a document that the application backs up by hand is announced as needing it. The other
    // cases pass without that event.
    EXPECT_EQ(takeEvents().find("needsSaving") != std::string::npos, document->needsManualAutoSave());
    EXPECT_EQ(controller().forceCrashRecoveryBackupAfterMainThreadCompletedSaves(document), one.canBeForced);
    one.release();
    // The forced backup may have stored the last edit already, so a new one gives the backup after
    // the release something to do.
    edit(document->activeAsset(), 3);
    backUp(document);
  }
}

TEST_F(BackupTest, WhatSomebodyIsAtWorkOnIsBackedUpSoonAfterThat) {
  Document* const document = savedDocument("a.design");
  TransactionMgr* const mgr = document->transactionMgr();
  // Each pair begins and ends some work that keeps the document, or all documents, from being
  // backed up.
  const std::pair<std::function<void()>, std::function<void()>> cases[] = {
      {[&] { controller().disable(document, false); }, [&] { controller().enable(document); }},
      {[&] { mgr->start(L"", L"", Change::eIdentified, L"", L""); }, [&] { mgr->commit(false); }},
      {[&] { std::thread([&] { mgr->setOwningThread(); }).join(); }, [&] { mgr->resetThreadId(); }},
      {[&] { controller().disable(nullptr, false); }, [&] { controller().enable(nullptr); }},
      {[&] { m_onPermission = [](AutoSaveQueryPermissionEvent* event) { event->denyPermission(); }; },
       [&] { m_onPermission = {}; }}};
  for (const auto& [begin, end] : cases) {
    SCOPED_TRACE(&begin - &cases[0].first);
    edit(document->activeAsset(), 2);
    begin();
    controller().wakeUp();
    // During this time the sweeps find the document busy.
    const auto sweepsEnd = std::chrono::steady_clock::now() + 50ms;
    deliverUntil([&] { return std::chrono::steady_clock::now() > sweepsEnd; });
    end();
    // Nothing wakes the controller here. The end of the work must be enough to bring the backup.
    deliverUntil([&] { return !document->needsAutoSave(); });
  }
}

// Each sweep finds the document busy, and the next one is minutes away.
TEST_F(BackupTest, WhoeverEditsAllTheTimeHasABackupInTheFirstRest) {
  Document* const document = savedDocument("a.design");
  controller().restTime(50ms);
  // The pauses of 2 ms are much shorter than the rest time of 50 ms, so the document is busy again
  // before a rest is complete. The backup has to come after the last request.
  for (int request = 0; request < 100; ++request) {
    {
      const AutoSaveDisabler busy(document);
      edit(document->activeAsset(), 2);
    }
    // One wake-up at the start is all, so later backups can't rely on another sweep being
    // requested.
    if (request == 0) controller().wakeUp();
    DelayedEventMgr::get()->fireEvents();
    std::this_thread::sleep_for(2ms);
  }
  deliverUntil([&] { return !document->needsAutoSave(); });
}

TEST_F(BackupTest, TheRestTimeIsNotForWorkers) {
  Document* const document = createDocument();
  edit(document->activeAsset(), 2);
  controller().restTime(1h);
  // The edit alone has started no rest, or this would be false for an hour.
  ASSERT_TRUE(controller().isAutoSaveAllowedFor(document));
  std::thread([&] { document->transactionMgr()->setOwningThread(); }).join();
  controller().wakeUp();
  const auto sweepsEnd = std::chrono::steady_clock::now() + 50ms;
  deliverUntil([&] { return std::chrono::steady_clock::now() > sweepsEnd; });
  document->transactionMgr()->resetThreadId();
  // If the worker's ownership counted as a disturbance that needs a rest, the backup would be an
  // hour away.
  deliverUntil([&] { return !document->needsAutoSave(); });
}

TEST_F(BackupTest, AWorkerDoesNotWaitForABackupOfItsOwnDocument) {
  Document* const document = savedDocument("a.design");
  std::thread([&] {
    document->transactionMgr()->setOwningThread();
    // The backup would need the document that this very thread holds, so waiting for it would
    // never end. The request has to come back with false.
    EXPECT_FALSE(controller().forceCrashRecoveryBackup(document));
  }).join();
  document->transactionMgr()->resetThreadId();
}

// When a worker takes and copies a document, this stops no backups of others. It stops backups of the same document
// only for a while, and so do documents that the UI thread opens and closes.
TEST_F(BackupTest, WorkKeepsNoDocumentFromItsBackup) {
  Document* const document = savedDocument("a.design");
  // A long reading gives the worker many chances to interrupt it.
  for (int i = 0; i < 20000; ++i) setAge(document->activeAsset(), std::to_string(i), 1);
  Document *const first = savedDocument("b.design"), *const second = savedDocument("c.design");
  EXPECT_TRUE(first->impl()->ownership()->connect(*second->impl()->ownership()));
  const PassiveRef<Entity> ann = first->activeAsset()->segment(SegmentType::eDesign)->rootEntity("Ann");
  // The worker repeats its part without a pause until the backup is made, while the UI thread does
  // its part between two deliveries of events.
  const struct {
    const char* name;
    std::function<void()> ofWorker, ofUIThread;
  } cases[] = {{"take", [&] { const TransactionUtil::TxnMgrThreadScope owner(first->transactionMgr()); }, [] {}},
               {"copy",
                [&] {
                  const TransactionUtil::TxnMgrThreadScope owner(first->transactionMgr());
                  CloningContext context;
                  EXPECT_TRUE(CloneManager::get()->copy({ann}, context));
                },
                [] {}},
               {"take the same",
                [&] {
                  { const TransactionUtil::TxnMgrThreadScope owner(document->transactionMgr()); }
                  std::this_thread::sleep_for(1ms);
                },
                [] {}},
               {"open and close", [] { std::this_thread::yield(); }, [] { createDocument()->close(); }}};
  for (const auto& [name, ofWorker, ofUIThread] : cases) {
    SCOPED_TRACE(name);
    // The document counts as changed without an edit, so each case starts with the same contents
    // to back up.
    document->activeAsset()->markDirty(/*newRevision*/ true);
    std::atomic<bool> isOver = false;
    std::thread worker([&] {
      while (!isOver) ofWorker();
    });
    controller().wakeUp();
    unsigned stopped = 0;
    deliverUntil([&] {
      ofUIThread();
      // The highest count is kept, because the document's own count can be back at 0 once its
      // backup is complete.
      stopped = std::max(stopped, document->impl()->backupMarks().stoppedReadings());
      return !document->needsAutoSave();
    });
    EXPECT_LT(stopped, 10u);  // three, and rarely one that begins just as the worker takes the document
    // The flag must be set before the join, since the worker loops until it sees it.
    isOver = true;
    worker.join();
  }
  CloneManager::clearTempCloneManagers();
}

TEST_F(BackupTest, ADocumentRestsAfterADisabler) {
  Document* const document = savedDocument("a.design");
  controller().restTime(1h);
  { const AutoSaveDisabler noAutoSave(document); }
  // A disabler that lived only for a moment is enough to start the rest.
  EXPECT_FALSE(controller().isAutoSaveAllowedFor(document));
  // The rest is measured against the present setting, so a shorter time takes effect at once for a
  // document that already rests.
  controller().restTime(0ms);
  EXPECT_TRUE(controller().isAutoSaveAllowedFor(document));

  // Switching the option off stops forced backups too. It is switched on again below, and the last
  // check shows that backups then work as before.
  AutoSaveOptionsGroup::get()->performCrashRecovery(false);
  EXPECT_FALSE(controller().isEnabled());
  EXPECT_FALSE(controller().forceCrashRecoveryBackup(document));
  AutoSaveOptionsGroup::get()->performCrashRecovery(true);
  EXPECT_TRUE(controller().forceCrashRecoveryBackup(document));
}

TEST_F(BackupTest, AReceiverCannotCloseTheDocumentOrWaitForItself) {
  Document* const document = savedDocument("a.design");
  edit(document->activeAsset(), 2);
  Alerts alerts;
  m_onPermission = [&](AutoSaveQueryPermissionEvent* event) {
    // The question may also come on the UI thread. The test is about the other one, on which
    // closing or waiting would block the backup itself.
    if (OS::platformIsUIThread()) return;
    // With the receiver emptied first, a question that arises from the calls below doesn't run
    // this function again.
    const auto self = std::exchange(m_onPermission, {});
    EXPECT_FALSE(event->document()->close());
    EXPECT_FALSE(controller().forceCrashRecoveryBackup(event->document()));
  };
  backUp(document);
  // The refused close gives one alert, while the refused backup gives none.
  EXPECT_EQ(alerts.take().size(), 1u);
}

TEST_F(BackupTest, AFailedWriteIsToldAndLeavesTheOlderCopy) {
  Document* const document = savedDocument("a.design");
  edit(document->activeAsset(), 2);
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(document));
  int reports = 0;
  Analytics::receiver([&](const std::wstring& name, const Analytics::Fields&) { reports += name == L"AutoSave"; });
  Alerts alerts;
  int before = 2;
  // Each round lets a later call fail, the first one in round 1, the second in round 2. The first
  // round in which nothing failed shows that the backup has no more calls to test.
  for (int call = 1, hasFailed = true; hasFailed; ++call) {
    SCOPED_TRACE(call);
    // The age names the round, 11 in the first and 12 in the second, so the copy tells which
    // backup wrote it.
    edit(document->activeAsset(), 10 + call);
    bool isBackedUp = false;
    {
      // The failure is limited to this block, so that the checks below can read the copy
      // undisturbed.
      const FailingCall failing(call);
      isBackedUp = controller().forceCrashRecoveryBackup(document);
      hasFailed = failing.hasFailed();
    }
    // Without a failed call the backup has to succeed. With one it may still succeed, if that call
    // wasn't essential.
    EXPECT_TRUE(isBackedUp || hasFailed);
    const int age = contentsOfCopy(document)[L"A"]["Ann"];
    // A document that still needs a backup must have the whole older copy. In round 1 that is age
    // 2, and later the age that the round before found.
    EXPECT_EQ(age, document->needsAutoSave() ? before : 10 + call);
    EXPECT_TRUE(!isBackedUp || age == 10 + call);
    EXPECT_TRUE(controller().getAutoSavedFiles({}).contains(controller().getAutoSavedFile(document)));
    EXPECT_EQ(document->impl()->backupMarks().stoppedReadings(), 0u);  // the UI thread won't wait for the next reading
    before = age;
  }
  // The receiver counts into a local variable, so it must go before the test ends.
  Analytics::receiver({});
  EXPECT_GT(reports, 0);
}

// A document whose copy is announced as unchanged becomes clean in a recovery.
TEST_F(BackupTest, ACopyWithAnUndoneChangeIsNeverAnnouncedAsUnchanged) {
  Document* const document = savedDocument("a.design");
  Alerts alerts;
  for (int call = 1, hasFailed = true; hasFailed; ++call) {
    SCOPED_TRACE(call);
    // Each round makes a copy with age 2, then an undo returns the document to the saved age 1.
    // The backup that may fail has to replace a copy that is now wrong.
    edit(document->activeAsset(), 2);
    ASSERT_TRUE(controller().forceCrashRecoveryBackup(document));
    document->transactionMgr()->undo();
    EXPECT_FALSE(document->isDirty(false));
    {
      const FailingCall failing(call);
      controller().forceCrashRecoveryBackup(document);
      hasFailed = failing.hasFailed();
    }
    // The entry beside the copy is what a recovery reads, so it is loaded from the file instead of
    // asking the controller.
    RecoveryList announced(controller().getAutoSavedFile(document) + L".entry");
    announced.load(recoveryFolder().string());
    ASSERT_EQ(announced.records().size(), 1u);
    const bool isOlder = contentsOfCopy(document)[L"A"]["Ann"] == 2;
    // A copy that still has age 2 must be announced with unsaved changes, or the undone edit would
    // pass as the saved state.
    EXPECT_TRUE(announced.records().begin()->second.hasUnsavedChanges() || !isOlder);
    // When nothing failed, the copy equals the saved document and has to be announced as
    // unchanged.
    EXPECT_TRUE(hasFailed || !announced.records().begin()->second.hasUnsavedChanges());
  }
}

TEST_F(BackupTest, ACleaningWithdrawsTheBackupThatIsBeingWritten) {
  // How far the writing has come at the cleaning depends on timing, so several rounds are made.
  for (int round = 0; round < 10; ++round) {
    Document* const document = savedDocument("a.design");
    edit(document->activeAsset(), 2);
    controller().wakeUp();
    deliverUntil([&] { return AutoSaveGate::isAnythingLent() || !document->needsAutoSave(); });
    deliverUntil([] { return !AutoSaveGate::isAnythingLent(); });  // the backup has read the document
    EXPECT_TRUE(controller().removeAllSavedFile());
    // No other backup can start from here on, so a copy found below could come only from the one
    // that was withdrawn.
    const AutoSaveDisabler noOther(nullptr);
    deliverUntil([] { return !controller().isInAutoSavingProcess(); });
    EXPECT_EQ(controller().getAutoSavedFile(document), L"");
    document->close();
  }
}

TEST_F(BackupTest, TheApplicationIsWarnedOnceOfACopyThatGetsOld) {
  struct Site : DocumentEventSite {
    // The texts are joined, so a second warning would show as a repeated text.
    void documentAutoSaveFailing(DocumentAutoSaveFailingEvent* event) override { texts += event->lastAutoSaveTime(); }
    std::wstring texts;
  } site;
  DocumentEventSource::get()->subscribe(&site);
  Document* const document = savedDocument("a.design");
  edit(document->activeAsset(), 2);
  ASSERT_TRUE(controller().forceCrashRecoveryBackup(document));
  // Sets the copy's time back by a little more than 90 minutes, as if no backup had been made
  // since.
  const auto makeOld = [&] {
    const std::filesystem::path copy = controller().getAutoSavedFile(document);
    last_write_time(copy, last_write_time(copy) - 90min - 1s);  // the clock of files may be ahead
  };
  makeOld();
  controller().restTime(200ms);
  {
    // The disabler ends before the wait, so the document has just to rest for 200 ms and then gets
    // its backup.
    const AutoSaveDisabler request(document);
    edit(document->activeAsset(), 4);
  }
  deliverUntil([&] { return !document->needsAutoSave(); });
  EXPECT_EQ(site.texts, L"");  // the document has only rested, so there is no warning
  controller().restTime(0ms);
  // The backup above has renewed the copy, so it must be made old again for the next case.
  makeOld();
  m_onPermission = [&](AutoSaveQueryPermissionEvent* event) {
    if (event->document() == document) event->denyPermission();
  };
  edit(document->activeAsset(), 5);
  for (int i = 0; i < 2; ++i) sweep();
  EXPECT_EQ(site.texts, L"");  // the application has refused the backup, so there is no warning
  m_onPermission = {};
  // This holds the backup back for the rest of the test, and neither a rest nor a refusal excuses
  // it now. So this time a warning is due.
  const AutoSaveDisabler noAutoSave(document);
  edit(document->activeAsset(), 3);
  deliverUntil([&] {
    controller().wakeUp();
    return !site.texts.empty();
  });
  // The copy is still old in this further sweep, but the warning has been given and must not come
  // again.
  sweep();
  EXPECT_EQ(site.texts, L"Last backup made 90 minutes ago");
  EXPECT_TRUE(controller().autoSaveFailingDocuments().contains(document));
  // The site is a local object, so it has to leave the event source before it goes.
  DocumentEventSource::get()->unsubscribe(&site);
}

TEST_F(BackupTest, TheInterruptTaskLetsOneDocumentGoFirst) {
  Document* const first = savedDocument("a.design");
  Document* const chosen = savedDocument("b.design");
  edit(first->activeAsset(), 2);
  edit(chosen->activeAsset(), 2);
  // Without a document the task has nothing to put first and reports false. With one it holds the
  // others back.
  for (Document* const document : {static_cast<Document*>(nullptr), chosen}) {
    Task* const task = new AutoSaveInterruptTask(document);
    EXPECT_EQ(task->execute(), document != nullptr);
    task->destroy();
  }
  // The others are enabled again when the chosen document has its copy. At that moment the first
  // one must still be waiting for its own.
  deliverUntil([&] { return controller().disabledDocuments().empty(); });
  EXPECT_FALSE(chosen->needsAutoSave());
  EXPECT_TRUE(first->needsAutoSave());
  deliverUntil([&] { return !first->needsAutoSave(); });
}

// Random edits, undos, looks, saves and closes beside backups that follow each other without a pause.
class RandomBackupTest : public BackupsTest {
protected:
  void run(unsigned seed);
  // Counts the compared copies, so that a run in which no backup was ever caught doesn't pass
  // unnoticed.
  int m_nChecked = 0;

private:
  // A document with a model of what it should contain. Each pair in the two histories holds the
  // contents before and after one transaction, in the order of the document's own undo and redo
  // steps.
  struct Edited {
    Document* document = nullptr;
    Contents now, saved;
    std::vector<std::pair<Contents, Contents>> done, undone;
  };

  // Gives a number from 0 to below - 1, so below must not be 0.
  unsigned next(unsigned below) { return static_cast<unsigned>(m_random() % below); }
  void change(Edited&);
  void transaction(Edited&);
  void replay(Edited&, bool undoing);
  void reopen(Edited&);
  void checkCopies();

  // The UI thread stands still, so the recorded state is the one that the backup reads.
  void documentAutoSaveStartedInBackground(AutoSaveEventBase* event) override {
    // The contents are noted when the backup starts and belong to the copy that the next saved
    // event reports.
    for (const Edited& edited : m_edited)
      if (edited.document == event->document()) m_expected = edited.now;
  }
  void documentAutoSavedInBackground(AutoSaveEvent* event) override {
    const std::filesystem::path kept = m_folder.path() / ("copy" + std::to_string(++m_nCopies) + ".design");
    std::error_code savedMeanwhile;
    // The hard link keeps this copy's contents under a name of its own when the next backup or a
    // save takes the original away. If the copy is already gone, there is nothing to compare.
    create_hard_link(controller().getAutoSavedFile(event->document()), kept, savedMeanwhile);
    // This runs beside the UI thread, which takes the same map in checkCopies().
    const std::lock_guard lock(m_mutex);
    if (!savedMeanwhile) m_copies.emplace(kept.wstring(), m_expected);
  }

  std::mt19937 m_random;
  Edited m_edited[2];
  int m_value = 1;
  Contents m_expected;
  int m_nCopies = 0;
  std::map<std::wstring, Contents> m_copies;
};

// Makes one random change and the same one in the model, which must agree at every moment, because
// a backup may start right after this.
void RandomBackupTest::change(Edited& edited) {
  Document* const document = edited.document;
  Asset* asset = document->asset(next(document->assets()));
  const std::string name = "P" + std::to_string(next(3));
  // Of eight numbers, 0 fills an asset with a hundred persons, 1 switches the active asset, 2
  // removes a person, and the other five set an age.
  switch (next(8)) {
    case 0:
      // At most four assets exist. Beyond that the hundred persons go into the asset chosen above.
      if (document->assets() < 4) asset = createAsset(document, L"N" + std::to_wstring(++m_value));
      for (int i = 0; i < 100; ++i) setAge(asset, std::to_string(i), edited.now[asset->name()][std::to_string(i)] = 1);
      break;
    // The active asset is not part of the compared contents, so the model stays as it is.
    case 1: document->activeAsset(asset); return document->markDirty(/*newVersion*/ true);
    case 2:
      // The person may not exist yet, so it is made first and there is always something to remove.
      setAge(asset, name, 1);
      asset->segment(SegmentType::eDesign)->removeRoot(name);
      edited.now[asset->name()].erase(name);
      break;
    default: setAge(asset, name, edited.now[asset->name()][name] = ++m_value % 60000);
  }
  // A clean asset has to be marked, or its change would be missed. One that is dirty already is
  // marked again only half of the time, so that both ways are tried.
  if (!asset->isDirty(false) || next(2) == 0) asset->markDirty(/*newRevision*/ true);
}

void RandomBackupTest::transaction(Edited& edited) {
  Status status;
  // After a reopening the active asset may not be loaded completely yet.
  edited.document->activeAsset()->fullyInitializeIfNeeded(status);
  const Contents before = edited.now;
  const unsigned assets = edited.document->assets();
  TransactionMgr* const mgr = edited.document->transactionMgr();
  mgr->start(L"", L"", Change::eIdentified, L"", L"");
  for (unsigned n = 1 + next(2); n > 0; --n) {
    change(edited);
    // Events are delivered in the middle of the transaction, so that a backup can meet it half
    // done.
    if (next(4) == 0) DelayedEventMgr::get()->fireEvents();
    if (next(16) == 0) controller().forceCrashRecoveryBackup(edited.document);
  }
  // A transaction that has added an asset is committed in any case. Only others are sometimes
  // aborted, and then the model returns to the contents before them.
  if (next(4) == 0 && edited.document->assets() == assets) {
    mgr->abort(false);
    edited.now = before;
  } else {
    mgr->commit(false);
    edited.done.emplace_back(before, edited.now);
    // A new commit ends what could be redone, in the document as in the model.
    edited.undone.clear();
  }
}

void RandomBackupTest::replay(Edited& edited, bool undoing) {
  auto& from = undoing ? edited.done : edited.undone;
  if (from.empty()) return;
  if (undoing)
    edited.document->transactionMgr()->undo(nullptr);
  else
    edited.document->transactionMgr()->redo(nullptr);
  // For a pair (A, B) an undo leads to A and a redo to B. The pair then moves to the other
  // history, where the next call in the opposite direction finds it.
  edited.now = undoing ? from.back().first : from.back().second;
  (undoing ? edited.undone : edited.done).push_back(from.back());
  // This comes last, because the lines above still read the pair.
  from.pop_back();
}

void RandomBackupTest::reopen(Edited& edited) {
  const std::wstring path = edited.document->path();
  ASSERT_TRUE(edited.document->close());
  Status status;
  // What wasn't saved is lost with the close, so the saved contents become the present ones. Both
  // histories start empty, as the reopened document has nothing to undo.
  edited = {DocumentMgr::get()->open(path, status, nullptr), edited.saved, edited.saved, {}, {}};
  ASSERT_TRUE(edited.document) << status.toString();
}

void RandomBackupTest::checkCopies() {
  std::unique_lock lock(m_mutex);
  // The map is taken out under the lock and read without it, so a backup that ends meanwhile
  // needn't wait until all files are compared.
  const std::map<std::wstring, Contents> copies = std::exchange(m_copies, {});
  lock.unlock();
  for (const auto& [path, expected] : copies) {
    EXPECT_EQ(contentsOfFile(path), expected);
    std::filesystem::remove(path);
    ++m_nChecked;
  }
}

void RandomBackupTest::run(unsigned seed) {
  // The seed fixes the choices but not the timing of the threads, so a failure may need several
  // runs to appear again.
  m_random.seed(seed);
  for (int i = 0; i < 2; ++i) {
    Document* const document = savedDocument(std::to_string(seed) + "-" + std::to_string(i) + ".design");
    m_edited[i] = {document, contents(document), contents(document), {}, {}};
  }
  // The loop ends at the first failure, since later steps would only report its consequences.
  for (int step = 0; step < 150 && !HasFailure(); ++step) {
    controller().wakeUp();
    DelayedEventMgr::get()->fireEvents();
    // Two thirds of the pauses are below 0.1 ms and the others below 4 ms, so the next step meets
    // a backup at different stages.
    std::this_thread::sleep_for(std::chrono::microseconds(next(3) == 0 ? next(4000) : next(100)));
    Edited& edited = m_edited[next(2)];
    // Of twenty numbers, 0 to 7 make a transaction, 8 to 10 undo, 11 and 12 redo, 13 to 15 look,
    // 16 saves and 17 reopens. With 18 and 19 the step is only a pause.
    const unsigned choice = next(20);
    if (choice < 8) {
      transaction(edited);
    } else if (choice < 13) {
      replay(edited, /*undoing*/ choice < 11);
    } else if (choice < 16) {
      // The look also checks the model itself, so a wrong copy can be told from a wrong model.
      EXPECT_EQ(contents(edited.document), edited.now);
    } else if (choice == 16 && edited.document->isDirty(false)) {
      save(edited.document);
      edited.saved = edited.now;
      EXPECT_EQ(controller().getAutoSavedFile(edited.document), L"");
    } else if (choice == 17) {
      reopen(edited);
    }
  }
  for (Edited& edited : m_edited) {
    bringBackupUpToDate(edited.document);
    // A document without unsaved changes may have no copy, and then there is nothing to compare.
    if (!controller().getAutoSavedFile(edited.document).empty()) {
      EXPECT_EQ(contentsOfCopy(edited.document), edited.now);
    }
  }
  // The pointer is cleared before the close, so the list never holds a document that is closed.
  for (Edited& edited : m_edited) std::exchange(edited.document, nullptr)->close();
  // The kept links outlive the documents, so the last copies can be compared after both are
  // closed.
  checkCopies();
  for (const auto& file : std::filesystem::directory_iterator(recoveryFolder()))
    EXPECT_NE(file.path().extension(), ".backup");
}

TEST_F(RandomBackupTest, EachCopyIsTheDocumentAsItWasWhenItsBackupBegan) {
  for (unsigned seed = firstSeed(); seed < firstSeed() + seeds(8); ++seed) {
    SCOPED_TRACE(seed);
    run(seed);
    ASSERT_FALSE(HasFailure());  // a failure on another thread doesn't name the seed, but this one does
  }
  EXPECT_GT(m_nChecked, 0);
}
}
}
