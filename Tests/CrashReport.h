#pragma once
// Notes what a test was doing that can crash in many places, and prints that at a crash. Only one may exist at a time.
#include <array>
#include <csignal>
#include <string>
#include <tuple>
#include <unistd.h>

namespace Qv {
class CrashReport {
public:
  explicit CrashReport(const std::string& steps) { s_pSteps = &steps; }
  ~CrashReport() { s_pSteps = nullptr; }
  CrashReport(const CrashReport&) = delete;
  CrashReport& operator=(const CrashReport&) = delete;

  static void install() {
    struct sigaction action {};
    action.sa_handler = tell;
    for (const int signal : {SIGSEGV, SIGABRT, SIGBUS, SIGFPE}) ::sigaction(signal, &action, &s_former[signal]);
  }

private:
  // Prints the steps and restores the former handler. Then the same fault comes again, and ends the program as usual.
  static void tell(int signal) {
    ::sigaction(signal, &s_former[signal], nullptr);
    if (s_pSteps) std::ignore = ::write(STDERR_FILENO, s_pSteps->data(), s_pSteps->size());
  }

  static inline const std::string* s_pSteps = nullptr;
  static inline std::array<struct sigaction, NSIG> s_former;
};
}
