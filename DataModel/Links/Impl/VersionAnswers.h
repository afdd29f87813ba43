#pragma once
// The waits for the answers whether targets are the latest versions. Hardly any link is ever waited for, so all of them
// share one lock and one condition.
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
  std::chrono::milliseconds longestWait{20'000};  // from the question on
};
}
