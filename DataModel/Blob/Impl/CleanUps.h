#pragma once
// Work of documents that goes on beside the application, one after the other on a single thread, however many documents
// have some. Free for all threads.
#include <condition_variable>
#include <deque>
#include <functional>
#include <mutex>

namespace Qv {
class CleanUps {
public:
  static CleanUps& get();

  void start(const void* owner, std::function<void()> work);
  // All work of the owner is done then. What has not begun is done at once, without waiting for that of others.
  void finish(const void* owner);

private:
  struct Work {
    const void* owner;
    std::function<void()> run;
  };
  void runAll();

  std::mutex m_mutex;
  std::condition_variable m_ended;
  std::deque<Work> m_waiting;
  const void* m_pRunning = nullptr;  // the owner of what the thread does now
  bool m_bHasThread = false;
};
}
