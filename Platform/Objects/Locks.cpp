#include "Platform/Objects/Locks.h"

#include "Platform/Base/BugAlert.h"

#include <algorithm>

namespace Qv {
#ifdef QV_DEBUG_CHECKS
namespace detail {
namespace {
// The words that the thread holds. This needs no destructor, since other thread-local objects take locks in theirs.
struct HeldWords {
  const void* words[64];
  std::size_t count;
  const void** find(const void* word) { return std::find(words, words + count, word); }
};
thread_local constinit HeldWords t_held{};
}

void lockWaits(const void* word) {
  const bool isHeldByThisThread = t_held.find(word) != t_held.words + t_held.count;
  QV_CHECK(!isHeldByThisThread);
}

void lockTaken(const void* word) noexcept {
  if (t_held.count < std::size(t_held.words)) t_held.words[t_held.count++] = word;
}

void lockGiven(const void* word) noexcept {
  const void** const end = t_held.words + t_held.count;
  const void** const found = t_held.find(word);
  if (found == end) return;
  *found = end[-1];
  --t_held.count;
}
}
#endif

constinit thread_local unsigned int SharedCount::s_thread = 0;
unsigned int SharedCount::newThread() noexcept {
  static constinit std::atomic<unsigned int> threads{0};
  return 1 + threads.fetch_add(1, std::memory_order_relaxed) % (1u << 31);  // never 0
}

static constinit std::atomic<int> s_parallelScopes{0};
ParallelComputingOpScopedLock::ParallelComputingOpScopedLock() noexcept { s_parallelScopes.fetch_add(1); }
ParallelComputingOpScopedLock::~ParallelComputingOpScopedLock() { s_parallelScopes.fetch_sub(1); }
bool ParallelComputingOpScopedLock::isOn() noexcept { return s_parallelScopes.load(std::memory_order_acquire) > 0; }
}
