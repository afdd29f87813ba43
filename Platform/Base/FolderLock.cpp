#include "Platform/Base/FolderLock.h"

#include <cerrno>
#include <fcntl.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace Qv {
namespace {
// On a file system without locks everybody gets one.
bool takeFolderLock(int descriptor, std::chrono::milliseconds patience) {
  const auto end = std::chrono::steady_clock::now() + patience;
  while (::flock(descriptor, LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK) {
    if (std::chrono::steady_clock::now() >= end) return false;
    std::this_thread::sleep_for(std::chrono::milliseconds(1));
  }
  struct stat info;
  return ::fstat(descriptor, &info) == 0 && info.st_nlink > 0;
}
}

FolderLock::FolderLock(const boost::filesystem::path& folder, std::chrono::milliseconds patience, ELinks links)
    : m_descriptor(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC | (links == eRefuse ? O_NOFOLLOW : 0))) {
  if (isHeld() && !takeFolderLock(m_descriptor, patience)) ::close(std::exchange(m_descriptor, -1));
}

FolderLock::~FolderLock() {
  if (isHeld()) ::close(m_descriptor);
}
}
