#include "DataModel/AutoSave/Impl/RunningInstances.h"

#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/AutoSave/AutoSavedFileInfo.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/OS.h"
#include "Platform/Streams/Zip/AsideFile.h"

#include <atomic>
#include <boost/filesystem/operations.hpp>
#include <cerrno>
#include <fcntl.h>
#include <mutex>
#include <pthread.h>
#include <sys/file.h>
#include <unistd.h>

namespace Qv {
namespace {
namespace fs = boost::filesystem;
constexpr const char* runningEnding = ".running";

std::string runningFile(const fs::path& folder, std::uint32_t id) {
  return (folder / (std::to_string(id) + runningEnding)).string();
}

// Empty when there is no such file, or when its file system has no locks. The lock for this test is a shared one, so
// processes that test at the same time don't mistake each other for the owner.
std::optional<bool> isLocked(const std::string& path) {
  const Zip::File file(::open(path.c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK | O_NOFOLLOW));
  if (!file) return std::nullopt;
  if (::flock(file.descriptor(), LOCK_SH | LOCK_NB) == 0) return false;
  // Shares of a Windows server refuse a lock with EACCES.
  return errno == EWOULDBLOCK || errno == EACCES ? std::optional(true) : std::nullopt;
}

// The locks that this process holds, by folder. There can be several: after another user has signed in, the open
// documents keep their copies in the former folder.
class OwnLocks {
public:
  static OwnLocks& get() {
    static auto& locks = *new OwnLocks;
    return locks;
  }

  std::uint32_t id() const { return m_id; }  // 0 until an id was chosen

  // The system may give two containers on one machine the same identity. Then the process that locks the file first
  // keeps it.
  std::uint32_t hold(const fs::path& folder) {
    const std::lock_guard lock(m_mutex);
    const bool isChosen = m_id != 0;
    if (!isChosen) m_id = OS::platformProcessId();
    Zip::File& file = m_files[folder.string()];
    if (file && file.isAt(runningFile(folder, m_id))) return m_id;
    while (!take(file, runningFile(folder, m_id)) && !isChosen) ++m_id;
    return m_id;
  }

private:
  // A forked child would keep the locks beyond the end of this process. So it closes them. It is an instance of its
  // own.
  OwnLocks() {
    ::pthread_atfork([] { get().m_mutex.lock(); }, [] { get().m_mutex.unlock(); },
                     [] {
                       get().m_files.clear();
                       get().m_id = 0;
                       get().m_mutex.unlock();
                     });
  }

  // False when another process has that identity. If the file can't be made or locked, other processes ask the system
  // about this one.
  static bool take(Zip::File& file, const std::string& path) try {
    fs::create_directories(fs::path(path).parent_path());
    file = Zip::AsideFile::createLocked(path);
    if (!file) file = Zip::AsideFile::lockIfFree(path);
    if (!file) return false;
    if (isLocked(path) != true) ::unlink(path.c_str());
    return true;
  } catch (const std::exception& exception) {
    AppLogMgr::appLog(AppLogMgr::eWarning, std::string("The recovery folder cannot be used: ") + exception.what());
    return true;
  }

  std::mutex m_mutex;  // guards the files
  std::atomic<std::uint32_t> m_id = 0;
  std::map<std::string, Zip::File> m_files;
};
}

std::uint32_t ThisInstance::id() { return OwnLocks::get().hold(AutoSaveOptionsGroup::get()->crashRecoveryLocation()); }

bool ThisInstance::owns(const AutoSavedFileInfo& record) {
  const std::uint32_t known = OwnLocks::get().id();
  return record.orvidaPID() == (known != 0 ? known : id());
}

OtherInstances::OtherInstances() : OtherInstances(AutoSaveOptionsGroup::get()->crashRecoveryLocation()) {}

bool OtherInstances::own(const AutoSavedFileInfo& record) {
  return !ThisInstance::owns(record) && isRunning(record.orvidaPID());
}

bool OtherInstances::isRunning(std::uint32_t id) {
  const auto [known, isNew] = m_known.try_emplace(id, false);
  if (isNew) known->second = isLocked(runningFile(m_folder, id)).value_or(listedBySystem().contains(id));
  return known->second;
}

const std::set<std::uint32_t>& OtherInstances::listedBySystem() {
  if (m_listedBySystem) return *m_listedBySystem;
  m_listedBySystem.emplace();
  for (const OS::t_PlatformProcessInfo& process : OS::getOrvidaProcessses())
    m_listedBySystem->insert(process.processId);
  m_listedBySystem->erase(OS::platformProcessId());
  return *m_listedBySystem;
}

bool OtherInstances::exist() {
  const std::string own = runningFile(m_folder, OwnLocks::get().id());
  boost::system::error_code error;
  for (fs::directory_iterator entry(m_folder, error), end; !error && entry != end; entry.increment(error))
    if (isRunningFile(entry->path()) && entry->path() != own && isLocked(entry->path().string()) == true) return true;
  return !listedBySystem().empty();
}

bool OtherInstances::isRunningFile(const fs::path& file) { return file.extension() == runningEnding; }

void OtherInstances::removeIfEnded(const fs::path& file) {
  if (isLocked(file.string()) == false) ::unlink(file.c_str());
}
}
