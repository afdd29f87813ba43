/*
 * Sends log entries to a file or standard error and to an optional receiver. The appLog functions
 * pass their entry to add, which copies the current file and receiver under a lock and uses them
 * after releasing it. Both can therefore be exchanged at any time while other threads log. Logging
 * throws nothing to its caller: exceptions on the way are swallowed.
 */
#include "Platform/Base/AppLog.h"

#include "Platform/Base/OS.h"
#include "Platform/Base/Text.h"

#include <ctime>
#include <fcntl.h>
#include <memory>
#include <mutex>
#include <unistd.h>

namespace Qv {
namespace {
// Closes the descriptor when the last shared pointer goes, so a thread that is still writing keeps
// an open file even after the log has switched to another.
struct LogFile {
  int descriptor;
  ~LogFile() { ::close(descriptor); }
};
using Receiver = std::function<void(const AppLogMgr::Entry&)>;

// The lock is held only while the two pointers are copied or exchanged.
struct Log {
  std::mutex mutex;
  std::shared_ptr<const LogFile> file;
  std::shared_ptr<const Receiver> receiver;
};
// Never destroyed, since destructors of static objects may still log at exit.
Log& log() {
  static Log& log = *new Log;
  return log;
}

std::string head(const AppLogMgr::Entry& entry) {
  timespec now{};
  ::clock_gettime(CLOCK_REALTIME, &now);
  std::tm utc{};
  ::gmtime_r(&now.tv_sec, &utc);
  char time[32];
  std::strftime(time, sizeof time, "%Y-%m-%dT%H:%M:%S.", &utc);
  // Adding 1000 and cutting the first digit pads the milliseconds: 7 becomes "1007", then "007".
  std::string line = time + std::to_string(1000 + now.tv_nsec / 1000000).substr(1) + "Z " + std::to_string(::getpid()) +
                     " " + OS::platformThreadName() + " " + std::to_string(entry.type) + " ";
  // A line number of 0 is left out; without a scope no place is given at all.
  if (!entry.scope.empty()) line += entry.scope + (entry.line ? ":" + std::to_string(entry.line) : "") + ": ";
  return line;
}

// Writes the entry with a single call, so that processes can share the file. Its further lines are indented, so that no
// text looks like an entry of its own.
void writeLine(int descriptor, const AppLogMgr::Entry& entry) {
  std::string line = head(entry);
  for (char c : ToHString(entry.text)) {
    if (c == '\r') continue;
    line += c;
    if (c == '\n') line += "    ";
  }
  line += '\n';
  [[maybe_unused]] const ssize_t written = ::write(descriptor, line.data(), line.size());
}

void add(const AppLogMgr::Entry& entry) {
  std::shared_ptr<const LogFile> file;
  std::shared_ptr<const Receiver> receiver;
  {
    const std::lock_guard lock(log().mutex);
    file = log().file;
    receiver = log().receiver;
  }
  // Without a file, warnings and graver entries go to standard error and others reach only the
  // receiver.
  if (file || entry.type <= AppLogMgr::eWarning) writeLine(file ? file->descriptor : STDERR_FILENO, entry);

  // True while the receiver runs: what it logs itself is written, but not sent to it.
  static thread_local bool receiving = false;
  if (!receiver || receiving) return;
  receiving = true;
  // An exception that escaped here would leave `receiving` true and silence the receiver on this
  // thread for good.
  try {
    (*receiver)(entry);
  } catch (...) {}
  receiving = false;
}
}

AppLogMgr* AppLogMgr::get() {
  static AppLogMgr manager;
  return &manager;
}

// Lets callers avoid building a text that would go nowhere; it must agree with the conditions in
// add.
bool AppLogMgr::isHeard(int type) {
  if (type <= eWarning) return true;
  const std::lock_guard lock(log().mutex);
  return log().file || log().receiver;
}

void AppLogMgr::appLog(int type, const std::wstring& text) { appLogEx(type, text, ""); }
void AppLogMgr::appLog(int type, const std::string& text) { appLogEx(type, text, ""); }

void AppLogMgr::appLogEx(int type, const std::wstring& text, const char* scope, int line) {
  try {
    add({type, text, scope ? scope : "", line});
  } catch (...) {  // out of memory: nothing can be said
  }
}
void AppLogMgr::appLogEx(int type, const std::string& text, const char* scope, int line) {
  try {
    // The conversion stands inside the try block because it can throw as well.
    add({type, ToIString(text), scope ? scope : "", line});
  } catch (...) {}
}

void AppLogMgr::file(const boost::filesystem::path& path) {
  std::shared_ptr<const LogFile> file;
  if (!path.empty()) {
    // O_APPEND puts each write at the file's current end, which several processes sharing it
    // depend on. A new file is accessible to its owner only.
    const int descriptor = ::open(path.c_str(), O_WRONLY | O_CREAT | O_APPEND | O_CLOEXEC, 0600);
    // Returns before the exchange, so the previous file stays in use and receives this message.
    if (descriptor < 0) return appLog(eFailure, formatText(L"The log file %1% cannot be opened.", path.wstring()));
    file.reset(new LogFile{descriptor});
  }
  const std::lock_guard lock(log().mutex);
  // An empty path swaps in a null pointer, which ends logging to a file.
  log().file.swap(file);
}

void AppLogMgr::receiver(std::function<void(const Entry&)> receiver) {
  std::shared_ptr<const Receiver> made;
  if (receiver) made = std::make_shared<const Receiver>(std::move(receiver));
  const std::lock_guard lock(log().mutex);
  log().receiver.swap(made);
}
}
