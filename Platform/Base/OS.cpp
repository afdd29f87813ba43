#include "Platform/Base/OS.h"

#include "Platform/Base/AppLog.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/ThreadLocal.h"
#include "Platform/Base/UniqueString.h"

#include <atomic>
#include <boost/filesystem/directory.hpp>
#include <boost/filesystem/operations.hpp>
#include <cerrno>
#include <cstdlib>
#include <fcntl.h>
#include <fstream>
#include <pthread.h>
#include <sstream>
#include <sys/stat.h>
#include <unistd.h>

namespace Qv::OS {
namespace {
// 0 as long as the UI thread isn't known. The process's main thread becomes the UI thread when it asks first.
std::atomic<pthread_t> s_uiThread{0};

bool isMainThread() {
  static thread_local const bool isMain = ::gettid() == ::getpid();
  return isMain;
}

// Interned, since lines are logged even when a thread's own objects are gone already.
thread_local const UniqueString* t_name = nullptr;
thread_local const UniqueString* t_lastName = nullptr;  // the name that the system shows
}

bool platformIsUIThread() {
  pthread_t ui = s_uiThread.load(std::memory_order_relaxed);
  if (ui) return ui == ::pthread_self();
  return isMainThread() && (s_uiThread.compare_exchange_strong(ui, ::pthread_self()) || ui == ::pthread_self());
}

void platformSetUIThread() { s_uiThread = ::pthread_self(); }

std::uint32_t platformThreadId() {
  static std::atomic<std::uint32_t> last{0};
  static thread_local const std::uint32_t id = ++last;  // the kernel gives its ids again, these are never reused
  return id;
}

namespace {
std::uintptr_t lowestStackAddressToUse() {
  pthread_attr_t attributes;
  if (pthread_getattr_np(pthread_self(), &attributes) != 0) return 1;
  void* lowest = nullptr;
  std::size_t size = 0;
  pthread_attr_getstack(&attributes, &lowest, &size);
  pthread_attr_destroy(&attributes);
  std::size_t usable = size - size / 8;
#ifdef __SANITIZE_THREAD__
  // The thread sanitizer ends a process that is more than 65,536 calls deep.
  usable = std::min<std::size_t>(usable, 3 << 20);
#endif
  return reinterpret_cast<std::uintptr_t>(lowest) + size - usable;
}
}

bool platformStackNearlyFull() {
  // 0: not asked yet. Testing that is cheaper than a guarded initialisation.
  static QV_HOT_THREAD_LOCAL std::uintptr_t lowest = 0;
  if (lowest == 0) [[unlikely]]
    lowest = lowestStackAddressToUse();
  return reinterpret_cast<std::uintptr_t>(__builtin_frame_address(0)) < lowest;
}

// Parallel loops name their threads for every bit of work, and mostly with the same name as before.
void platformThreadSetName(const std::string& name) {
  if (isMainThread()) return;  // the name of the main thread is that of the process
  t_name = !name.empty() && t_lastName && t_lastName->name() == name ? t_lastName : nullptr;
  if (t_name || name.empty()) return;
  t_name = t_lastName = UniqueString::find(name, true);
  const std::size_t colons = name.rfind("::");
  ::pthread_setname_np(::pthread_self(), name.substr(colons == name.npos ? 0 : colons + 2, 15).c_str());
}

std::string platformThreadName() {
  if (isMainThread()) return program_invocation_short_name;
  return t_name ? t_name->name() : std::string();
}

void runNamedThread(const std::string& name, const std::function<void()>& body) {
  platformThreadSetName(name);
  AppLogMgr::appLog(AppLogMgr::eTrace, formatText(L"Thread %1% has been started", name));
  std::string reason;
  try {
    body();
    return AppLogMgr::appLog(AppLogMgr::eTrace, formatText(L"Thread %1% has been ended", name));
  } catch (const std::exception& exception) {
    reason = exception.what();
  } catch (...) {
    reason = "unknown";
  }
  AppLogMgr::appLog(AppLogMgr::eFailure, formatText(L"Thread %1% ended with exception", name));
  AppLogMgr::appLog(AppLogMgr::eWarning, formatText(L"The exception of thread %1%: %2%", name, reason));
}

namespace {
// Reads a file about a process. If that process ends meanwhile, the text is empty. An iterator over the buffer would
// throw then.
std::string readText(const std::string& path) {
  std::ostringstream text;
  text << std::ifstream(path, std::ios::binary).rdbuf();
  return text.str();
}

// Linux uses the ids of ended processes again, and in a container a process gets the same id at every start. The id of
// the boot and the start time of the process tell them apart.
std::uint32_t processIdentity(const std::string& pid) {
  static const std::string& boot = *new std::string(readText("/proc/sys/kernel/random/boot_id"));
  const std::string stat = readText("/proc/" + pid + "/stat");
  std::size_t field = stat.rfind(')');  // the end of field 2, which may hold blanks
  for (int i = 2; i < 22 && field != stat.npos; ++i) field = stat.find(' ', field + 1);
  std::uint32_t hash = 2166136261u;
  for (unsigned char c : boot + pid + (field == stat.npos ? "" : stat.substr(field, stat.find(' ', field + 1) - field)))
    hash = (hash ^ c) * 16777619u;
  return hash ? hash : 1;
}

// Empty for a process of another user, and for a process that has ended.
boost::filesystem::path executable(const std::string& pid) {
  boost::system::error_code none;
  std::string path = boost::filesystem::read_symlink("/proc/" + pid + "/exe", none).string();
  constexpr std::string_view deleted = " (deleted)";
  if (path.ends_with(deleted)) path.resize(path.size() - deleted.size());
  return path;
}
}

std::uint32_t platformProcessId() {
  static const std::uint32_t id = processIdentity(std::to_string(::getpid()));
  return id;
}

std::vector<t_PlatformProcessInfo> getOrvidaProcessses() {
  std::vector<t_PlatformProcessInfo> processes;
  const boost::filesystem::path own = executable("self").filename();
  boost::system::error_code error;
  for (boost::filesystem::directory_iterator i("/proc", error), end; !error && i != end; i.increment(error)) {
    const std::string pid = i->path().filename().string();
    if (pid.find_first_not_of("0123456789") != pid.npos) continue;
    const boost::filesystem::path path = executable(pid);
    if (!path.empty() && path.filename() == own)
      processes.push_back({path.filename().string(), path.string(), processIdentity(pid)});
  }
  return processes;
}

bool platformIsReadOnly(const std::wstring& path) {
  const std::string name = ToHString(path);
  struct stat info;
  if (::stat(name.c_str(), &info) != 0) return false;
  // Looks at the mode first, since the administrator may write everything.
  return (info.st_mode & 0222) == 0 || ::faccessat(AT_FDCWD, name.c_str(), W_OK, AT_EACCESS) != 0;
}

namespace {
bool changeMode(const std::wstring& path, mode_t add, mode_t remove) {
  const std::string name = ToHString(path);
  struct stat info;
  return ::stat(name.c_str(), &info) == 0 && ::chmod(name.c_str(), ((info.st_mode & 07777) | add) & ~remove) == 0;
}
}

bool platformRemoveReadOnly(const std::wstring& path) { return changeMode(path, 0200, 0); }
bool platformMakeReadOnly(const std::wstring& path) { return changeMode(path, 0, 0222); }
bool platformIsLongPath(const std::wstring&) { return false; }
std::wstring platformFixLongPath(const std::wstring& path) { return path; }

std::string platformGetEnvironmentVariable(const std::string& name) {
  const char* value = std::getenv(name.c_str());
  return value ? value : "";
}

bool IsDebuggerPresent() {
  const std::string status = readText("/proc/self/status");
  const std::size_t tracer = status.find("TracerPid:\t");
  return tracer != status.npos && status[tracer + 11] != '0';
}

std::string keyModifiersToString(KeyModifiers modifiers) {
  const std::string control = modifiers & eControl ? "Ctrl" : "", shift = modifiers & eShift ? "Shift" : "";
  return control + (control.empty() || shift.empty() ? "" : "+") + shift;
}

bool hangDetectorSupported() { return false; }
void platformReinitializeHangReporting(unsigned, unsigned) {}
void platformDisableHangReporting() {}
}
