/*
 * A background thread that wakes at an interval and has the controller read the auto-saved list
 * again when the list's file has changed or m_copies reports ended writers. waitForNextCycle()
 * paces the loop and ends it once stop() has set the flag. Both start() and stop() use that flag
 * under the mutex, so no thread is launched after a stop.
 */
#include "DataModel/AutoSave/Impl/RecoveryScan.h"

#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/AutoSave/Impl/AvailableCopies.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/OS.h"
#include "Platform/Objects/Operations.h"

#include <algorithm>
#include <array>
#include <sys/stat.h>

namespace Qv {
namespace {
// Any difference counts as a change, not only a later time: the clock may be set back, and two writes may get the same
// time.
using ListStamp = std::array<std::int64_t, 4>;

ListStamp presentListStamp() {
  struct stat info;
  if (::stat(RecoveryFolder().crashRecoveryListPath().c_str(), &info) != 0) return {};
  return {static_cast<std::int64_t>(info.st_ino), info.st_size, info.st_mtim.tv_sec, info.st_mtim.tv_nsec};
}
}

void RecoveryScan::start() {
  const std::lock_guard lock(m_mutex);
  if (m_bStopped) return;
  m_thread = std::thread([this] { OS::runNamedThread("RecoveryScanThread", [this] { recoveryScanTask(); }); });
}

void RecoveryScan::stop() {
  std::unique_lock lock(m_mutex);
  m_bStopped = true;
  m_stopped.notify_all();
  if (!m_thread.joinable() || m_thread.get_id() == std::this_thread::get_id()) return;
  // The thread needs the mutex to leave its wait, so a join under the lock would hang. That is why
  // the handle is moved out first.
  std::thread thread = std::move(m_thread);
  lock.unlock();
  thread.join();
}

bool RecoveryScan::waitForNextCycle() {
  constexpr long oneYear = 365 * 24 * 3600;  // longer waits would overflow the clock
  const long chosen = m_scanTime;
  const long seconds = chosen != 0 ? chosen : AutoSaveOptionsGroup::get()->crashRecoveryScanTime();
  std::unique_lock lock(m_mutex);
  return !m_stopped.wait_for(lock, std::chrono::seconds(std::clamp(seconds, 1L, oneYear)), [&] { return m_bStopped; });
}

void RecoveryScan::recoveryScanTask() {
  ListStamp seen{};
  while (waitForNextCycle()) {
    if (m_controller.inFileRecoveryProcess()) continue;
    runLogged("The recovery scan", [&] {
      const ListStamp stamp = presentListStamp();
      // The stamp is taken and stored before the list is read, so a write during the reading still
      // shows as a change in the next cycle.
      if (std::exchange(seen, stamp) != stamp || m_copies.hasEndedWriters())
        m_controller.readAutoSavedFile(/*notify*/ true);
    });
  }
  AppLogMgr::appLog(AppLogMgr::eTrace, "Recovery scan thread exiting");
}
}
