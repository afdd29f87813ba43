#include "Tests/FailingCall.h"

#include <atomic>
#include <cerrno>
#include <cstdarg>
#include <cstdio>
#include <fcntl.h>
#include <signal.h>
#include <sys/syscall.h>
#include <unistd.h>

namespace {
constinit std::atomic<int> callsLeft = 0;
constinit std::atomic<bool> isDeadly = false;
constinit std::atomic<const std::function<void()>*> callOfOthers = nullptr;
constinit std::atomic<bool> renamesArePlain = false;
constinit std::atomic<bool> readsFail = false;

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

// Never fails by itself.
template <class... Arguments>
int sureCall(long number, Arguments... arguments) {
  const bool counts = isDeadly || callOfOthers;
  return static_cast<int>(counts ? call(0, number, arguments...) : ::syscall(number, arguments...));
}

int refuse(int error) {
  errno = error;
  return -1;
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

FailingReads::FailingReads() { readsFail = true; }
FailingReads::~FailingReads() { readsFail = false; }

// The program's functions come before those of the C library, for the libraries too.
extern "C" {
ssize_t read(int file, void* to, std::size_t count) {
  if (!readsFail) return ::syscall(SYS_read, file, to, count);
  errno = ESRCH;
  return -1;
}
ssize_t pwrite(int file, const void* from, std::size_t count, off_t at) {
  return call(ENOSPC, SYS_pwrite64, file, from, count, at);
}
ssize_t copy_file_range(int from, off64_t* fromAt, int to, off64_t* toAt, std::size_t count, unsigned flags) {
  return call(EIO, SYS_copy_file_range, from, fromAt, to, toAt, count, flags);
}
int memfd_create(const char* name, unsigned flags) noexcept {
  return static_cast<int>(call(EMFILE, SYS_memfd_create, name, flags));
}
int fsync(int file) { return static_cast<int>(call(EIO, SYS_fsync, file)); }
int rename(const char* from, const char* to) noexcept { return static_cast<int>(call(EACCES, SYS_rename, from, to)); }
int unlink(const char* path) noexcept { return sureCall(SYS_unlink, path); }
int link(const char* from, const char* to) noexcept {
  return renamesArePlain ? refuse(EPERM) : sureCall(SYS_link, from, to);
}
int renameat2(int fromAt, const char* from, int toAt, const char* to, unsigned flags) noexcept {
  return renamesArePlain ? refuse(EINVAL) : sureCall(SYS_renameat2, fromAt, from, toAt, to, flags);
}
int lsetxattr(const char* path, const char* name, const void* value, std::size_t size, int flags) noexcept {
  return sureCall(SYS_lsetxattr, path, name, value, size, flags);
}
int lremovexattr(const char* path, const char* name) noexcept { return sureCall(SYS_lremovexattr, path, name); }
int fremovexattr(int file, const char* name) noexcept { return sureCall(SYS_fremovexattr, file, name); }
int open(const char* path, int flags, ...) {
  if (!(flags & O_CREAT)) return static_cast<int>(::syscall(SYS_open, path, flags));
  std::va_list arguments;
  va_start(arguments, flags);
  const mode_t mode = va_arg(arguments, mode_t);
  va_end(arguments);
  return static_cast<int>(call(EACCES, SYS_open, path, flags, mode));
}
}
