#include "DataModel/Blob/Impl/CleanUps.h"

#include "DataModel/AutoSave/AutoSaveController.h"
#include "Platform/Objects/Operations.h"

namespace Qv {
namespace {
void runLoggedCleanUp(const std::function<void()>& work) { runLogged("Deleting unused external files", work); }
}

CleanUps& CleanUps::get() {
  static auto& cleanUps = *new CleanUps;
  return cleanUps;
}

// After the shutdown there is no thread any more, and the owner does all in finish().
void CleanUps::start(const void* owner, std::function<void()> work) {
  std::unique_lock lock(m_mutex);
  m_waiting.push_back({owner, std::move(work)});
  if (std::exchange(m_bHasThread, true)) return;
  lock.unlock();
  AutoSaveController::get()->runBeside("ExternalFiles::cleanUp", [this] { runAll(); });
}

void CleanUps::runAll() {
  std::unique_lock lock(m_mutex);
  while (!m_waiting.empty()) {
    const Work work = std::move(m_waiting.front());
    m_waiting.pop_front();
    m_pRunning = work.owner;
    lock.unlock();
    runLoggedCleanUp(work.run);
    lock.lock();
    m_pRunning = nullptr;
    m_ended.notify_all();
  }
  m_bHasThread = false;
}

void CleanUps::finish(const void* owner) {
  std::unique_lock lock(m_mutex);
  const auto isOwn = [owner](const Work& work) { return work.owner == owner; };
  std::vector<Work> own;
  std::copy_if(m_waiting.begin(), m_waiting.end(), std::back_inserter(own), isOwn);
  std::erase_if(m_waiting, isOwn);
  m_ended.wait(lock, [&] { return m_pRunning != owner; });
  lock.unlock();
  for (const Work& work : own) runLoggedCleanUp(work.run);
}
}
