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
  void stop();                                           // and joins; a stopped scan doesn't start again
  void scanTime(long seconds) { m_scanTime = seconds; }  // from the next wait on; 0: the option's

private:
  void recoveryScanTask();
  bool waitForNextCycle();  // false: stopped

  AutoSaveController& m_controller;
  const AvailableCopies& m_copies;
  std::atomic<long> m_scanTime = 0;
  std::mutex m_mutex;  // guards the two below
  std::thread m_thread;
  bool m_bStopped = false;
  std::condition_variable m_stopped;
};
}
