#include "Tests/FailingCall.h"

#include <algorithm>
#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <cstring>
#include <dirent.h>
#include <dlfcn.h>
#include <fcntl.h>
#include <filesystem>
#include <linux/magic.h>
#include <mutex>
#include <signal.h>
#include <sys/file.h>
#include <sys/stat.h>
#include <sys/statfs.h>
#include <sys/syscall.h>
#include <unistd.h>
#include <utility>
#include <vector>

namespace {
constinit std::atomic<int> callsLeft = 0;
constinit std::atomic<bool> isDeadly = false;
constinit std::atomic<const std::function<void()>*> callOfOthers = nullptr;
constinit std::atomic<bool> renamesArePlain = false;
constinit std::atomic<const char*> undeletable = nullptr;
constinit std::atomic<int> errorOfReads = 0;
constinit std::atomic<ino_t> onlyUnreadable = 0;
constinit std::atomic<bool> isLossKnown = false;
constinit std::atomic<bool> isShare = false;
constinit std::atomic<int> questionsForKind = 0;
// The type of the drive that all files seem to be on; 0 when they are on their real drive, or on a share.
constinit std::atomic<int> otherDrive = 0;
// The next variables are about a file that another machine has replaced or moved away, while this machine still finds
// the former one.
constinit std::atomic<const char*> staleName = nullptr;
constinit std::atomic<int> looksAtGone = 0;  // how often this machine still finds a file that was moved away
constinit std::atomic<bool> isStaleNameDoubted = false;  // true after a failed deletion: the next open asks the share
struct stat staleInfo;
// True when a look at the name gets the handle of the last look, which leads to the former file.
constinit std::atomic<bool> isLookShared = false;

constinit std::atomic<const char*> outdatedName = nullptr;
// The number of opens for writing that are still to come; the first one fails.
constinit std::atomic<int> opensOfMissing = 0;
// The first process that opens the outdated name for writing gets this file.
constinit std::atomic<int> formerFile = -1;
constinit std::atomic<bool> isNameOutdated = false;
constinit std::atomic<bool> isInfoOutdated = false, isInfoKnownToDrive = false;
struct stat outdatedInfo;

bool isStale(const char* path) {
  const char* const stale = staleName;
  return stale && std::strcmp(path, stale) == 0;
}

bool isUndeletable(const char* path) {
  const char* const file = undeletable;
  return file && std::strcmp(path, file) == 0;
}

template <class... Arguments>
long call(int error, long number, Arguments... arguments) {
  if (callsLeft > 0 && --callsLeft == 0) {
    if (isDeadly) ::raise(SIGKILL);
    if (!callOfOthers) {
      errno = error;
      return -1;
    }
    (*callOfOthers)();
  }
  return ::syscall(number, arguments...);
}

// The real system call, which never fails by itself.
template <class... Arguments>
int sureCall(long number, Arguments... arguments) {
  const bool counts = isDeadly || callOfOthers;
  return static_cast<int>(counts ? call(0, number, arguments...) : ::syscall(number, arguments...));
}

int refuse(int error) {
  errno = error;
  return -1;
}

int tellType(int result, struct statfs* info) {
  ++questionsForKind;
  if (isShare && result == 0) info->f_type = SMB2_SUPER_MAGIC;
  if (otherDrive != 0 && result == 0) info->f_type = otherDrive;
  return result;
}

bool isOpenHere(const struct stat& wanted) {
  struct stat info;
  for (int file = 0; file < 1024; ++file)
    if (::fstat(file, &info) == 0 && info.st_ino == wanted.st_ino && info.st_dev == wanted.st_dev) return true;
  return false;
}

bool isOpenHere(const char* path) {
  struct stat wanted;
  return ::syscall(SYS_stat, path, &wanted) == 0 && isOpenHere(wanted);
}

// The names of files that were deleted on a share. A file keeps its name until all have closed it.
class NamesOfDeleted {
public:
  static NamesOfDeleted& get() {
    static auto& names = *new NamesOfDeleted;
    return names;
  }
  void add(const char* path) {
    const std::lock_guard lock(m_mutex);
    struct stat info;
    if (::syscall(SYS_lstat, path, &info) == 0) m_names.emplace_back(path, info);
  }
  bool has(const char* path) {
    const std::lock_guard lock(m_mutex);
    return std::ranges::any_of(m_names, [&](const auto& one) { return one.first == path && isOpenHere(one.second); });
  }

private:
  std::mutex m_mutex;
  std::vector<std::pair<std::string, struct stat>> m_names;
};

int errorOfReading(int file) {
  struct stat info;
  const ino_t only = onlyUnreadable;
  return errorOfReads && only && (::syscall(SYS_fstat, file, &info) || info.st_ino != only) ? 0 : errorOfReads.load();
}

// Whether another process has locked bytes in that range. On a share nobody else can read locked bytes.
bool isLockedByOthers(int file, std::size_t count, off_t at) {
  struct flock wanted {};
  wanted.l_type = F_RDLCK;
  wanted.l_start = at;
  wanted.l_len = static_cast<off_t>(count);
  return ::fcntl(file, F_OFD_GETLK, &wanted) == 0 && wanted.l_type == F_WRLCK;
}

// Whether the bytes are locked, even by the same descriptor: on a share no lock takes the place of another one.
bool isLockedAtAll(int file, struct flock wanted) {
  const std::string path = "/proc/self/fd/" + std::to_string(file);
  const int other = static_cast<int>(::syscall(SYS_open, path.c_str(), O_RDWR));
  const bool isLocked =
      wanted.l_type == F_WRLCK && ::syscall(SYS_fcntl, other, F_OFD_GETLK, &wanted) == 0 && wanted.l_type != F_UNLCK;
  ::close(other);
  return isLocked;
}
}

FailingCall::FailingCall(int number, bool kills) {
  isDeadly = kills;
  callsLeft = number;
}
FailingCall::~FailingCall() { callsLeft = 0; }
bool FailingCall::hasFailed() const { return callsLeft <= 0; }

CallOfOthers::CallOfOthers(int number, std::function<void()> action) : m_action(std::move(action)) {
  callOfOthers = &m_action;
  callsLeft = number;
}
CallOfOthers::~CallOfOthers() {
  callsLeft = 0;
  callOfOthers = nullptr;
}
bool CallOfOthers::hasCome() const { return callsLeft <= 0; }

PlainRenames::PlainRenames() { renamesArePlain = true; }
PlainRenames::~PlainRenames() { renamesArePlain = false; }

WindowsShare::WindowsShare() { isShare = true; }
WindowsShare::~WindowsShare() {
  isShare = false;
  staleName = nullptr;
}

int WindowsShare::questionsForKind() { return ::questionsForKind; }

// Sets the times as the share has them, which knows no smaller units than microseconds.
void WindowsShare::tellOwnTimes(const std::string& folder) {
  for (const auto& file : std::filesystem::directory_iterator(folder)) {
    struct stat info;
    if (::lstat(file.path().c_str(), &info) || info.st_mtim.tv_nsec % 1000 == 0) continue;
    const timespec times[] = {{0, UTIME_OMIT}, {info.st_mtim.tv_sec, info.st_mtim.tv_nsec / 1000 * 1000}};
    ::utimensat(AT_FDCWD, file.path().c_str(), times, 0);
  }
}

void WindowsShare::renameElsewhere(const std::string& from, const std::string& to, bool hasJustLooked) {
  isLookShared = hasJustLooked;
  static std::string name;
  const bool isGone = ::stat(to.c_str(), &staleInfo) != 0;
  if (isGone) ::stat(from.c_str(), &staleInfo);
  looksAtGone = isGone ? 3 : 0;
  name = isGone ? from : to;
  ::syscall(SYS_rename, from.c_str(), to.c_str());
  staleName = name.c_str();
}

OutdatedDrive::OutdatedDrive(EType type, const std::string& file) {
  static std::string name;
  outdatedName = (name = file).c_str();
  ::stat(file.c_str(), &outdatedInfo);
  opensOfMissing = type == eNfs ? 2 : 0;
  if (type == eNfs3) formerFile = ::open(file.c_str(), O_RDWR | O_CLOEXEC);
  isNameOutdated = type == eNfs3;
  isInfoOutdated = type == eSshfs;
  isInfoKnownToDrive = false;
  otherDrive = type == eSshfs ? FUSE_SUPER_MAGIC : NFS_SUPER_MAGIC;
}
OutdatedDrive::~OutdatedDrive() {
  otherDrive = opensOfMissing = 0;
  isNameOutdated = isInfoOutdated = false;
}

UndeletableFile::UndeletableFile(std::string file) : m_file(std::move(file)) { undeletable = m_file.c_str(); }
UndeletableFile::~UndeletableFile() { undeletable = nullptr; }

FailingReads::FailingReads(int error, const std::string& file) {
  struct stat info {};
  if (!file.empty()) ::lstat(file.c_str(), &info);
  onlyUnreadable = info.st_ino;
  errorOfReads = error;
}
FailingReads::~FailingReads() {
  errorOfReads = 0;
  isLossKnown = false;
}

// The program's own functions come before those of the C library, and the libraries call them, too.
extern "C" {
ssize_t read(int file, void* to, std::size_t count) {
  const int error = errorOfReading(file);
  return error ? refuse(error) : ::syscall(SYS_read, file, to, count);
}
ssize_t pread(int file, void* to, std::size_t count, off_t at) {
  if (const int error = errorOfReading(file)) return refuse(error);
  return isShare && isLockedByOthers(file, count, at) ? refuse(EACCES) : ::syscall(SYS_pread64, file, to, count, at);
}
ssize_t pwrite(int file, const void* from, std::size_t count, off_t at) {
  return call(ENOSPC, SYS_pwrite64, file, from, count, at);
}
ssize_t copy_file_range(int from, off64_t* fromAt, int to, off64_t* toAt, std::size_t count, unsigned flags) {
  if (const int error = errorOfReading(from)) return refuse(error);
  return call(EIO, SYS_copy_file_range, from, fromAt, to, toAt, count, flags);
}
int memfd_create(const char* name, unsigned flags) noexcept {
  return static_cast<int>(call(EMFILE, SYS_memfd_create, name, flags));
}
int fsync(int file) { return static_cast<int>(call(EIO, SYS_fsync, file)); }
int rename(const char* from, const char* to) noexcept {
  if (isShare && NamesOfDeleted::get().has(to)) return refuse(EACCES);
  struct stat one, other;
  if ((isStale(from) || isStale(to)) && ::stat(from, &one) == 0 && ::stat(to, &other) == 0 &&
      one.st_ino == other.st_ino)
    return 0;  // as far as this machine knows, both are names of one file
  if (isStale(to)) staleName = nullptr;
  if (!isShare || !isOpenHere(to)) return static_cast<int>(call(EACCES, SYS_rename, from, to));
  ::syscall(SYS_unlink, to);
  return refuse(EACCES);
}
int stat(const char* path, struct stat* info) noexcept {
  if (isNameOutdated && std::strcmp(path, outdatedName) == 0) {
    *info = outdatedInfo;
    return 0;
  }
  if (!isStale(path)) return static_cast<int>(::syscall(SYS_stat, path, info));
  *info = staleInfo;
  if (looksAtGone > 0 && !isOpenHere(staleInfo) && --looksAtGone == 0) staleName = nullptr;
  return 0;
}
// A file that another machine has deleted on NFS looks whole until somebody asks the server.
int fstat(int file, struct stat* info) noexcept {
  if (isLossKnown) return refuse(ESTALE);
  const int result = static_cast<int>(::syscall(SYS_fstat, file, info));
  if (isInfoOutdated && info->st_ino == outdatedInfo.st_ino) *info = outdatedInfo;
  return result;
}
int statx(int folder, const char* path, int flags, unsigned wanted, struct statx* info) noexcept {
  if ((flags & AT_STATX_FORCE_SYNC) && errorOfReads == ESTALE) isLossKnown = true;
  if (isLossKnown) return refuse(ESTALE);
  if ((flags & AT_STATX_FORCE_SYNC) && isInfoKnownToDrive) isInfoOutdated = false;
  const int result = static_cast<int>(::syscall(SYS_statx, folder, path, flags, wanted, info));
  if (isShare || otherDrive != 0) info->stx_dev_major += 1 + otherDrive;  // makes it look like another drive
  return result;
}
// A network share doesn't count the folders inside a folder.
int lstat(const char* path, struct stat* info) noexcept {
  const int result = static_cast<int>(::syscall(SYS_lstat, path, info));
  if (isShare && result == 0 && S_ISDIR(info->st_mode)) info->st_nlink = 2;
  return result;
}
int faccessat(int folder, const char* path, int mode, int flags) noexcept {
  static const auto original = reinterpret_cast<int (*)(int, const char*, int, int)>(::dlsym(RTLD_NEXT, "faccessat"));
  if (opensOfMissing == 1 && std::strcmp(path, outdatedName) == 0) return refuse(ENOENT);
  return isStale(path) ? 0 : original(folder, path, mode, flags);
}
int access(const char* path, int mode) noexcept { return ::faccessat(AT_FDCWD, path, mode, 0); }
DIR* opendir(const char* path) {
  static const auto original = reinterpret_cast<DIR* (*)(const char*)>(::dlsym(RTLD_NEXT, "opendir"));
  if (looksAtGone == 0) staleName = nullptr;
  return original(path);
}
int statfs(const char* path, struct statfs* info) noexcept {
  return tellType(static_cast<int>(::syscall(SYS_statfs, path, info)), info);
}
int fstatfs(int file, struct statfs* info) noexcept {
  return tellType(static_cast<int>(::syscall(SYS_fstatfs, file, info)), info);
}
int fcntl(int file, int command, ...) {
  std::va_list arguments;
  va_start(arguments, command);
  void* const argument = va_arg(arguments, void*);
  va_end(arguments);
  const bool locks = isShare && command == F_OFD_SETLK;
  if (locks && isLockedAtAll(file, *static_cast<const struct flock*>(argument))) return refuse(EACCES);
  return static_cast<int>(::syscall(SYS_fcntl, file, command, argument));
}
int flock(int file, int operation) noexcept {
  struct stat info;
  const bool isOtherMachines = isShare && ::fstat(file, &info) == 0 && S_ISDIR(info.st_mode);
  return isOtherMachines ? 0 : static_cast<int>(::syscall(SYS_flock, file, operation));
}
int unlink(const char* path) noexcept {
  if (isUndeletable(path)) return refuse(EPERM);
  if (isShare) NamesOfDeleted::get().add(path);
  if (isStale(path)) isStaleNameDoubted = true;
  return sureCall(SYS_unlink, path);
}
int unlinkat(int folder, const char* path, int flags) noexcept {
  return isUndeletable(path) ? refuse(EPERM) : static_cast<int>(::syscall(SYS_unlinkat, folder, path, flags));
}
int link(const char* from, const char* to) noexcept {
  return renamesArePlain ? refuse(EPERM) : sureCall(SYS_link, from, to);
}
int renameat2(int fromAt, const char* from, int toAt, const char* to, unsigned flags) noexcept {
  if (isShare && NamesOfDeleted::get().has(to)) return refuse(EACCES);
  if (isStale(to)) return refuse(EEXIST);
  return renamesArePlain ? refuse(EINVAL) : sureCall(SYS_renameat2, fromAt, from, toAt, to, flags);
}
int lsetxattr(const char* path, const char* name, const void* value, std::size_t size, int flags) noexcept {
  return sureCall(SYS_lsetxattr, path, name, value, size, flags);
}
int lremovexattr(const char* path, const char* name) noexcept { return sureCall(SYS_lremovexattr, path, name); }
int fremovexattr(int file, const char* name) noexcept { return sureCall(SYS_fremovexattr, file, name); }
int open(const char* path, int flags, ...) {
  if (isStale(path) && isStaleNameDoubted.exchange(false)) staleName = nullptr;
  const bool sharesHandle = isLookShared && (flags & O_APPEND);
  if (isStale(path) && !sharesHandle && (looksAtGone == 0 || isOpenHere(staleInfo))) return refuse(EINVAL);
  if ((flags & O_WRONLY) && opensOfMissing > 0 && std::strcmp(path, outdatedName) == 0 && --opensOfMissing == 1)
    return refuse(ENOENT);
  if ((flags & O_WRONLY) && isNameOutdated && std::strcmp(path, outdatedName) == 0) {
    if (const int former = formerFile.exchange(-1); former >= 0) return former;
    isNameOutdated = false;
  }
  if (std::strncmp(path, "/proc/self/fd/", 14) == 0 || (isInfoOutdated && std::strcmp(path, outdatedName) == 0))
    isInfoKnownToDrive = true;
  if (!(flags & O_CREAT)) return static_cast<int>(::syscall(SYS_open, path, flags));
  if (isShare && NamesOfDeleted::get().has(path)) return refuse(ENOENT);
  std::va_list arguments;
  va_start(arguments, flags);
  const mode_t mode = va_arg(arguments, mode_t);
  va_end(arguments);
  return static_cast<int>(call(EACCES, SYS_open, path, flags, mode));
}
}
