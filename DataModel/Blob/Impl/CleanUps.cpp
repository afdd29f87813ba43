/*
 * Queues the clean-ups of documents and runs them folder by folder on one thread, which start()
 * launches when none is running. An entry moves from m_waiting to m_running under m_mutex, is run
 * without the lock, and is then dropped. withdraw() takes back what still waits and blocks while
 * the rest runs.
 */
#include "DataModel/Blob/Impl/CleanUps.h"

#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/Blob/Impl/ExternalFiles.h"
#include "Platform/Objects/Operations.h"

#include <algorithm>

namespace Qv {
namespace {
constexpr std::size_t mostAtOnce = 200;  // each waiting document needs a file descriptor

std::wstring folderOf(const std::wstring& base) { return base.substr(0, base.rfind(L'/')); }
}

CleanUps& CleanUps::get() {
  static auto& cleanUps = *new CleanUps;
  return cleanUps;
}

bool CleanUps::start(ExternalFiles* files, const std::wstring& base) {
  const std::lock_guard lock(m_mutex);
  if (!m_bHasThread)
    runLogged("Starting a thread", [this] {
      // The new thread has to wait for m_mutex in runAll(), so it can't find the queue empty
      // before the entry below is added.
      m_bHasThread = AutoSaveController::get()->runBeside("ExternalFiles::cleanUp", [this] { runAll(); });
    });
  // Without a thread, the document does its clean-up itself after withdraw().
  if (m_bHasThread || files) m_waiting.emplace(files, base);
  m_changed.notify_all();
  return m_bHasThread;
}

void CleanUps::finish() {
  const std::lock_guard lock(m_mutex);
  m_lastStart = std::chrono::steady_clock::now() + longestFinish;
  m_changed.notify_all();
}

void CleanUps::runAll() {
  std::unique_lock lock(m_mutex);
  while (!m_waiting.empty() && std::chrono::steady_clock::now() < m_lastStart) {
    m_changed.wait_until(lock, m_restEnd, [this] {
      const bool isFinishing = m_lastStart != std::chrono::steady_clock::time_point::max();
      return isFinishing || m_waiting.empty() || m_waiting.size() >= mostAtOnce;
    });
    takeFolder();
    lock.unlock();
    const auto start = std::chrono::steady_clock::now();
    run(m_running);
    const auto end = std::chrono::steady_clock::now();
    // With the default settings, 50 ms of work give a rest of 450 ms, while 200 ms would give 1800
    // ms and are cut to one second.
    m_restEnd = end + std::min(restForWork * (end - start), longestRest);
    lock.lock();
    m_running.clear();
    m_changed.notify_all();
  }
  // The lock is held since the last look at the queue, so start() can't take this ending thread
  // for a running one.
  m_bHasThread = false;
}

void CleanUps::run(const Waiting& waiting) {
  if (!waiting.empty()) runLogged("Deleting unused external files", [&] { ExternalFiles::cleanUp(waiting); });
}

void CleanUps::takeFolder() {
  if (m_waiting.empty()) return;  // all clean-ups were withdrawn while the thread rested
  const std::wstring folder = folderOf(m_waiting.begin()->second);
  for (auto next = m_waiting.begin(); next != m_waiting.end() && m_running.size() < mostAtOnce;) {
    const auto waiting = next++;
    if (folderOf(waiting->second) == folder) m_running.insert(m_waiting.extract(waiting));
  }
}

CleanUps::Waiting CleanUps::withdraw(ExternalFiles* files) {
  const auto isOwn = [files](const auto& waiting) { return waiting.first == files; };
  std::unique_lock lock(m_mutex);
  Waiting own;
  // The set is sorted by files first, so a document's entries are adjacent and the loop may stop
  // at the first foreign one.
  for (auto first = m_waiting.lower_bound({files, L""}); first != m_waiting.end() && isOwn(*first);)
    own.insert(m_waiting.extract(first++));
  // If the queue is empty now, this ends the thread's rest early.
  m_changed.notify_all();
  m_changed.wait(lock, [&] { return std::none_of(m_running.begin(), m_running.end(), isOwn); });
  return own;
}
}
