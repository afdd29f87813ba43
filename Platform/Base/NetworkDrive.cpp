#include "Platform/Base/NetworkDrive.h"

#include <algorithm>
#include <cerrno>
#include <cstdint>
#include <cstdio>
#include <ctime>
#include <dirent.h>
#include <fcntl.h>
#include <iterator>
#include <linux/magic.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <unistd.h>

namespace Qv::NetworkDrive {
namespace {
constexpr const char* replacedEnding = ".replaced";

std::uint32_t typeOf(const struct statfs& info) { return static_cast<std::uint32_t>(info.f_type); }

bool isWindowsShare(const struct statfs& info) {
  return typeOf(info) == CIFS_SUPER_MAGIC || typeOf(info) == SMB2_SUPER_MAGIC;
}

bool isOnWindowsShare(int descriptor) {
  struct statfs info;
  return ::fstatfs(descriptor, &info) == 0 && isWindowsShare(info);
}

// Others may have the file open, and so keep the name under which it is deleted. That is to be a spare one.
void removeAs(const std::string& spare, const std::string& path) {
  const bool isSpare = ::renameat2(AT_FDCWD, path.c_str(), AT_FDCWD, spare.c_str(), RENAME_NOREPLACE) == 0;
  ::unlink((isSpare ? spare : path).c_str());
}
}

bool holds(int descriptor) {
  constexpr std::uint32_t others[] = {NFS_SUPER_MAGIC, SMB_SUPER_MAGIC, V9FS_MAGIC, FUSE_SUPER_MAGIC};
  struct statfs info;
  return ::fstatfs(descriptor, &info) == 0 &&
         (isWindowsShare(info) || std::find(std::begin(others), std::end(others), typeOf(info)) != std::end(others));
}

std::string placeOfReplaced(const std::string& path) {
  return path.substr(0, path.rfind('/') + 1 + 246) + replacedEnding;
}
bool isPlaceOfReplaced(const std::string& path) { return path.ends_with(replacedEnding); }

bool replace(const std::string& from, const std::string& to) {
  struct statfs info;
  if (::statfs(from.c_str(), &info) || !isWindowsShare(info)) return ::rename(from.c_str(), to.c_str()) == 0;
  const std::string replaced = placeOfReplaced(to);
  struct stat old;
  if (::lstat(to.c_str(), &old) == 0)
    removeAs(from + ".replaced", replaced);  // of a process that was killed after both renames
  if (::rename(to.c_str(), replaced.c_str()) && errno != ENOENT) return false;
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
  return errno == EEXIST ||
         (errno == ENOENT && ::statfs(path.substr(0, path.rfind('/') + 1).c_str(), &info) == 0 && isWindowsShare(info));
}

void keepTime(int descriptor) {
  if (!isOnWindowsShare(descriptor)) return;
  timespec times[] = {{0, UTIME_OMIT}, {}};
  ::clock_gettime(CLOCK_REALTIME, &times[1]);
  times[1].tv_nsec -= times[1].tv_nsec % 1000;  // the share has no smaller units
  [[maybe_unused]] const int ignored = ::futimens(descriptor, times);
}

void refreshName(const std::string& path) {
  const std::string folder = folderOf(path);
  struct statfs info;
  if (::statfs(folder.c_str(), &info)) return;
  if (typeOf(info) == NFS_SUPER_MAGIC) refreshState(AT_FDCWD, folder);
  if (isWindowsShare(info) && !isNameKnown(path)) readNames(folder);
}

void refreshState(int descriptor) {
  struct statx ignored;
  ::statx(descriptor, "", AT_EMPTY_PATH | AT_STATX_FORCE_SYNC, STATX_BASIC_STATS, &ignored);
}

bool isOfDeletedFile(const std::string& name) { return name.starts_with(".nfs") || name.starts_with(".fuse_hidden"); }
}
