#include "Platform/Base/NetworkDrive.h"

#include <algorithm>
#include <cerrno>
#include <chrono>
#include <cstdint>
#include <cstdio>
#include <ctime>
#include <dirent.h>
#include <fcntl.h>
#include <iterator>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <thread>
#include <unistd.h>

namespace Qv::NetworkDrive {
namespace {
constexpr const char* replacedEnding = ".replaced";

std::uint32_t typeOf(const struct statfs& info) { return static_cast<std::uint32_t>(info.f_type); }

bool isWindowsShare(const struct statfs& info) {
  return typeOf(info) == CIFS_SUPER_MAGIC || typeOf(info) == SMB2_SUPER_MAGIC;
}

bool isNetworkDrive(const struct statfs& info) {
  constexpr std::uint32_t others[] = {NFS_SUPER_MAGIC, SMB_SUPER_MAGIC, V9FS_MAGIC, FUSE_SUPER_MAGIC};
  return isWindowsShare(info) || std::find(std::begin(others), std::end(others), typeOf(info)) != std::end(others);
}

bool isOnWindowsShare(int descriptor) {
  struct statfs info;
  return ::fstatfs(descriptor, &info) == 0 && isWindowsShare(info);
}

std::string folderOf(const std::string& path) {
  const std::size_t name = path.rfind('/') + 1;
  return name == 0 ? "." : path.substr(0, name);
}

// Of the old file, between the two renames.
std::string placeOfReplaced(const std::string& path) {
  return path.substr(0, path.rfind('/') + 1 + 246) + replacedEnding;
}

void refreshState(int descriptor, const std::string& path) {
  struct statx ignored;
  ::statx(descriptor, path.c_str(), AT_EMPTY_PATH | AT_STATX_FORCE_SYNC, STATX_BASIC_STATS, &ignored);
}

// On a share of a Windows server. Opening fails when this machine still expects another file there. No open file has
// the same flags, and so the same handle (see open() below).
bool isNameKnown(const std::string& path) {
  const int file = ::open(path.c_str(), O_RDONLY | O_APPEND | O_CLOEXEC | O_NONBLOCK);
  if (file >= 0) ::close(file);
  return file >= 0 || (errno != ENOENT && errno != EINVAL && errno != ESTALE);  // others only say who may read it now
}

// The name becomes the one by which this machine can open the file now.
int openKnown(std::string& name, int flags) {
  const int file = ::open(name.c_str(), flags);
  if (file >= 0 || (errno != EINVAL && errno != ESTALE)) return file;
  name = refreshName(name);
  return ::open(name.c_str(), flags);
}

// For a large folder this takes a thousand times as long.
void readNames(const std::string& folder) {
  DIR* const names = ::opendir(folder.c_str());
  while (names && ::readdir(names)) {}
  if (names) ::closedir(names);
}

// Others may have the file open, and so keep the name under which it is deleted. That is to be a spare one. The first
// may be that of a file which somebody has just begun to write.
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

bool holds(int descriptor) {
  struct statfs info;
  return ::fstatfs(descriptor, &info) == 0 && isNetworkDrive(info);
}

bool holds(const std::string& path) {
  struct statfs info;
  return ::statfs(path.c_str(), &info) == 0 && isNetworkDrive(info);
}

bool isOnNfs(int descriptor) {
  struct statfs info;
  return ::fstatfs(descriptor, &info) == 0 && typeOf(info) == NFS_SUPER_MAGIC;
}

bool isNameOfReplaced(const std::string& path) { return path.ends_with(replacedEnding); }

std::string findReplaced(const std::string& path) {
  const std::string replaced = placeOfReplaced(path);
  struct stat file;
  struct statfs drive;
  const bool isThere = ::lstat(replaced.c_str(), &file) == 0 && ::statfs(folderOf(path).c_str(), &drive) == 0 &&
                       isWindowsShare(drive);  // elsewhere it is a user's
  return isThere ? replaced : std::string();
}

bool replace(const std::string& from, const std::string& to) {
  struct statfs info;
  if (::statfs(from.c_str(), &info) || !isWindowsShare(info)) return ::rename(from.c_str(), to.c_str()) == 0;
  const std::string replaced = placeOfReplaced(to);
  if (isNameKnown(to)) {
    removeAs(from + replacedEnding, replaced);  // of a process that was killed after both renames
    isNameKnown(replaced);                      // else this machine may take both names for one file, and move nothing
    if (::rename(to.c_str(), replaced.c_str()) && errno != ENOENT) return false;
    if (isNameKnown(to)) {  // the next rename would delete it, and then fail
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
  struct statfs info;
  return ::statfs(from.c_str(), &info) == 0 && !isWindowsShare(info) && ::link(from.c_str(), to.c_str()) == 0;
}

bool isNameTaken(const std::string& path) {
  struct statfs info;
  return errno == EEXIST || (errno == ENOENT && ::statfs(folderOf(path).c_str(), &info) == 0 && isWindowsShare(info));
}

void keepTime(int descriptor) {
  if (!isOnWindowsShare(descriptor)) return;
  timespec times[] = {{0, UTIME_OMIT}, {}};
  ::clock_gettime(CLOCK_REALTIME, &times[1]);
  times[1].tv_nsec -= times[1].tv_nsec % 1000;  // the share has no smaller units
  [[maybe_unused]] const int ignored = ::futimens(descriptor, times);
}

std::string refreshName(const std::string& path) {
  const std::string folder = folderOf(path);
  struct statfs info;
  if (::statfs(folder.c_str(), &info)) return path;
  if (typeOf(info) == NFS_SUPER_MAGIC) refreshState(AT_FDCWD, folder);
  if (!isWindowsShare(info) || isNameKnown(path)) return path;
  readNames(folder);
  // What others have just moved away is found here for another second, or for as long as this machine has it open: then
  // there is another error, or no link.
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

// A file that is opened like the last one of the name shares the handle of that one, though others may have replaced
// the file since. Two that are opened differently can't both do so.
int open(const std::string& path, int flags) {
  std::string name = path;
  const int file = openKnown(name, flags);
  if (file < 0 || !isOnWindowsShare(file)) return file;
  const int own = openKnown(name, flags | O_DSYNC);
  const int reason = errno;
  ::close(file);
  errno = reason;
  return own;
}

void refreshState(int descriptor) { refreshState(descriptor, ""); }

bool isDeleted(int descriptor) {
  struct statx info;
  const int result = ::statx(descriptor, "", AT_EMPTY_PATH | AT_STATX_FORCE_SYNC, STATX_NLINK, &info);
  return result == 0 ? info.stx_nlink == 0 : errno == ESTALE;
}

bool isOfDeletedFile(const std::string& name) { return name.starts_with(".nfs") || name.starts_with(".fuse_hidden"); }
}
