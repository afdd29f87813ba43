#include "DataModel/AutoSave/Impl/AutoSaveTask.h"

#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/AutoSaveEvents.h"
#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/AutoSave/Impl/AutoSaveSweep.h"
#include "DataModel/AutoSave/Impl/Backup.h"
#include "DataModel/AutoSave/Impl/OwnCopies.h"
#include "DataModel/AutoSave/Impl/PostponedDocuments.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/CatchInto.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/UnitTest.h"
#include "Platform/Objects/Operations.h"

#include <algorithm>

namespace Qv {
namespace {
using namespace std::chrono_literals;
constexpr const wchar_t* optionsSaveMessage = L"Options.Save";
constexpr const wchar_t* meetingMessage = L"AutoSave.Meet";
constexpr std::chrono::milliseconds shortestWait = 100ms;
// The shortest time between two writes of the list; after a long write, ten times its length.
constexpr std::chrono::milliseconds listInterval = 250ms;
constexpr std::chrono::hours longestWait{24};
// When so many backups of a document in a row have been stopped, everybody waits for the next one.
constexpr unsigned mostStopped = 3;

// Returns whole seconds. The options file may hold any number, or none.
std::chrono::milliseconds waitOf(double minutes) {
  if (!(minutes * 60 >= 1)) return shortestWait;
  return std::chrono::seconds(static_cast<long>(std::min<double>(minutes * 60, longestWait / 1s)));
}

void traceTask(const std::string& text) { AppLogMgr::appLog(AppLogMgr::eTrace, text); }
}

AutoSaveTask::AutoSaveTask(AutoSaveController& controller)
    : m_controller(controller), m_pPostponed(new PostponedDocuments(controller)) {}

AutoSaveTask::~AutoSaveTask() = default;

void AutoSaveTask::start() {
  if (m_bStarted || !AutoSaveController::isAutoSavePossible()) return;
  const Lock lock(m_mutex);
  if (m_bStop || m_bStarted) return;
  m_messages.subscribe(&m_controller, nullptr);
  m_thread = std::thread([this] { OS::runNamedThread("AutoSaveController::_AutoSaveTask", [this] { run(); }); });
  m_bStarted = true;
}

void AutoSaveTask::stop() {
  Lock lock(m_mutex);
  m_bStop = true;
  m_changed.notify_all();
  std::thread thread = std::move(m_thread);
  lock.unlock();
  if (!thread.joinable()) return;
  AutoSaveGate::pass(nullptr);
  thread.join();
  AutoSaveGate::takeBack();
  m_messages.unsubscribe(&m_controller, nullptr);
  endChain(chain(), /*succeeded*/ false);
}

bool AutoSaveTask::isRunning() const {
  const Lock lock(m_mutex);
  return m_thread.joinable();
}

// ---- The thread ----

void AutoSaveTask::run() {
  const AutoSaveGate::BackupThread backupThread;
  OS::platformThreadSetName("AutoSave");
  m_minutes = AutoSaveOptionsGroup::get()->crashRecoveryTime();
  traceTask(formatText("Autosave background thread started with saveTime: %1%", m_minutes));
  m_nextSweep = SteadyClock::now() + timeToNextSweep();
  while (waitForNextSweep()) {
    Status status;
    if (!catchInto(status, L"Unknown exception caught in autosave thread. The thread is still running",
                   [this] { sweep(); })) {
      QV_ALERT(formatText(L"Exception caught in autosave Thread. The Thread is still running. Exception Message : %1%",
                          status.toString()));
      endChain(chain(), /*succeeded*/ false);
    }
    writeList();
    if (m_bSweepDue || m_bHeldOff) m_nextSweep = SteadyClock::now() + timeToNextSweep();
    const Lock lock(m_mutex);
    m_nSweepsEnded = m_nSweepsBegun;
    m_changed.notify_all();
  }
}

bool AutoSaveTask::isListDue() const { return m_bListChanged && SteadyClock::now() >= m_nextListWrite; }

// Waits until the condition is met, but only until `end` or a stop. Returns true early when the list has to be written.
template <class Condition>
bool AutoSaveTask::waitOrListDue(Lock& lock, SteadyClock::time_point end, Condition isMet) {
  while (!m_bStop && !isMet() && SteadyClock::now() < end) {
    if (isListDue()) return true;
    m_changed.wait_until(lock, m_bListChanged ? std::min(end, m_nextListWrite) : end);
  }
  return false;
}

// When a save, or anything else that disables all documents, has prevented a sweep, the next one comes soon.
std::chrono::milliseconds AutoSaveTask::timeToNextSweep() {
  if (m_controller.m_bAutoSaveTimingsChanged.exchange(false)) {
    m_minutes = AutoSaveOptionsGroup::get()->crashRecoveryTime();
    traceTask(formatText("Autosave timing was changed to: %1% minutes", m_minutes));
  }
  const std::chrono::milliseconds interval = waitOf(m_minutes);
  return std::exchange(m_bHeldOff, false) ? std::min(interval, m_controller.lookPause()) : interval;
}

bool AutoSaveTask::waitForNextSweep() {
  const SteadyClock::time_point end = std::min(m_nextSweep, m_pPostponed->nextLook());
  Lock lock(m_mutex);
  while (waitOrListDue(lock, end, [this] { return m_bWakeUp || m_pChain; })) {
    lock.unlock();
    writeList();
    lock.lock();
  }
  m_bSweepDue = m_bWakeUp || m_pChain || SteadyClock::now() >= m_nextSweep;
  m_bWakeUp = false;
  if (m_bSweepDue) ++m_nSweepsBegun;
  return !m_bStop;
}

// While a Meeting object lives and is true, the UI thread stands still.
class AutoSaveTask::Meeting {
public:
  // The request is withdrawn while the list is written: the UI thread must not wait for that.
  explicit Meeting(AutoSaveTask& task) : m_task(task) {
    Lock lock(task.m_mutex);
    while (!task.m_bStop && task.m_eMeeting != eParked) {
      task.m_eMeeting = eRequested;
      task.m_changed.notify_all();
      task.post(meetingMessage);
      if (!task.waitOrListDue(lock, SteadyClock::now() + longestWait, [&] { return task.m_eMeeting == eParked; }))
        continue;
      task.m_eMeeting = eNone;
      lock.unlock();
      task.writeList();
      lock.lock();
    }
    if (!task.m_bStop) m_standIn.emplace(task.m_pParkedIn);
  }
  ~Meeting() {
    m_standIn.reset();
    const Lock lock(m_task.m_mutex);
    m_task.m_eMeeting = eNone;
    m_task.m_changed.notify_all();
  }
  explicit operator bool() const { return m_standIn.has_value(); }

private:
  AutoSaveTask& m_task;
  std::optional<Delivery::StandIn> m_standIn;
};

bool AutoSaveTask::mayRun() {
  if (!AutoSaveController::isAutoSavePossible()) {
    traceTask("Autosave option is currently disabled");
    return false;
  }
  if (m_controller.isEnabled()) return true;
  m_bHeldOff = true;
  traceTask(
      "All autosave is temporarily disabled, probably because some document is getting saved, preferences are "
      "changing, or maybe we're calling Kalmora APIs");
  return false;
}

// A chain is given up only in a meeting. Before that, the caller of a forced backup may be changing what mayRun()
// reads.
void AutoSaveTask::sweep() {
  const std::vector<Document*> rested = m_bSweepDue ? std::vector<Document*>() : m_pPostponed->takeRested();
  if (!chain() && ((!m_bSweepDue && rested.empty()) || !mayRun())) return;
  if (!m_bSweepDue) {
    AutoSaveSweep secondLook(m_controller, *this, *m_pPostponed, rested);
    return runSweep(secondLook);
  }
  if (!chain()) postOptionsSave();
  AutoSaveSweep sweep(m_controller, *this, *m_pPostponed);
  runSweep(sweep);
}

void AutoSaveTask::runSweep(AutoSaveSweep& sweep) {
  for (;;) {
    AutoSaveSweep::Turn turn;
    std::optional<Backup> backup;
    {
      const Meeting meeting(*this);
      if (!meeting) return;
      if (!mayRun()) return endChain(chain(), /*succeeded*/ false);
      turn = sweep.nextDocumentToAutoSave();
      if (!turn.document) return;
      backup.emplace(m_controller, turn.document, *turn.chain, m_bWriting);
      const bool isStoppable = turn.document->impl()->backupMarks().stoppedReadings() < mostStopped;
      backup->prepare(turn.documentsToLend, isStoppable);
      if (!isStoppable) backup->read();
    }
    backup->read();
    post(meetingMessage);
    finish(*backup, turn.chain, sweep);
  }
}

// The list is written at once after a forced backup and after the last backup of a sweep. Until then, copies are found
// by their announcements. That must also do for forced backups while the list is long.
void AutoSaveTask::finish(Backup& backup, const Chain& chain, AutoSaveSweep& sweep) {
  const bool isTopLevel = backup.document() == chain->topLevel;
  bool succeeded = backup.write();
  if (succeeded && isTopLevel) {
    Lock lock(m_mutex);
    m_bListChanged = true;
    const bool isAwaited = chain->isForced ? !m_controller.m_pOwnEntries->areMany() : !sweep.hasMore();
    const bool listNow = isListDue() || isAwaited || backup.needsList();
    lock.unlock();
    if (listNow) succeeded = writeList();
    if (succeeded) backup.deleteSuperseded();
  }
  backup.report();
  sweep.finished(backup.document(), succeeded);
  if (backup.isCancelled()) sweep.postpone(chain->topLevel, backup.isHandedOver());
  if (isTopLevel || !succeeded) endChain(chain, succeeded);
}

bool AutoSaveTask::writeList() {
  {
    const Lock lock(m_mutex);
    m_bListChanged = false;
  }
  if (!m_controller.m_pOwnEntries->hasChanges()) return true;
  bool written = false;
  const SteadyClock::time_point start = SteadyClock::now();
  runLogged("Writing the recovery list", [&] { written = m_controller.m_pOwnEntries->write(); });
  const SteadyClock::time_point end = SteadyClock::now();
  const Lock lock(m_mutex);
  m_nextListWrite = end + std::max<SteadyClock::duration>(listInterval, 10 * (end - start));
  return written;
}

bool AutoSaveTask::listChanged() {
  const Lock lock(m_mutex);
  if (!std::exchange(m_bListChanged, true)) m_changed.notify_all();
  return m_thread.joinable();
}

// ---- Messages ----

void AutoSaveTask::post(const wchar_t* message) {
  queueToSites(m_messages, &AutoSaveController::messageReceived, AutoSaveOptionEvent(message, true));
}

void AutoSaveTask::postOptionsSave() {
  if (OperationContext::isOperationActive(OperationContext::eShutdown) || Test::TestMgr::testing()) return;
  if (!m_bOptionsSavePosted.exchange(true)) post(optionsSaveMessage);
}

void AutoSaveTask::receive(const AutoSaveOptionEvent& event) {
  if (event.message() == meetingMessage) return serve();
  m_bOptionsSavePosted = false;
  if (OperationContext::isOperationActive(OperationContext::eShutdown)) return;
  Status status;
  OptionMgr::get()->save({}, status, false, false, false);
  QV_CHECK(status.isOk());
}

// The thread requests a meeting only when its last reading has ended. So if there is a request before takeBack(),
// nothing is lent afterwards.
void AutoSaveTask::serve() {
  Lock lock(m_mutex);
  const bool isRequested = m_eMeeting == eRequested;
  lock.unlock();
  AutoSaveGate::takeBack();
  lock.lock();
  if (!isRequested || m_eMeeting != eRequested || AutoSaveGate::isAnythingLent()) return;
  AutoSaveController::shutdownWithThisThread();
  m_eMeeting = eParked;
  m_pParkedIn = Delivery::innermost();
  m_changed.notify_all();
  m_changed.wait(lock, [this] { return m_eMeeting != eParked; });
}

// ---- Chains ----

AutoSaveTask::Chain AutoSaveTask::chain() const {
  const Lock lock(m_mutex);
  return m_pChain;
}

AutoSaveTask::Chain AutoSaveTask::beginChain(Document* topLevel, bool forced) {
  const Lock lock(m_mutex);
  if (m_pChain || !m_thread.joinable()) return nullptr;
  m_pChain = std::make_shared<AutoSaveChain>(AutoSaveChain{topLevel, forced});
  m_changed.notify_all();
  return m_pChain;
}

void AutoSaveTask::endChain(const Chain& chain, bool succeeded) {
  const Lock lock(m_mutex);
  if (!chain || chain != m_pChain) return;
  chain->succeeded = succeeded;
  m_pChain.reset();
  m_changed.notify_all();
}

void AutoSaveTask::forget(const Document* document) {
  const Chain running = chain();
  if (running && running->topLevel == document) endChain(running, /*succeeded*/ false);
}

Document* AutoSaveTask::topLevelDocument() const {
  const Chain running = chain();
  return running ? running->topLevel : nullptr;
}

bool AutoSaveTask::isForced() const {
  const Chain running = chain();
  return running && running->isForced;
}

// The UI thread delivers no events while it waits here, so it goes to the meetings unasked.
bool AutoSaveTask::force(Document* document) {
  start();
  const Chain forced = AutoSaveGate::isBackupThread() ? nullptr : beginChain(document, /*forced*/ true);
  if (!forced) {
    traceTask("Autosave is in progress");
    return false;
  }
  // A close that has begun earlier has found no chain to end.
  if (document->isClosing()) endChain(forced, /*succeeded*/ false);
  const auto tell = [&](void (AutoSaveEventSource::*fire)(AutoSaveStatusEvent*)) {
    AutoSaveStatusEvent event(document, Event::eNone);
    runLogged("A receiver of a forced backup", [&] { (AutoSaveEventSource::get()->*fire)(&event); });
  };
  tell(&AutoSaveEventSource::fireAutoSaveStarted);
  const bool isUIThread = OS::platformIsUIThread();
  Lock lock(m_mutex);
  for (;;) {
    m_changed.wait(lock, [&] { return forced->succeeded.has_value() || (isUIThread && m_eMeeting == eRequested); });
    if (forced->succeeded.has_value()) break;
    lock.unlock();
    serve();
    lock.lock();
  }
  lock.unlock();
  if (isUIThread) AutoSaveGate::takeBack();
  tell(&AutoSaveEventSource::fireAutoSaveFinished);
  return *forced->succeeded;
}

void AutoSaveTask::wakeUp() {
  const Lock lock(m_mutex);
  m_bWakeUp = true;
  m_changed.notify_all();
}

void AutoSaveTask::sweepAfter(std::chrono::milliseconds delay) {
  Lock lock(m_mutex);
  if (m_changed.wait_for(lock, delay, [this] { return m_bStop; }) || !m_thread.joinable()) return;
  m_bWakeUp = true;
  m_changed.notify_all();
  const unsigned sweep = m_nSweepsBegun + 1;
  m_changed.wait(lock, [&] { return m_bStop || m_nSweepsEnded >= sweep; });
}
}
