#include "DataModel/Blob/Impl/ExternalFolder.h"

#include "Platform/Base/Text.h"
#include "Platform/Streams/MadeFiles.h"

#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>

namespace Qv {
namespace {
constexpr const char* lockName = "/.lock";
constexpr std::chrono::seconds longestWait{10};  // a clean-up takes much less time, but its process may be stopped

// Opens the lock file, or creates it with the permissions of the folder. Everybody who can write into the folder must
// be able to open the lock file for writing.
Zip::File openLock(const std::string& folder) {
  const std::string path = folder + lockName;
  constexpr int flags = O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK;
  Zip::File file(::open(path.c_str(), O_RDWR | flags));
  if (!file && errno == ENOENT) {
    file = Zip::File(::open(path.c_str(), O_RDWR | O_CREAT | flags, 0666));
    if (file) MadeFiles::note(path);
  }
  if (!file) return Zip::File(::open(path.c_str(), O_RDONLY | flags));
  struct stat ofFolder;
  if (::stat(folder.c_str(), &ofFolder) == 0) {
    [[maybe_unused]] const int ignored = ::fchmod(file.descriptor(), ofFolder.st_mode & 0666);
  }
  return file;
}
}

ExternalFolder::Time ExternalFolder::endOfPatience() { return std::chrono::steady_clock::now() + longestWait; }

ExternalFolder::ExternalFolder(const std::wstring& path, Time end) : m_path(ToHString(path)) {
  m_lock = openLock(m_path);
  while (m_lock) {
    const bool isTaken = !lock(F_RDLCK) && (errno == EAGAIN || errno == EACCES);
    if (!isTaken && m_lock.isAt(m_path + lockName)) return;
    if (isTaken && std::chrono::steady_clock::now() < end) std::this_thread::sleep_for(std::chrono::milliseconds(1));
    // The lock file may be a new one: a process that had the folder alone may have deleted it, and another made it
    // again.
    else
      m_lock = isTaken ? Zip::File() : openLock(m_path);
  }
}

bool ExternalFolder::isHeld() const { return m_lock && m_lock.isAt(m_path + lockName); }

bool ExternalFolder::lock(short kind, EByte byte) const {
  struct flock one {};
  one.l_type = kind;
  one.l_start = byte;
  one.l_len = 1;
  return ::fcntl(m_lock.descriptor(), F_OFD_SETLK, &one) == 0;
}

// On a share of a Windows server, a shared lock can't be changed into an exclusive one. So the shared lock is released
// first. Nobody else can take the folder alone in between, since that needs the lock on the second byte, the "turn",
// which this process has.
bool ExternalFolder::takeAlone() {
  if (!m_lock || !lock(F_WRLCK, eTurn)) return false;
  lock(F_UNLCK);
  if (lock(F_WRLCK)) return true;
  shareAgain();
  return false;
}

void ExternalFolder::shareAgain() {
  lock(F_UNLCK);
  lock(F_RDLCK);
  lock(F_UNLCK, eTurn);
}

bool ExternalFolder::removeIfEmpty() {
  std::error_code error;
  for (const auto& entry : std::filesystem::directory_iterator(m_path, error))
    if (entry.path() != m_path + lockName) return false;
  if (error) return false;
  ::unlink((m_path + lockName).c_str());
  ::rmdir(m_path.c_str());
  m_lock = Zip::File();
  return true;
}
}
