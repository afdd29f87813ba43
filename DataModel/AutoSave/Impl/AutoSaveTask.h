#pragma once
// The auto-save thread, and its meetings with the UI thread.
//
// One backup goes like this:
// 1. The thread queues a message and waits. The UI thread receives it and stands still ("parks").
// 2. The thread chooses a document (AutoSaveSweep), borrows it (AutoSaveGate) and prepares the backup. Parked, the UI
//    thread waits for work per asset and for the application's receivers, never for work per entity.
// 3. The UI thread goes on. The thread reads the entities into a package in memory; any change cancels that. When the
//    document's last three backups have been stopped, the UI thread and all changes wait for the end of the reading.
// 4. The UI thread takes the document back, at a second message or at the gate. The thread doesn't wait for it.
// 5. The thread writes the file, lists it and reports.
#include "Platform/Events/Event.h"

#include <chrono>
#include <condition_variable>
#include <deque>
#include <memory>
#include <mutex>
#include <optional>
#include <thread>

namespace Qv {
class AutoSaveController;
class AutoSaveOptionEvent;
class AutoSaveSweep;
class Backup;
class Document;
class PostponedDocuments;

// A top-level document, which is backed up after the changed documents that it references.
struct AutoSaveChain {
  Document* const topLevel;
  const bool isForced;
  // The dependents still to come; only the auto-save thread uses them.
  std::optional<std::deque<Document*>> dependents = {};
  std::optional<bool> succeeded = {};  // set under the task's mutex when the chain ends
};

class AutoSaveTask {
public:
  using Chain = std::shared_ptr<AutoSaveChain>;
  explicit AutoSaveTask(AutoSaveController& controller);
  ~AutoSaveTask();

  // ---- For any thread ----
  void start();  // call this once, when backups are possible, and not after stop()
  void stop();   // cancels a running backup and joins the thread
  bool isRunning() const;
  void wakeUp();
  void sweepAfter(std::chrono::milliseconds delay);  // returns when that sweep is over, or at a stop
  bool force(Document*);
  bool listChanged();            // tells the thread to write the list soon; false when there is no thread
  void forget(const Document*);  // ends the chain of a document that closes or is gone
  Document* topLevelDocument() const;
  bool isForced() const;
  bool isWriting() const { return m_bWriting; }

  // For the UI thread
  void receive(const AutoSaveOptionEvent&);

  // For the sweep. Only one chain runs at a time: beginChain() returns null while there is another.
  Chain chain() const;
  Chain beginChain(Document* topLevel, bool forced);
  void endChain(const Chain&, bool succeeded);

private:
  using SteadyClock = std::chrono::steady_clock;
  using Lock = std::unique_lock<std::mutex>;
  enum EMeeting { eNone, eRequested, eParked };
  class Meeting;

  void run();
  std::chrono::milliseconds timeToNextSweep();
  bool waitForNextSweep();  // false when the thread has to stop
  bool mayRun();
  void sweep();
  void runSweep(AutoSaveSweep&);
  void finish(Backup&, const Chain&, AutoSaveSweep&);
  void post(const wchar_t* message);
  void postOptionsSave();
  bool writeList();
  bool isListDue() const;  // the caller must hold the mutex, also for waitOrListDue()
  template <class Condition>
  bool waitOrListDue(Lock&, SteadyClock::time_point end, Condition);
  void serve();

  AutoSaveController& m_controller;
  EventSource m_messages{"AutoSaveTaskEventSource", false};
  std::atomic<bool> m_bOptionsSavePosted = false;
  std::atomic<bool> m_bWriting = false;
  double m_minutes = 0;  // the time between two sweeps
  const std::unique_ptr<PostponedDocuments> m_pPostponed;
  SteadyClock::time_point m_nextSweep;
  bool m_bSweepDue = false;  // false when only the postponed documents get a second look
  bool m_bHeldOff = false;   // true when all documents were disabled at the time of a sweep

  mutable std::mutex m_mutex;  // guards the members below; nobody holds it while events are fired or files used
  std::condition_variable m_changed;
  std::thread m_thread;
  std::atomic<bool> m_bStarted = false;
  bool m_bStop = false;
  bool m_bWakeUp = false;
  unsigned m_nSweepsBegun = 0, m_nSweepsEnded = 0;
  EMeeting m_eMeeting = eNone;
  const Delivery* m_pParkedIn = nullptr;  // the delivery of events during which the UI thread waits
  Chain m_pChain;
  bool m_bListChanged = false;
  SteadyClock::time_point m_nextListWrite;
};
}
