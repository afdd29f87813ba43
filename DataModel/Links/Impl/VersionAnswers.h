#pragma once
// Threads wait here until it is known whether the target of a link is the latest version. They hardly ever have to
// wait, so all links share one lock and one condition variable.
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
  std::chrono::milliseconds longestWait{20'000};  // counted from the beginning of the lookup
};
}
