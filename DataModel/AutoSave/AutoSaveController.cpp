// The controller's life cycle, and the ways to hold backups off. AutoSaveControllerFiles.cpp deals with the copies and
// their lists.
#include "DataModel/AutoSave/AutoSaveController.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/AutoSave/AutoSaveEvents.h"
#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/AutoSave/AutoSaveWorkflowTracker.h"
#include "DataModel/AutoSave/Impl/AutoSaveSweep.h"
#include "DataModel/AutoSave/Impl/AutoSaveTask.h"
#include "DataModel/AutoSave/Impl/AvailableCopies.h"
#include "DataModel/AutoSave/Impl/OwnCopies.h"
#include "DataModel/AutoSave/Impl/RecoveryPlan.h"
#include "DataModel/AutoSave/Impl/RecoveryScan.h"
#include "DataModel/Blob/Impl/CleanUps.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/Occupation.h"
#include "DataModel/Document/Impl/Writing/SaveContext.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Application.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/UnitTest.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Objects/Operations.h"

#include <boost/filesystem/operations.hpp>
#include <cstdlib>
#include <ctime>

namespace Qv {
namespace {
// Constant initialisation means that static initialisers in other files can set this early without
// its being overwritten later.
constinit std::atomic<bool> s_bDisabledInServiceContext = false;

bool refuseForcedBackup(const char* reason) {
  AppLogMgr::appLog(AppLogMgr::eTrace, reason);
  return false;
}

// Empty when the file doesn't exist.
std::optional<std::wstring> ageOfBackup(const std::wstring& recoveryPath) {
  boost::system::error_code error;
  const std::time_t written = boost::filesystem::last_write_time(recoveryPath, error);
  // Any other error, such as denied access, also ends here and counts as no backup.
  if (error) return std::nullopt;
  // The difference is in seconds and the cast drops the fraction, so a copy written 150 seconds
  // ago is reported as 2 minutes old.
  return formatText(
      StringTable::getLocalizedString("QvDataModel", "LastAutoSaveTime", "Last backup made %1% minutes ago"),
      static_cast<long>(std::difftime(std::time(nullptr), written) / 60));
}
}

// ---- Life cycle ----

// The controller is never destroyed, since documents may close at any time until the process ends. It starts only after
// its construction, because the receivers of the first events call get().
AutoSaveController* AutoSaveController::get() {
  static auto* const controller = new AutoSaveController;
  // The first read is a cheap test, and exchange() then lets just one thread call start(). The
  // flag is already set while start() runs, so a nested get() returns instead of starting again.
  // Other threads may also receive the controller before start() has finished. While the service
  // context disables it, the controller is returned unstarted, and a later get() can still start
  // it.
  if (!controller->m_bStarted && !s_bDisabledInServiceContext && !controller->m_bStarted.exchange(true))
    controller->start();
  return controller;
}

// The switch keeps get() from starting the controller and makes isAutoSavePossible() return false.
// It doesn't stop a controller that has already started.
void AutoSaveController::setDisabledInServiceContext(bool disabled) { s_bDisabledInServiceContext = disabled; }

// OwnCopies is built on the entries and the scan on the available copies, so these two members
// have to be declared before their users.
AutoSaveController::AutoSaveController()
    : m_pOwnEntries(new OwnEntries),
      m_pOwnCopies(new OwnCopies(*m_pOwnEntries)),
      m_pAvailableCopies(new AvailableCopies),
      m_pTask(new AutoSaveTask(*this)),
      m_pScan(new RecoveryScan(*this, *m_pAvailableCopies)) {
  // A host may not run the start-up hooks, which would do this.
  if (ZRTUtil::isZRTContext()) setDisabledInServiceContext(true);
}

// Defaulted here, where the Impl headers make the types of the members complete.
AutoSaveController::~AutoSaveController() = default;

// This can run twice, at the end of a thread and again through atexit(), so shutdown() has to bear
// repeated calls.
void AutoSaveController::shutdownAtExit() {
  AutoSaveController* const controller = get();
  QV_CHECK(!controller->m_pTask->isRunning(), L"This means we didn't call AutoSaveController::shutdown earlier!");
  controller->shutdown();
}

// Ends the auto-save thread when the calling thread ends. That is before exit() destroys static objects, which a backup
// needs, such as the member sets of classes. shutdownAtExit() alone might be called too late for that.
void AutoSaveController::shutdownWithThisThread() {
  // The object is created when a thread first calls this function, and further calls on that
  // thread add nothing. It has to be called on the thread whose end should stop the backups.
  struct AtThreadsEnd {
    ~AtThreadsEnd() { shutdownAtExit(); }
  };
  static thread_local const AtThreadsEnd atThreadsEnd;
}

void AutoSaveController::start() {
  std::atexit(shutdownAtExit);  // needed when another thread than the UI thread calls exit()
  DocumentEventSource::get()->subscribe(this);
  AutoSaveWorkflowTracker::get();
  // Applies the stored option in the same way as a later switch. It relies on m_bStarted being set
  // by get(), because crashRecoverySwitched() returns at once without it. With the option on,
  // enable() can start the task from here.
  crashRecoverySwitched(AutoSaveOptionsGroup::get()->performCrashRecovery());
  m_pScan->start();
  // This comes before the clean-up: it lists announced copies, so that the clean-up keeps their context folders.
  readAutoSavedFile(/*notify*/ false);
  runBeside("AutoSaveController::_AutoSaveCleanCRFolderTask", [folder = RecoveryFolder()] { folder.cleanUp(); });
}

// Runs the work on a thread of its own, which shutdown() waits for. False means that the work is
// dropped, because the controller hasn't started or is already shutting down.
bool AutoSaveController::runBeside(const std::string& threadName, std::function<void()> work) {
  const std::lock_guard lock(m_lock);
  // shutdown() sets its flag under the same lock, so no thread can join the list after shutdown()
  // has taken it.
  if (m_bShutDown || !m_bStarted) return false;
  // Drops the threads that have finished, so that the list doesn't grow until shutdown. The
  // destructor of a future from std::async waits for its thread, so erasing an unfinished one
  // would block here with the lock held. For the same reason the new future has to be stored:
  // discarded, it would make the caller wait for the work.
  std::erase_if(m_sideThreads, [](const auto& thread) {
    return thread.wait_for(std::chrono::seconds(0)) == std::future_status::ready;
  });
  m_sideThreads.push_back(std::async(std::launch::async, OS::runNamedThread, threadName, std::move(work)));
  return true;
}

void AutoSaveController::shutdown() {
  if (!QV_CHECK(!AutoSaveGate::isBackupThread())) return;  // the thread would wait for itself
  std::unique_lock lock(m_lock);
  m_bShutDown = true;
  // The list is taken out and the lock released before the waiting starts, since a side thread may
  // need m_lock to finish. A second call finds an empty list.
  const std::vector<std::future<void>> sideThreads = std::exchange(m_sideThreads, {});
  lock.unlock();
  CleanUps::get().finish();
  // The task stops before the side threads are awaited, because the one from interruptFor() may
  // still be inside sweepAfter() of this task.
  m_pTask->stop();
  stopRecoveryScanThread();
  for (const std::future<void>& thread : sideThreads) thread.wait();
  // Comes last, when the task, the scan and the side threads have ended and can't change the
  // entries any more.
  m_pOwnEntries->write();
}

void AutoSaveController::stopRecoveryScanThread() { m_pScan->stop(); }
void AutoSaveController::setRecoverySaveScanTime(long seconds) { m_pScan->scanTime(seconds); }

// Looks only at settings and modes of the whole application. Temporary holds and the permission
// for a single document are checked separately, as in
// forceCrashRecoveryBackupAfterMainThreadCompletedSaves().
bool AutoSaveController::isAutoSavePossible() {
  return !s_bDisabledInServiceContext && PersistenceOptionGroup::binaryPersistence() &&
         MultiThreadOptionGroup::multiThreadSave() && !SafeMode::enabled() && isAutoSaveCrashRecoveryEnabled();
}

bool AutoSaveController::isAutoSaveCrashRecoveryEnabled() {
  const AutoSaveOptionsGroup* const options = AutoSaveOptionsGroup::get();
  if (!options->performCrashRecovery()) return false;
  // During tests the general option isn't enough; the one for tests must be on as well.
  if (Test::TestMgr::testing() && !options->crashRecoveryDuringTests()) return false;
  return !Utility::openAsLatestEnabled() || Utility::openCrashRecoveryWithRGEnabled();
}

void AutoSaveController::messageReceived(AutoSaveOptionEvent* message) { m_pTask->receive(*message); }

// ---- Documents ----

void AutoSaveController::documentDirtyFlagChanging(DocumentChangeEvent* event) {
  AutoSaveWorkflowTracker::get()->noteUnsavedWork(event->document()->lineageId());
}

void AutoSaveController::documentCloses(const Document* document) {
  m_pTask->forget(document);
  // A forced backup is aimed at the top-level document, so when a part of it closes, the context
  // has to be forgotten too.
  if (const Document* const context = document->contextDocumentForRWOpen(); context && m_pTask->isForced())
    m_pTask->forget(context);
}

// Forgets the document's address everywhere, since a new document may get the same one.
void AutoSaveController::documentIsGone(Document* document) {
  m_pTask->forget(document);
  // The copy is kept after a remote termination or when saved files are to be kept. This comes
  // before OwnCopies forgets the document, as the copy is looked up by it.
  if (!remoteTermination() && !keepsSavedFiles()) dropSavedFile(document);
  m_pOwnCopies->forget(document);
  // start() is where the tracker is first fetched, so a controller that never started has nothing
  // to forget there.
  if (m_bStarted) AutoSaveWorkflowTracker::get()->forget(document);
  // Any new container with documents as keys needs an erase here as well. Otherwise a new document
  // could begin with, say, the failure count of an old one.
  const std::lock_guard lock(m_lock);
  m_disabledDocs.erase(document);
  m_reenabledDocs.erase(document);
  m_failingDocRecords.erase(document);
  m_autoSaveCancelledDocs.erase(document);
  m_autoSaveFailingDocs.erase(document);
  m_autoSaveFailingEventDocs.erase(document);
}

// ---- Holding backups off ----

// The count is raised before a running backup is stopped, so that no new backup begins in between.
void AutoSaveController::disable(Document* document, bool globalCommand) {
  {
    const std::lock_guard lock(m_lock);
    if (document) {
      m_reenabledDocs.try_emplace(document);  // reserves the entry, so that enable() can't run out of memory
      Disabled& record = m_disabledDocs[document];
      // The flag stays set until the count is back at zero, even if the global command ends before
      // the other holders do.
      record.globalCommand |= globalCommand;
      ++record.count;
    } else {
      ++m_nDisableCount;
    }
  }
  // Called without the lock, since stopping a backup may involve code that takes m_lock itself.
  cancelAutoSave(document);
}

void AutoSaveController::enable(Document* document) {
  std::unique_lock lock(m_lock);
  if (document) {
    const auto found = m_disabledDocs.find(document);
    // Holds are counted: after two calls of disable(), the first enable() lowers the count to 1
    // and returns, and only the second goes on. A call without a matching disable() is ignored.
    if (found == m_disabledDocs.end() || --found->second.count != 0) return;
    m_disabledDocs.erase(found);
    // From now on the rest time runs, during which isAutoSaveAllowedFor() still refuses the
    // document.
    m_reenabledDocs[document] = std::chrono::steady_clock::now();
    return;
  }
  // A count of 0 stays 0 instead of wrapping round, and only the step from 1 to 0 goes on.
  if (m_nDisableCount == 0 || --m_nDisableCount != 0) return;
  // With the count at zero, the switched-off option has no hold left either. If the flag stayed
  // set, a later switch-on would try to release a hold that no longer exists.
  m_bSwitchedOff = false;
  lock.unlock();
  if (m_bStarted) m_pTask->start();
}

void AutoSaveController::crashRecoverySwitched(bool on) {
  std::unique_lock lock(m_lock);
  // Only a real change gets through, which keeps the count balanced. When the option is switched
  // off twice, the first exchange returns false and leads to disable(); the second returns true,
  // which equals !on, and ends here.
  if (!m_bStarted || std::exchange(m_bSwitchedOff, !on) == !on) return;
  // enable() and disable() take m_lock themselves, so it must be free by then.
  lock.unlock();
  if (on)
    enable(nullptr);
  else
    disable(nullptr, /*globalCommand*/ false);
}

bool AutoSaveController::isGlobalCommandRunning(const Document* document) const {
  const std::lock_guard lock(m_lock);
  const auto found = m_disabledDocs.find(document);
  return found != m_disabledDocs.end() && found->second.globalCommand;
}

std::vector<Document*> AutoSaveController::disabledDocuments() const {
  const std::lock_guard lock(m_lock);
  std::vector<Document*> documents;
  for (const auto& [document, record] : m_disabledDocs) documents.push_back(const_cast<Document*>(document));
  // Sorted by address, so that the result doesn't depend on the order of the map.
  std::sort(documents.begin(), documents.end());
  return documents;
}

bool AutoSaveController::isAutoSaveAllowedFor(const Document* document) const {
  const std::lock_guard lock(m_lock);
  // This has to be asked first, because a disabled document may also have an entry in
  // m_reenabledDocs: the one reserved by disable(), or an old time. After the release the rest
  // time decides. With 5 seconds of rest, a document enabled 3 seconds ago is still refused.
  if (m_disabledDocs.contains(document)) return false;
  const auto reenabled = m_reenabledDocs.find(document);
  return reenabled == m_reenabledDocs.end() ||
         std::chrono::steady_clock::now() - reenabled->second >= m_restTime.load();
}

std::chrono::milliseconds AutoSaveController::lookPause() const {
  constexpr std::chrono::milliseconds shortest(100);  // the pause has a minimum, since tests set the rest time to zero
  return std::max(m_restTime.load(), shortest);
}

// Returns the end of the rest if that lies ahead, and otherwise a time one pause from now. With a
// rest time of 5 seconds, a document enabled 2 seconds ago is due in 3 seconds, and one enabled 9
// seconds ago in 5. A disabled document has no known end, so it is looked at again after each
// pause.
AutoSaveController::SteadyTime AutoSaveController::nextLookAt(const Document* document) const {
  const SteadyTime now = std::chrono::steady_clock::now();
  const std::lock_guard lock(m_lock);
  const auto reenabled = m_reenabledDocs.find(document);
  const SteadyTime restEnd = m_disabledDocs.contains(document) || reenabled == m_reenabledDocs.end()
                                 ? now
                                 : reenabled->second + m_restTime.load();
  return restEnd > now ? restEnd : now + lookPause();
}

// If a receiver throws, this counts as "permission denied".
bool AutoSaveController::hasAutoSavePermission(Document* document) {
  AutoSaveQueryPermissionEvent event(document, Event::eNone);
  // The answer is read right after firing, so the receivers must have run by then, even when this
  // isn't the UI thread.
  event.immediateFiringOnNonUIThread(true);
  const bool isAnswered = runLogged("A receiver of queryAutoSavePermission",
                                    [&] { AutoSaveEventSource::get()->fireQueryAutoSavePermission(&event); });
  return isAnswered && !event.isPermissionDenied();
}

void AutoSaveController::cancelAutoSaveFor(const Entity* entity) {
  if (const Asset* const asset = entity->asset()) cancelAutoSave(asset->document());
}

void AutoSaveController::addAutoSaveCancelled(Status& status) {
  status.addError(StringTable::getLocalizedString("QvDataModel", "docSaveCancelled", "Document save was canceled ..."),
                  "DocSaveCancel");
}

// True tells the writer to stop, with the error already in `status`. Ordinary saves and calls
// without a context are never stopped here.
bool AutoSaveController::checkAutoSaveCancelled(const SaveContext* context, Status& status) {
  if (!isCancellingAutoSave() || !context || !context->isAutoSaving()) return false;
  addAutoSaveCancelled(status);
  return true;
}

// ---- Backups ----

bool AutoSaveController::forceCrashRecoveryBackup(Document* document) {
  // Documents that need a manual save are left to the receivers of the event. True then means only
  // that the event was fired, not that a copy exists.
  if (!document->needsManualAutoSave()) return forceCrashRecoveryBackupAfterMainThreadCompletedSaves(document);
  AutoSaveEvent event(document->path(), document, /*uploadToCloud*/ false, Event::eAfter);
  AutoSaveEventSource::get()->fireDocumentNeedsSaving(&event);
  return true;
}

bool AutoSaveController::forceCrashRecoveryBackupAfterMainThreadCompletedSaves(Document* document) {
  // The checks go from the whole application down to this document. The permission comes last,
  // since asking for it runs the code of the receivers.
  if (!isAutoSavePossible()) return refuseForcedBackup("Autosave option is currently disabled");
  if (!isEnabled()) return refuseForcedBackup("Autosave is temporarily disabled for all documents");
  if (Occupation::isHandedOver(document))
    return refuseForcedBackup("The document belongs to another thread than the UI thread");
  if (!hasAutoSavePermission(document)) return refuseForcedBackup("Autosave is denied for this document");
  return m_pTask->force(AutoSaveSweep::topLevelOf(document));
}

// Holds back the backups of all other documents until this document has had its rest time and its backup.
void AutoSaveController::interruptFor(const Document* document) {
  // The hold begins here, before the thread does. It is shared because std::function needs a
  // callable that can be copied, and all copies then refer to one hold. If runBeside() refuses the
  // work, the hold ends when this method returns.
  auto othersHeldBack = std::make_shared<AutoSaveDisablerExcept>(document);
  runBeside("AutoSaveInterruptTask::onExecute", [this, othersHeldBack]() mutable {
    m_pTask->sweepAfter(m_restTime);
    // Gives up the thread's share as soon as the sweep is over, not when the callable happens to
    // be destroyed.
    othersHeldBack.reset();
  });
}

void AutoSaveController::wakeUp() { m_pTask->wakeUp(); }
Document* AutoSaveController::documentBeingAutoSaved() const { return m_pTask->topLevelDocument(); }
bool AutoSaveController::forcedCrashRecovery() const { return m_pTask->isForced(); }
bool AutoSaveController::isInAutoSavingProcess() const { return m_pTask->isWriting(); }

bool AutoSaveController::isMainThreadWaitingForAutoSave() const {
  return AutoSaveGate::isUIThreadWaiting() || m_pTask->isForced();
}

// ---- Documents whose backups don't complete ----

// Warns the application at once when there is an older copy. Without one, it warns after three intervals.
void AutoSaveController::noteAutoSaveFailing(Document* document) {
  const SteadyTime now = std::chrono::steady_clock::now();
  // The option is in minutes, so 60 turns it into seconds and 3 stands for the three intervals: 10
  // minutes give a patience of 1800 seconds.
  const std::chrono::duration<double> patience(AutoSaveOptionsGroup::get()->crashRecoveryTime() * 60 * 3);
  std::unique_lock lock(m_lock);
  // An existing record is left as it is, so `since` keeps the time of the first failure and not of
  // the latest.
  const auto [record, isFirst] = m_failingDocRecords.try_emplace(document, Failure{now});
  ++record->second.count;
  // Happens only at the first failure. After removeAutoSaveCancelledDoc(), further failures don't
  // add the document again until forgetFailures() has erased its record.
  if (isFirst) m_autoSaveCancelledDocs.insert(document);
  const bool failsForLong = !isFirst && now - record->second.since > patience;
  if (failsForLong) {
    // Restarts the period, so the next report of a long failure needs another three intervals.
    record->second.since = now;
    m_autoSaveFailingDocs.insert(document);
  }
  // Released because ageOfBackup() reads from the disk, which shouldn't hold up other threads.
  lock.unlock();

  // A long failure gives an empty text, which still counts as a warning. Otherwise the age of an
  // older copy is the text, and without such a copy there is no value and no warning yet.
  const std::optional<std::wstring> warning = failsForLong ? std::wstring() : ageOfBackup(getAutoSavedFile(document));
  if (!warning) return;
  lock.lock();
  // The insertion fails while an earlier warning is still unhandled, so a document has at most one
  // pending until autoSaveFailingEventHandled() is called.
  if (!m_autoSaveFailingEventDocs.insert(document).second) return;
  m_autoSaveFailingDocs.insert(document);
  // Receivers may call back into the controller, for example autoSaveFailingEventHandled(), which
  // takes the same lock.
  lock.unlock();
  DocumentAutoSaveFailingEvent event(document, *warning, Event::eNone);
  DocumentEventSource::get()->fireDocumentAutoSaveFailing(&event);
}

unsigned AutoSaveController::failures(const Document* document) const {
  const std::lock_guard lock(m_lock);
  const auto found = m_failingDocRecords.find(document);
  return found == m_failingDocRecords.end() ? 0 : found->second.count;
}

// Erases the time along with the count, so the next failure is treated as a first one again.
void AutoSaveController::forgetFailures(const Document* document) {
  const std::lock_guard lock(m_lock);
  m_failingDocRecords.erase(document);
}

bool AutoSaveController::isAutoSaveCancelled(Document* document) const {
  const std::lock_guard lock(m_lock);
  return m_autoSaveCancelledDocs.contains(document);
}

void AutoSaveController::removeAutoSaveCancelledDoc(Document* document) {
  const std::lock_guard lock(m_lock);
  m_autoSaveCancelledDocs.erase(document);
}

// Returns a copy, so that the caller can go through it without the lock while other threads change
// the set. It doesn't keep the documents alive.
std::unordered_set<Document*> AutoSaveController::autoSaveFailingDocuments() const {
  const std::lock_guard lock(m_lock);
  return m_autoSaveFailingDocs;
}

void AutoSaveController::removeAutoSaveFailingDoc(Document* document) {
  const std::lock_guard lock(m_lock);
  m_autoSaveFailingDocs.erase(document);
}

// After this, a further failure can fire the event again, if there is an older copy or the
// patience has run out.
void AutoSaveController::autoSaveFailingEventHandled(Document* document) {
  const std::lock_guard lock(m_lock);
  m_autoSaveFailingEventDocs.erase(document);
}
}
