#pragma once
// Deletes unused external files on a thread beside the application. For a clean-up, all packages in a folder have to be
// asked which files they name. So one clean-up serves all waiting documents in that folder. After a long clean-up the
// thread rests longer, so that more documents gather. Any thread may use this class.
#include <chrono>
#include <condition_variable>
#include <mutex>
#include <set>
#include <string>

namespace Qv {
class ExternalFiles;

class CleanUps {
public:
  // A document's files and its base, which is the path of its document file. The files are null when the document has
  // been closed.
  using Waiting = std::set<std::pair<ExternalFiles*, std::wstring>>;
  static CleanUps& get();

  // False when there is no thread, as after the shutdown of the AutoSaveController.
  bool start(ExternalFiles*, const std::wstring& base);
  // Waits until no clean-up is running for these files. Returns the clean-ups that had not begun yet.
  Waiting withdraw(ExternalFiles*);
  static void run(const Waiting&);  // all bases must lie in the same folder
  // Called at the end of the process, which waits for the thread. From now on the thread doesn't rest, and after a
  // second it begins no further folder. Files that it leaves keep their marks, so that a later clean-up of the document
  // finds them.
  void finish();

  // Only tests change these, before the first start.
  int restForWork = 9;  // the thread rests this many times as long as it has worked, but at most longestRest
  std::chrono::steady_clock::duration longestRest = std::chrono::seconds(1), longestFinish = std::chrono::seconds(1);

private:
  void runAll();
  void takeFolder();

  std::mutex m_mutex;
  std::condition_variable m_changed;
  Waiting m_waiting;
  Waiting m_running;  // These lie in one folder. Only the thread changes them.
  bool m_bHasThread = false;
  std::chrono::steady_clock::time_point m_restEnd;  // only the thread uses it
  std::chrono::steady_clock::time_point m_lastStart = std::chrono::steady_clock::time_point::max();
};
}
