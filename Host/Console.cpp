#include "Host/Console.h"

#include "Host/Help.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"
#include "Platform/Commands/Transcripts.h"

#include <boost/algorithm/string.hpp>
#include <boost/filesystem/operations.hpp>
#include <fcntl.h>
#include <iostream>
#include <optional>
#include <poll.h>
#include <sys/stat.h>
#include <unistd.h>

namespace Host {
namespace {
void print(const std::wstring& message) {
  // Std::cout is always used, since one line on std::wcout would silence it for good.
  std::string text = boost::replace_all_copy(Qv::ToHString(message), "\r\n", "\n");
  if (!text.empty() && text.back() != '\n') text += '\n';
  std::cout << text << std::flush;
}

// At a terminal, lines of the log would break into those that the user types. Each session begins a new file.
void logToFile() {
  const auto log = Qv::PathInfo::userDataDirectory() / "log.txt";
  boost::system::error_code ignored;
  boost::filesystem::remove(log, ignored);
  Qv::AppLogMgr::file(log);
}

// Reads the lines of a file descriptor. While it waits for them, it lets the application work.
class LineReader {
public:
  LineReader(int file, const std::function<bool()>& idle) : m_file(file), m_idle(idle) {}

  std::optional<std::string> next() {
    for (;;) {
      if (const std::size_t end = m_text.find('\n', m_begin); end != std::string::npos) {
        std::string line = m_text.substr(m_begin, end - m_begin);
        m_begin = end + 1;
        return line;
      }
      m_text.erase(0, std::exchange(m_begin, 0));
      if (!readMore()) return m_text.empty() ? std::nullopt : std::optional(std::exchange(m_text, {}));
    }
  }

private:
  bool readMore() {
    pollfd input{m_file, POLLIN, 0};
    // When there was work, more often follows, since each document that is backed up needs a delivery. So the next look
    // comes soon.
    for (int milliseconds = 1; poll(&input, 1, milliseconds) == 0;)
      milliseconds = m_idle() ? 1 : std::min(2 * milliseconds, 100);
    char bytes[1 << 14];
    const ssize_t count = read(m_file, bytes, sizeof bytes);
    if (count > 0) m_text.append(bytes, static_cast<std::size_t>(count));
    return count > 0;
  }

  const int m_file;
  const std::function<bool()>& m_idle;
  std::string m_text;
  std::size_t m_begin = 0;
};
}

Console::Console(std::function<bool()> idle) : m_idle(std::move(idle)) { Qv::TextCommandMgr::get()->output(print); }

bool Console::runLine(const std::wstring& line) {
  const std::wstring trimmed = boost::trim_copy(line);
  if (trimmed == L"help" || trimmed.starts_with(L"help ")) {
    std::wstring text;
    const bool found = help(boost::trim_copy(trimmed.substr(4)), text);
    print(text);
    return found;
  }
  if (m_replays) Qv::IReplayObserver::notify(&Qv::IReplayObserver::onBeginReplayCommand);
  const bool succeeded = Qv::TextCommandMgr::get()->executeCommand(trimmed).code == 0;
  m_idle();
  if (m_replays) Qv::IReplayObserver::notify(&Qv::IReplayObserver::onEndReplayCommand);
  return succeeded;
}

// A command file ends at the first failure: the commands after it would meet another document than their author meant.
bool Console::runLines(int file, const std::string& prompt, const std::string& commandFile) {
  bool succeeded = true;
  LineReader lines(file, m_idle);
  for (int number = 1;; ++number) {
    std::cout << prompt << std::flush;
    const auto next = lines.next();
    if (!next) break;
    const std::wstring line = boost::trim_copy(Qv::ToIString(*next));
    if (line == L"exit") return succeeded;
    if (line.empty() || line[0] == L'#') continue;
    if (runLine(line)) continue;
    succeeded = false;
    if (commandFile.empty()) continue;
    std::cerr << commandFile << ':' << number << ": stopped, because this failed: " << Qv::ToHString(line) << '\n';
    break;
  }
  if (!prompt.empty()) std::cout << std::endl;  // ends the line of the last prompt
  return succeeded;
}

bool Console::runInput() {
  if (!isatty(STDIN_FILENO)) return runLines(STDIN_FILENO, "");
  logToFile();
  std::cout << "Type help to see the commands, exit or Ctrl+D to leave.\n";
  runLines(STDIN_FILENO, "> ");
  return true;  // at a terminal the user has seen what failed
}

bool Console::runFile(const std::string& path) {
  struct stat info;
  const int file = open(path.c_str(), O_RDONLY | O_CLOEXEC);
  if (file < 0 || fstat(file, &info) != 0 || S_ISDIR(info.st_mode)) {
    std::cerr << "Cannot read " << path << '\n';
    return false;
  }
  m_replays = true;
  Qv::IReplayObserver::notify(&Qv::IReplayObserver::onBeginReplayScript);
  const bool succeeded = runLines(file, "", path);
  Qv::IReplayObserver::notify(&Qv::IReplayObserver::onEndReplayScript);
  m_replays = false;
  close(file);
  return succeeded;
}
}
