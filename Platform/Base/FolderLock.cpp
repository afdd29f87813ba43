/*
 * Locks a folder through its own descriptor, or on a network drive through one byte of a file
 * beside it. The constructor tries at least once, then about every millisecond until the patience
 * ends. An open m_folder means success, so release() closes it after a timeout.
 */
#include "Platform/Base/FolderLock.h"

#include "Platform/Base/NetworkDrive.h"
#include "Platform/Base/PathInfo.h"

#include <cerrno>
#include <fcntl.h>
#include <functional>
#include <string>
#include <sys/file.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace Qv {
FolderLock::FolderLock(const boost::filesystem::path& folder, std::chrono::milliseconds patience, ELinks links)
    : m_folder(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC | (links == eRefuse ? O_NOFOLLOW : 0))) {
  if (isHeld() && NetworkDrive::holds(m_folder)) openFile(folder);
  const auto end = std::chrono::steady_clock::now() + patience;
  while (isHeld() && isTaken()) {
    if (std::chrono::steady_clock::now() < end)
      std::this_thread::sleep_for(std::chrono::milliseconds(1));
    else
      release();
  }
  // The former holder may have deleted the folder before letting go.
  if (isHeld() && NetworkDrive::isDeleted(m_folder)) release();
}

void FolderLock::openFile(const boost::filesystem::path& folder) {
  const boost::filesystem::path real = realPathOf(folder.wstring());
  const std::string path = (real.parent_path() / ".lock").string();
  // The shift keeps the hash from becoming a negative offset. Folders with equal hashes exclude
  // each other, too.
  m_byte = static_cast<off_t>(std::hash<std::string>()(real.filename().string()) >> 2);
  constexpr int flags = O_RDWR | O_CLOEXEC | O_NOFOLLOW | O_NONBLOCK;
  // If this fails, m_file is negative and isTaken() locks the folder itself.
  m_file = ::open(path.c_str(), flags | O_CREAT, 0666);
}

// Tries to get the lock, and returns whether somebody else has it. Some drives then refuse with EACCES. On a file
// system without locks everybody gets the lock.
bool FolderLock::isTaken() const {
  struct flock one {};
  one.l_type = F_WRLCK;
  one.l_start = m_byte;
  one.l_len = 1;
  const bool isMine = (m_file < 0 ? ::flock(m_folder, LOCK_EX | LOCK_NB) : ::fcntl(m_file, F_OFD_SETLK, &one)) == 0;
  return !isMine && (errno == EWOULDBLOCK || errno == EACCES);
}

void FolderLock::release() {
  // Closing ends the lock, and -1 lets the destructor call this again.
  for (int* const descriptor : {&m_file, &m_folder})
    if (*descriptor >= 0) ::close(std::exchange(*descriptor, -1));
}
}
