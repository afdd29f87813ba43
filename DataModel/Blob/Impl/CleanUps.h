#pragma once
// Deletes external files that have lost their use, on a thread beside the application. One clean-up asks each package
// in a folder what it names, and serves all documents there that wait for it. A long one is followed by a longer rest,
// in which more of them gather. For any thread.
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <set>
#include <string>

namespace Qv {
class ExternalFiles;

class CleanUps {
public:
  // Base and files of a document. The files are null when it has been closed.
  using Waiting = std::set<std::pair<ExternalFiles*, std::wstring>>;
  static CleanUps& get();

  // False when there is no thread, as after the shutdown of the AutoSaveController.
  bool start(ExternalFiles*, const std::wstring& base);
  // Waits until no clean-up runs for these files, and answers those that had not begun.
  Waiting withdraw(ExternalFiles*);
  static void run(const Waiting&);  // whose bases lie in one folder
  // For the end of the process, which waits for the thread: that rests no more, and begins with no folder after a
  // second. The marks of what it leaves stay, so that a later clean-up of the document finds it.
  void finish();

  // For tests, before the first start.
  int restForWork = 9;  // The thread takes a tenth of a processor at most.
  std::chrono::steady_clock::duration longestRest = std::chrono::seconds(1), longestFinish = std::chrono::seconds(1);

private:
  void runAll();
  void takeFolder();

  std::mutex m_mutex;
  std::condition_variable m_changed;
  Waiting m_waiting;
  Waiting m_running;  // in one folder; changed by the thread alone
  bool m_bHasThread = false;
  std::chrono::steady_clock::time_point m_restEnd;  // for the thread
  std::chrono::steady_clock::time_point m_lastStart = std::chrono::steady_clock::time_point::max();
};
}
