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
  std::optional<std::deque<Document*>> dependents = {};  // those still to come; only the auto-save thread uses them
  std::optional<bool> succeeded = {};                    // set under the task's mutex when the chain ends
};

class AutoSaveTask {
public:
  using Chain = std::shared_ptr<AutoSaveChain>;
  explicit AutoSaveTask(AutoSaveController& controller);
  ~AutoSaveTask();

  // For any thread
  void start();  // once, when backups are possible; not after stop()
  void stop();   // cancels a running backup and joins the thread
  bool isRunning() const;
  void wakeUp();
  void sweepAfter(std::chrono::milliseconds delay);  // returns when that sweep is over, or at a stop
  bool force(Document*);
  bool listChanged();            // the thread will write the list soon; false: there is no thread
  void forget(const Document*);  // it closes or is gone: its chain ends
  Document* topLevelDocument() const;
  bool isForced() const;
  bool isWriting() const { return m_bWriting; }

  // For the UI thread
  void receive(const AutoSaveOptionEvent&);

  // For the sweep. At most one chain runs: beginChain returns null while another one does.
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
  bool waitForNextSweep();  // false: stop
  bool mayRun();
  void sweep();
  void runSweep(AutoSaveSweep&);
  void finish(Backup&, const Chain&, AutoSaveSweep&);
  void post(const wchar_t* message);
  void postOptionsSave();
  bool writeList();
  bool isListDue() const;  // the caller holds the mutex, as for the next
  template <class Condition>
  bool waitOrListDue(Lock&, SteadyClock::time_point end, Condition);
  void serve();

  AutoSaveController& m_controller;
  EventSource m_messages{"AutoSaveTaskEventSource", false};
  std::atomic<bool> m_bOptionsSavePosted = false;
  std::atomic<bool> m_bWriting = false;
  double m_minutes = 0;  // between two sweeps
  const std::unique_ptr<PostponedDocuments> m_pPostponed;
  SteadyClock::time_point m_nextSweep;
  bool m_bSweepDue = false;  // and not only a second look at the postponed documents
  bool m_bHeldOff = false;   // all documents were disabled

  mutable std::mutex m_mutex;  // guards all below; never held over events or files
  std::condition_variable m_changed;
  std::thread m_thread;
  std::atomic<bool> m_bStarted = false;
  bool m_bStop = false;
  bool m_bWakeUp = false;
  unsigned m_nSweepsBegun = 0, m_nSweepsEnded = 0;
  EMeeting m_eMeeting = eNone;
  const Delivery* m_pParkedIn = nullptr;  // the events that the parked UI thread is in the middle of
  Chain m_pChain;
  bool m_bListChanged = false;
  SteadyClock::time_point m_nextListWrite;
};
}
