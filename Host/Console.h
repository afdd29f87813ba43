#pragma once
// Runs command lines and prints their messages.
#include <functional>
#include <string>

namespace Host {
class Console {
public:
  // `idle` is called after each command and while the input is quiet; it returns whether it found work.
  explicit Console(std::function<bool()> idle);
  bool runLine(const std::wstring& line);  // whether the command succeeded
  bool runInput();                         // standard input to its end; a terminal gets a prompt
  bool runFile(const std::string& path);   // ends at the first command that fails, and names it

private:
  bool runLines(int file, const std::string& prompt, const std::string& commandFile = {});
  std::function<bool()> m_idle;
  bool m_replays = false;  // true while a command file runs; then each IReplayObserver hears of each command
};
}
