#include "Platform/Base/NetworkDrive.h"

#include <cerrno>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <ctime>
#include <dirent.h>
#include <fcntl.h>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <thread>
#include <unistd.h>

namespace Qv::NetworkDrive {
namespace {
constexpr const char* replacedEnding = ".replaced";

enum class EKind { eLocal, eNfs, eWindowsShare, eFuse, eOther };

EKind kindOf(const struct statfs& info) {
  switch (static_cast<std::uint32_t>(info.f_type)) {
    case NFS_SUPER_MAGIC: return EKind::eNfs;
    case CIFS_SUPER_MAGIC:
    case SMB2_SUPER_MAGIC: return EKind::eWindowsShare;
    case FUSE_SUPER_MAGIC: return EKind::eFuse;
    case SMB_SUPER_MAGIC:
    case V9FS_MAGIC: return EKind::eOther;
    default: return EKind::eLocal;
  }
}

// Tells the drive of the file at the path, or of the open file when the path is empty. Each statfs() is a request to
// the server, so a thread remembers the last answer. It does so for a second only, since another drive may get the same
// number later.
EKind kindOf(const std::string& path, int descriptor = AT_FDCWD) {
  struct Drive {
    std::uint32_t major, minor;
    EKind kind;
    std::chrono::steady_clock::time_point end;
  };
  static constinit thread_local Drive last = {};
  struct statx file;
  if (::statx(descriptor, path.c_str(), AT_EMPTY_PATH | AT_STATX_DONT_SYNC, 0, &file)) return EKind::eLocal;
  const auto now = std::chrono::steady_clock::now();
  if (now < last.end && file.stx_dev_major == last.major && file.stx_dev_minor == last.minor) return last.kind;
  struct statfs info;
  if (path.empty() ? ::fstatfs(descriptor, &info) : ::statfs(path.c_str(), &info)) return EKind::eLocal;
  last = {file.stx_dev_major, file.stx_dev_minor, kindOf(info), now + std::chrono::seconds(1)};
  return last.kind;
}
EKind kindOf(int descriptor) { return kindOf({}, descriptor); }

std::string folderOf(const std::string& path) {
  const std::size_t name = path.rfind('/') + 1;
  return name == 0 ? "." : path.substr(0, name);
}

// The path of the old file between the two renames of replace().
std::string placeOfReplaced(const std::string& path) {
  return path.substr(0, path.rfind('/') + 1 + 246) + replacedEnding;
}

void refreshState(int descriptor, const std::string& path) {
  struct statx ignored;
  ::statx(descriptor, path.c_str(), AT_EMPTY_PATH | AT_STATX_FORCE_SYNC, STATX_BASIC_STATS, &ignored);
}

// For a share of a Windows server: whether this machine knows the file that has the name now. If it still expects
// another file there, the open fails. No other open uses these flags, so this one never gets another's handle (see
// open() below).
bool isNameKnown(const std::string& path) {
  const int file = ::open(path.c_str(), O_RDONLY | O_APPEND | O_CLOEXEC | O_NONBLOCK);
  if (file >= 0) ::close(file);
  // With any other error, the file exists but can't be opened now.
  return file >= 0 || (errno != ENOENT && errno != EINVAL && errno != ESTALE);
}

// Makes this machine read the names in the folder anew. For a large folder this takes a thousand times as long as
// isNameKnown().
void readNames(const std::string& folder) {
  DIR* const names = ::opendir(folder.c_str());
  while (names && ::readdir(names)) {}
  if (names) ::closedir(names);
}

// Opens the file. `name` becomes the name by which this machine can open it now.
int openKnown(std::string& name, int flags) {
  int file = ::open(name.c_str(), flags);
  if (file >= 0 || (errno != EINVAL && errno != ESTALE)) return file;
  name = refreshName(name);
  file = ::open(name.c_str(), flags);
  if (file >= 0 || errno != EINVAL) return file;
  // This machine closes a handle a second late. So isNameKnown() may have shared the handle of its last call, which led
  // to the former file.
  readNames(folderOf(name));
  return ::open(name.c_str(), flags);
}

// While others have the file open, it keeps the name under which it is deleted. So it first gets a spare name. There
// are two spare names, since somebody may just have begun to write a file with the first one.
void removeAs(const std::string& spare, const std::string& path) {
  for (const std::string& name : {spare, spare + replacedEnding}) {
    if (::renameat2(AT_FDCWD, path.c_str(), AT_FDCWD, name.c_str(), RENAME_NOREPLACE) == 0) {
      ::unlink(name.c_str());
      return;
    }
    if (errno != EEXIST) break;
  }
  ::unlink(path.c_str());
}
}

bool holds(int descriptor) { return kindOf(descriptor) != EKind::eLocal; }
bool holds(const std::string& path) { return kindOf(path) != EKind::eLocal; }
bool isOnNfs(int descriptor) { return kindOf(descriptor) == EKind::eNfs; }

bool isNameOfReplaced(const std::string& path) { return path.ends_with(replacedEnding); }

std::string findReplaced(const std::string& path) {
  const std::string replaced = placeOfReplaced(path);
  struct stat file;
  // On other drives a user has given the file this name.
  const bool isThere = ::lstat(replaced.c_str(), &file) == 0 && kindOf(folderOf(path)) == EKind::eWindowsShare;
  return isThere ? replaced : std::string();
}

bool replace(const std::string& from, const std::string& to) {
  if (kindOf(from) != EKind::eWindowsShare) return ::rename(from.c_str(), to.c_str()) == 0;
  const std::string replaced = placeOfReplaced(to);
  if (isNameKnown(to)) {
    // A process may have left this file when it was killed after both renames.
    removeAs(from + replacedEnding, replaced);
    // Makes this machine look again: otherwise it may take both names for the same file, and the rename does nothing.
    isNameKnown(replaced);
    if (::rename(to.c_str(), replaced.c_str()) && errno != ENOENT) return false;
    if (isNameKnown(to)) {  // the next rename would delete this file, and then fail
      errno = EEXIST;
      return false;
    }
  }
  if (::rename(from.c_str(), to.c_str()) == 0) {
    removeAs(from, replaced);
    return true;
  }
  const int reason = errno;
  ::rename(replaced.c_str(), to.c_str());
  errno = reason;
  return false;
}

bool link(const std::string& from, const std::string& to) {
  return kindOf(from) != EKind::eWindowsShare && ::link(from.c_str(), to.c_str()) == 0;
}

bool isNameTaken(const std::string& path) {
  return errno == EEXIST || (errno == ENOENT && kindOf(folderOf(path)) == EKind::eWindowsShare);
}

void keepTime(int descriptor) {
  if (kindOf(descriptor) != EKind::eWindowsShare) return;
  timespec times[] = {{0, UTIME_OMIT}, {}};
  ::clock_gettime(CLOCK_REALTIME, &times[1]);
  times[1].tv_nsec -= times[1].tv_nsec % 1000;  // the share has no smaller units
  [[maybe_unused]] const int ignored = ::futimens(descriptor, times);
}

std::string refreshName(const std::string& path) {
  const std::string folder = folderOf(path);
  const EKind kind = kindOf(folder);
  if (kind == EKind::eNfs) refreshState(AT_FDCWD, folder);
  if (kind != EKind::eWindowsShare || isNameKnown(path)) return path;
  readNames(folder);
  // When others have just moved a file away, this machine still finds it for a second, or for as long as it has the
  // file open. In the second case isNameKnown() fails with another error than ENOENT, or the file has no link.
  const auto end = std::chrono::steady_clock::now() + std::chrono::milliseconds(1200);
  struct stat former;
  while (!isNameKnown(path)) {
    const bool maySoonBeGone = errno == ENOENT;
    if (::stat(path.c_str(), &former)) return path;
    if (!maySoonBeGone || former.st_nlink == 0 || std::chrono::steady_clock::now() >= end) return placeOfReplaced(path);
    std::this_thread::sleep_for(std::chrono::milliseconds(20));
  }
  return path;
}

// An open shares the handle of the last open of that name with the same flags, though others may have replaced the file
// since. So the name is opened twice, with different flags: only one of the two can share an old handle.
int open(const std::string& path, int flags) {
  std::string name = path;
  const int file = openKnown(name, flags);
  const EKind kind = file < 0 ? EKind::eLocal : kindOf(file);
  // Sshfs asks its server at an open, but goes on telling the old size.
  if (kind == EKind::eFuse) refreshState(file, "");
  if (kind != EKind::eWindowsShare) return file;
  const int own = openKnown(name, flags | O_DSYNC);
  const int reason = errno;
  ::close(file);
  errno = reason;
  return own;
}

void refreshState(int descriptor) {
  if (kindOf(descriptor) == EKind::eFuse) {  // sshfs asks its server only when the file is opened
    const int again =
        ::open(("/proc/self/fd/" + std::to_string(descriptor)).c_str(), O_RDONLY | O_CLOEXEC | O_NONBLOCK);
    if (again >= 0) ::close(again);
  }
  refreshState(descriptor, "");
}

bool isDeleted(int descriptor) {
  struct statx info;
  const int result = ::statx(descriptor, "", AT_EMPTY_PATH | AT_STATX_FORCE_SYNC, STATX_NLINK, &info);
  return result == 0 ? info.stx_nlink == 0 : errno == ESTALE;
}

bool mayWorkSoon(int descriptor, int& tries) {
  const int reason = errno;
  const bool isMoment = (reason == ENOENT && kindOf(descriptor) == EKind::eNfs) ||
                        (reason == EACCES && kindOf(descriptor) == EKind::eWindowsShare);
  errno = reason;
  if (!isMoment || ++tries > 100) return false;
  std::this_thread::sleep_for(std::chrono::milliseconds(5));
  return true;
}

bool isOfDeletedFile(const std::string& name) { return name.starts_with(".nfs") || name.starts_with(".fuse_hidden"); }
}
