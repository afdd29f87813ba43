/*
 * Checks that locking a LockingPassiveRef yields its target, and that a thread waiting for a
 * document goes on only after the last lock on it is gone. Everything runs on one sample, and the
 * test ends at once if that could not be built.
 */
#include "DataModel/Refs/UnitTests/LockingPassiveRefTests.h"

#include "DataModel/Refs/LockingPassiveRef.h"
#include "DataModel/Refs/UnitTests/RefComparisons.h"
#include "Platform/Base/OS.h"

#include <chrono>
#include <future>
#include <thread>

namespace Qv {
namespace {
// Also takes a null reference, for which the lock must be empty from the beginning.
template <class T>
void checkLockOf(const StrongRef<T>& entity) {
  LockedStrongRef<T> locked = LockingPassiveRef<T>(entity).lock();
  QV_ASSERT(locked.target() == entity.target());
  QV_ASSERT(static_cast<bool>(locked) == entity.isNotNull() && !locked == entity.isNull());
  locked.unlock();
  QV_ASSERT(!locked);
}

void checkWaiting(Document* document, const LockingPassiveRef<Manager>& manager) {
  using namespace std::chrono_literals;
  QV_ASSERT(!LockedStrongRefBase::documentHasWaiters(document));
  // Declared before the locks, so they are released first: its destructor waits for the task.
  std::future<void> endResult;
  // Two locks are needed to show that the wait depends on the last one and not on the first
  // release.
  LockedStrongRef<Manager> first = manager.lock(), second = manager.lock();
  endResult = std::async(std::launch::async, [document] {
    OS::runNamedThread("LSRefBase::waitForLockedDocument",
                       [document] { LockedStrongRefBase::waitForLockedDocument(document); });
  });
  constexpr auto patience = 20s;  // only a failing test waits that long, but a busy machine may need some seconds
  const auto end = std::chrono::steady_clock::now() + patience;
  // The task needs time to begin. Without this loop the locks could be gone before it waits, and
  // the test would prove nothing.
  while (!LockedStrongRefBase::documentHasWaiters(document) && std::chrono::steady_clock::now() < end)
    std::this_thread::sleep_for(10ms);
  QV_ASSERT(LockedStrongRefBase::documentHasWaiters(document));
  first.unlock();
  // The second lock still holds the document, so the task must not have ended.
  QV_ASSERT(endResult.wait_for(10ms) == std::future_status::timeout);
  second.unlock();
  QV_ASSERT(endResult.wait_for(patience) == std::future_status::ready);
}
}

void TestlockingPassiveRefs::run() {
  const EmployeesInSegments sample;
  if (!sample.anna) return;
  checkComparisons<LockingPassiveRef>(sample);
  checkLockOf(sample.anna);
  checkLockOf(sample.harry);
  checkLockOf(sample.mark);
  checkLockOf(StrongRef<Worker>());
  checkWaiting(sample.document.target(), sample.anna);
}
}
