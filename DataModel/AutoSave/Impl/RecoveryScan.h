#pragma once
// The thread that notices when another instance of the application has ended and left recovery copies.
#include <atomic>
#include <condition_variable>
#include <mutex>
#include <thread>

namespace Qv {
class AutoSaveController;
class AvailableCopies;

class RecoveryScan {
public:
  RecoveryScan(AutoSaveController& controller, const AvailableCopies& copies)
      : m_controller(controller), m_copies(copies) {}
  void start();
  void stop();  // also waits for the end of the thread; a stopped scan doesn't start again
  // Counts from the next wait on; with 0, the option's time is used.
  void scanTime(long seconds) { m_scanTime = seconds; }

private:
  void recoveryScanTask();
  bool waitForNextCycle();  // false when the scan was stopped

  AutoSaveController& m_controller;
  const AvailableCopies& m_copies;
  std::atomic<long> m_scanTime = 0;
  std::mutex m_mutex;  // guards the members below
  std::thread m_thread;
  bool m_bStopped = false;
  std::condition_variable m_stopped;
};
}
