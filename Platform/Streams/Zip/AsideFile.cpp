#include "Platform/Streams/Zip/AsideFile.h"

#include "Platform/Base/NetworkDrive.h"
#include "Platform/Streams/MadeFiles.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdio>
#include <cstdlib>
#include <cstring>
#include <ctime>
#include <fcntl.h>
#include <filesystem>
#include <linux/limits.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/xattr.h>
#include <thread>
#include <unistd.h>
#include <utility>
#include <vector>

namespace Qv::Zip {
namespace {
namespace fs = std::filesystem;
constexpr const char* nameEnding = ".saving-";

// Every process tries the same names. So files that killed processes have left are found without a look at the whole
// folder.
std::string stemBeside(const fs::path& target) {
  return (target.parent_path() / target.filename().string().substr(0, 220)).string() + nameEnding;
}

// Whether the file may just have been made: for a moment its maker can't lock it. On NFS the maker may learn too late
// that somebody has deleted it in between.
bool mayBeInTheMaking(const File& file) {
  struct stat info;
  return ::fstat(file.descriptor(), &info) == 0 && info.st_size == 0 && std::time(nullptr) - info.st_mtime < 60 &&
         NetworkDrive::isOnNfs(file.descriptor());
}

// Deletes the file with that number and those with higher numbers, if nobody has locked them. Returns whether the first
// was deleted. The higher ones go first, since they are found only through the lowest, also after this process was
// killed. One number may be missing between two: a process that starts during this finds the names still locked, and
// takes the one after them.
bool removeAbandonedFrom(const std::string& stem, unsigned number) {
  const std::string path = stem + std::to_string(number);
  const File file = AsideFile::lockIfFree(path);
  if (!file || mayBeInTheMaking(file)) return false;
  removeAbandonedFrom(stem, number + 2);
  removeAbandonedFrom(stem, number + 1);
  return ::unlink(path.c_str()) == 0;
}

// Locks the file at the path until the result is closed. There is no lock without a file, or where the file system has
// none. Files that are being written are marked by another kind of lock, so the two never wait for each other. The lock
// is on a byte beyond any file's end, since on a share of a Windows server nobody else can read locked bytes.
File lockForReplace(const std::string& path) {
  for (;;) {
    File file(NetworkDrive::open(path, O_WRONLY | O_CLOEXEC | O_NONBLOCK));
    if (!file) return file;
    struct flock last {};
    last.l_type = F_WRLCK;
    last.l_start = 1ll << 62;
    last.l_len = 1;
    // Asks again and again. A call that waits may learn half a minute late, on NFS, that the lock is free.
    while (::fcntl(file.descriptor(), F_OFD_SETLK, &last) && (errno == EAGAIN || errno == EACCES))
      std::this_thread::sleep_for(std::chrono::milliseconds(2));
    // If another file is at the path now, the former holder of the lock has replaced this file. On NFS 3 the path may
    // still lead to this file for a moment, and only its number of links tells. Other drives may never count the links.
    struct stat info;
    if (file.isAt(path, info) && (info.st_nlink > 0 || !NetworkDrive::isOnNfs(file.descriptor()))) return file;
  }
}

// Renames the file unless the name is taken: then the answer is false, with errno. Some file systems, such as NFS, can
// only give the file a second name. A few can't even do that: there an empty file takes the name first.
bool moveToFreeName(const std::string& from, const std::string& to) {
  if (::renameat2(AT_FDCWD, from.c_str(), AT_FDCWD, to.c_str(), RENAME_NOREPLACE) == 0) return true;
  if (errno != EINVAL) return false;
  if (::link(from.c_str(), to.c_str()) == 0) {
    ::unlink(from.c_str());
    return true;
  }
  if (errno == EEXIST || !File(::open(to.c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0600))) return false;
  if (::rename(from.c_str(), to.c_str()) == 0) return true;
  const int reason = errno;
  ::unlink(to.c_str());
  errno = reason;
  return false;
}

// Keeps the owner and the group of the old file, as far as possible. Only the owner and root can keep the owner; every
// member of the group can keep the group.
void keepOwners(const File& file, const struct stat& old) {
  if (::fchown(file.descriptor(), old.st_uid, old.st_gid) == 0) return;
  [[maybe_unused]] const int ignored = ::fchown(file.descriptor(), static_cast<uid_t>(-1), old.st_gid);
}

// Copies the attributes of the old file. The access list is one of them; without it, the mode would let others in.
void keepAttributes(const File& file, const std::string& old) {
  ::fremovexattr(file.descriptor(), "system.posix_acl_access");  // removes the list that the folder has given
  const ssize_t size = ::listxattr(old.c_str(), nullptr, 0);
  if (size <= 0) return;
  std::vector<char> names(static_cast<std::size_t>(size)), value;
  const char* const end = names.data() + std::max<ssize_t>(0, ::listxattr(old.c_str(), names.data(), names.size()));
  for (const char* name = names.data(); name < end; name += std::strlen(name) + 1) {
    if (MadeFiles::isNote(name)) continue;
    value.resize(XATTR_SIZE_MAX);
    if (const ssize_t length = ::getxattr(old.c_str(), name, value.data(), value.size()); length >= 0) {
      [[maybe_unused]] const int ignored =
          ::fsetxattr(file.descriptor(), name, value.data(), static_cast<std::size_t>(length), 0);
    }
  }
}
}

File AsideFile::createLocked(const std::string& path, mode_t mode) {
  for (;;) {
    File file(::open(path.c_str(), O_RDWR | O_CREAT | O_EXCL | O_CLOEXEC, mode));
    if (!file && NetworkDrive::isNameTaken(path)) return file;
    if (!file) throwSystemError("Creating a file failed");
    while (::flock(file.descriptor(), LOCK_EX) && errno == EINTR) {}
    // Before the file was locked, another process may have taken it for abandoned and deleted it.
    if (!NetworkDrive::isDeleted(file.descriptor())) return file;
  }
}

// Locks the file if nobody else has locked it. The files of killed processes have no lock.
File AsideFile::lockIfFree(const std::string& path) {
  File file(::open(path.c_str(), O_RDWR | O_CLOEXEC | O_NONBLOCK | O_NOFOLLOW));
  if (!file || ::flock(file.descriptor(), LOCK_EX | LOCK_NB)) return File();
  NetworkDrive::refreshName(path);
  struct stat locked, named;  // the file may have replaced its target meanwhile, and another file may be at the path
  const bool isIt =
      ::fstat(file.descriptor(), &locked) == 0 && ::lstat(path.c_str(), &named) == 0 && locked.st_ino == named.st_ino;
  return isIt ? std::move(file) : File();
}

File AsideFile::createBeside(const std::string& target, bool exists, mode_t mode, std::string& path) {
  const std::string stem = stemBeside(target);
  unsigned number = 0;
  File file;
  while (!file) {
    path = stem + std::to_string(++number);
    file = createLocked(path, mode);
    if (!file && removeAbandonedFrom(stem, number)) file = createLocked(path, mode);
  }
  // When several processes saved at once, a killed one may have left a file with a higher number. There is no search
  // for a new target whose file got the first number, since a disk may take long to look for a missing name.
  if (exists || number > 1) removeAbandonedFrom(stem, number + 1);
  return file;
}

AsideFile::AsideFile(const std::string& path) {
  // All names below start with the real path of the folder. So it does no harm if somebody changes a link in the given
  // path meanwhile.
  fs::path target = path;
  const fs::path parent = target.has_parent_path() ? target.parent_path() : ".";
  char folder[PATH_MAX];
  target = ::realpath(parent.c_str(), folder) ? folder / target.filename() : fs::absolute(target);
  struct stat old;
  bool exists = ::lstat(target.c_str(), &old) == 0 || (putBack(target) && ::lstat(target.c_str(), &old) == 0);
  if (exists && S_ISLNK(old.st_mode)) {  // the file behind it is replaced
    std::error_code none;
    if (const fs::path file = fs::canonical(target, none); !none) target = file;
    exists = ::stat(target.c_str(), &old) == 0;
  }
  m_path = target.string();
  if (exists && !S_ISREG(old.st_mode)) throw Error("It is no file");

  m_bExisted = exists;
  // The new file gets the mode of the old one later, and nobody else can open it before.
  const mode_t mode = exists ? 0600 : 0666;
  m_file = createBeside(m_path, exists, mode, m_temporaryPath);
  m_descriptor = m_file.descriptor();
  if (exists) keepOwners(m_file, old);
  if (exists) keepAttributes(m_file, m_path);
  if (exists && ::fchmod(m_file.descriptor(), old.st_mode & 07777)) {
    ::unlink(m_temporaryPath.c_str());
    throwSystemError("Creating a file failed");
  }
}

bool AsideFile::putBack(const std::string& path) {
  const std::string replaced = NetworkDrive::findReplaced(path);
  if (replaced.empty()) return false;
  NetworkDrive::refreshName(path);  // this doesn't help while this machine has the file open by its other name
  // Either the file is there, or this machine only believes so and can't put the file back. In the second case, the
  // caller may hold the lock already.
  struct stat info;
  if (::lstat(path.c_str(), &info) == 0) return true;
  // A process that is still replacing the file holds this lock until both renames are done.
  const File lock = lockForReplace(replaced);
  NetworkDrive::refreshName(path);
  return moveToFreeName(replaced, path) || ::lstat(path.c_str(), &info) == 0;
}

void AsideFile::putBackAll(const std::string& folder) {
  std::vector<std::string> files;
  std::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
    if (NetworkDrive::isNameOfReplaced(entry->path())) files.push_back(entry->path().stem());
  for (const std::string& file : files) putBack(folder + '/' + file);
}

bool AsideFile::isOne(const std::string& path) {
  const std::string name = fs::path(path).filename().string();
  const std::size_t end = name.rfind(nameEnding);
  const std::size_t number = end + std::strlen(nameEnding);
  return end != std::string::npos && number < name.size() &&
         name.find_first_not_of("0123456789", number) == std::string::npos;
}

void AsideFile::removeIfAbandoned(const std::string& path) {
  if (const File file = lockIfFree(path)) ::unlink(path.c_str());
}

void AsideFile::removeAbandonedBeside(const std::string& target) { removeAbandonedFrom(stemBeside(target), 1); }

AsideFile::~AsideFile() {
  if (!m_temporaryPath.empty()) ::unlink(m_temporaryPath.c_str());
}

void AsideFile::flush() {
  if (::fsync(m_file.descriptor())) throwSystemError("Writing to disk failed");
  NetworkDrive::keepTime(m_file.descriptor());
}

void AsideFile::replace(const std::function<void()>& before) {
  File lock = lockForReplace(m_path);
  for (int tries = 0; !lock && errno == ENOENT && m_bExisted && NetworkDrive::mayWorkSoon(m_descriptor, tries);)
    lock = lockForReplace(m_path);
  // The old file was just being replaced.
  if (!lock && putBack(m_path)) lock = lockForReplace(NetworkDrive::refreshName(m_path));
  if (NetworkDrive::isDeleted(m_descriptor)) {
    m_temporaryPath.clear();  // another process may have a file of this name now
    throw Error("Another program has deleted the new file");
  }
  if (before) before();
  // There was no target to lock, so somebody may have made one since `before` looked. Some file systems can't tell.
  if (!lock && !m_bExisted) {
    if (::renameat2(AT_FDCWD, m_temporaryPath.c_str(), AT_FDCWD, m_path.c_str(), RENAME_NOREPLACE) == 0) {
      m_temporaryPath.clear();
      return flushName();
    }
    m_bExisted = errno == EEXIST;
    if (m_bExisted) return replace(before);
  }
  const std::string temporaryPath = std::exchange(m_temporaryPath, {});
  if (!NetworkDrive::replace(temporaryPath, m_path)) {
    const int reason = errno;
    ::unlink(temporaryPath.c_str());  // deleted before the unlock, since the lock still shows whose file it is
    errno = reason;
    throwSystemError("Replacing the file failed");
  }
  lock = File();
  flushName();
}

void AsideFile::takeFreeName() {
  if (!moveToFreeName(m_temporaryPath, m_path)) throwSystemError("Naming a file failed");
  m_temporaryPath.clear();
  flushName();
}

// Brings the new name to the disk, too. The file is in its place already, so a failure here changes nothing.
void AsideFile::flushName() const {
  const File folder(::open(fs::path(m_path).parent_path().c_str(), O_RDONLY | O_DIRECTORY | O_CLOEXEC));
  if (folder) ::fsync(folder.descriptor());
}
}
