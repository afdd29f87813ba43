#pragma once
// Where threads wait for the answer whether a link's target is the latest version. That hardly ever happens, so all
// links share one lock and one condition.
#include <chrono>
#include <condition_variable>
#include <mutex>

namespace Qv {
struct VersionAnswers {
  static VersionAnswers& get() {
    static VersionAnswers& answers = *new VersionAnswers;
    return answers;
  }

  std::mutex mutex;
  std::condition_variable arrived;
  std::chrono::milliseconds longestWait{20'000};  // since the lookup began
};
}
