#include "Platform/Streams/Zip/AsideFile.h"

#include <cerrno>
#include <fcntl.h>
#include <filesystem>
#include <sys/file.h>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace Qv::Zip {
namespace {
namespace fs = std::filesystem;

// The file is new and locked: that tells the others that somebody writes it. None when the name is taken.
File createLocked(const std::string& path) {
  for (;;) {
    File file(::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
    if (!file && errno == EEXIST) return file;
    if (!file) throwSystemError("Creating a file failed");
    while (::flock(file.descriptor(), LOCK_EX) && errno == EINTR) {}
    struct stat info;  // before it was locked it may have looked abandoned
    if (::fstat(file.descriptor(), &info) || info.st_nlink > 0) return file;
  }
}

// A file that a killed process left has no lock. Answers whether it was there and is gone.
bool removeAbandoned(const std::string& path) {
  const File file(::open(path.c_str(), O_RDWR | O_CLOEXEC | O_NONBLOCK | O_NOFOLLOW));
  if (!file || ::flock(file.descriptor(), LOCK_EX | LOCK_NB)) return false;
  struct stat locked, named;  // it may have taken its target's place meanwhile, and the name be another's
  return ::fstat(file.descriptor(), &locked) == 0 && ::lstat(path.c_str(), &named) == 0 &&
         locked.st_ino == named.st_ino && ::unlink(path.c_str()) == 0;
}

// Locks the file that stands at the path until the result is closed. There is no lock without a file, or where the file
// system has none. It is not the kind of lock that marks files being written, so the two never wait for each other.
File lockForReplace(const std::string& path) {
  for (;;) {
    File file(::open(path.c_str(), O_WRONLY | O_CLOEXEC | O_NONBLOCK));
    struct flock whole {};
    whole.l_type = F_WRLCK;
    while (file && ::fcntl(file.descriptor(), F_OFD_SETLKW, &whole) && errno == EINTR) {}
    struct stat locked, named;  // the one who had the lock has replaced the file
    if (!file || ::fstat(file.descriptor(), &locked) || ::stat(path.c_str(), &named) || locked.st_ino == named.st_ino)
      return file;
  }
}

// Only the owner and root can keep the owner; every member of the group can keep the group.
void keepOwners(const File& file, const struct stat& old) {
  if (::fchown(file.descriptor(), old.st_uid, old.st_gid) == 0) return;
  [[maybe_unused]] const int ignored = ::fchown(file.descriptor(), static_cast<uid_t>(-1), old.st_gid);
}
}

AsideFile::AsideFile(const std::string& path) {
  std::error_code none;
  fs::path target = fs::canonical(path, none);  // of a link the file behind it is replaced
  if (none) target = fs::absolute(path);
  m_path = target.string();
  struct stat old;
  const bool exists = ::stat(m_path.c_str(), &old) == 0;
  if (exists && !S_ISREG(old.st_mode)) throw Error("It is no file");

  // Every process tries the same names, so that what killed ones left is found without a look at the whole folder.
  const std::string stem = (target.parent_path() / target.filename().string().substr(0, 220)).string() + ".saving-";
  unsigned number = 0;
  while (!m_file) {
    m_temporaryPath = stem + std::to_string(++number);
    m_file = createLocked(m_temporaryPath);
    if (!m_file && removeAbandoned(m_temporaryPath)) m_file = createLocked(m_temporaryPath);
  }
  while (removeAbandoned(stem + std::to_string(++number))) {}
  if (exists) keepOwners(m_file, old);
  if (exists && ::fchmod(m_file.descriptor(), old.st_mode & 07777)) {
    ::unlink(m_temporaryPath.c_str());
    throwSystemError("Creating a file failed");
  }
}

void AsideFile::removeIfAbandoned(const std::string& temporaryPath) { removeAbandoned(temporaryPath); }

AsideFile::~AsideFile() {
  if (!m_temporaryPath.empty()) ::unlink(m_temporaryPath.c_str());
}

void AsideFile::flush() {
  if (::fsync(m_file.descriptor())) throwSystemError("Writing to disk failed");
}

void AsideFile::replace(const std::function<void()>& before) {
  File lock = lockForReplace(m_path);
  if (before) before();
  const std::string temporaryPath = std::exchange(m_temporaryPath, {});
  if (::rename(temporaryPath.c_str(), m_path.c_str())) {
    const int reason = errno;
    ::unlink(temporaryPath.c_str());  // now, while the lock says whose it is
    errno = reason;
    throwSystemError("Replacing the file failed");
  }
  lock = File();
  // The new name has to reach the disk too. The file is in place already: a failure here changes nothing.
  const File folder(::open(fs::path(m_path).parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (folder) ::fsync(folder.descriptor());
}
}
