#pragma once
// Runs a test in a process of its own until that is killed. The process finds the folder that it shares with others in
// QV_KILL_PLACE, and its seed in QV_KILL_SEED. It prints "works" when it has checked what earlier processes have left.
#include <chrono>
#include <csignal>
#include <cstdlib>
#include <fcntl.h>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <string>
#include <sys/wait.h>
#include <thread>
#include <unistd.h>
#include <utility>

namespace Qv {
class KilledProcess {
public:
  static std::filesystem::path program() { return std::filesystem::read_symlink("/proc/self/exe"); }

  // The program may be a copy of this one that has another name. The log lies beside the place.
  KilledProcess(const std::string& test, const std::filesystem::path& place, unsigned seed,
                const std::filesystem::path& program = KilledProcess::program())
      : m_log(place.string() + "." + program.filename().string() + ".log") {
    const std::string filter = "--gtest_filter=" + test;
    std::filesystem::remove(m_log);  // an earlier process may have left a log
    m_process = fork();
    if (m_process != 0) return;
    // These would make the process skip its one test.
    for (const char* const name : {"GTEST_TOTAL_SHARDS", "GTEST_SHARD_INDEX"}) ::unsetenv(name);
    ::setenv("QV_KILL_PLACE", place.c_str(), /*overwrite*/ 1);
    ::setenv("QV_KILL_SEED", std::to_string(seed).c_str(), /*overwrite*/ 1);
    const int log = ::open(m_log.c_str(), O_WRONLY | O_CREAT | O_TRUNC, 0666);
    ::dup2(log, STDOUT_FILENO);
    ::dup2(log, STDERR_FILENO);
    ::execl(program.c_str(), program.c_str(), filter.c_str(), "--gtest_also_run_disabled_tests", nullptr);
    _exit(127);
  }
  ~KilledProcess() {
    if (m_process == 0) return;
    ::kill(m_process, SIGKILL);
    const int status = wait();
    const std::string text = log();
    EXPECT_TRUE(WIFSIGNALED(status) && WTERMSIG(status) == SIGKILL && text.find(": Failure") == text.npos)
        << "status " << status << "\n"
        << text;
  }
  KilledProcess(const KilledProcess&) = delete;
  KilledProcess& operator=(const KilledProcess&) = delete;

  void waitUntilItWorks() const {
    siginfo_t ended{};
    while (ended.si_pid == 0 && log().find("works") == std::string::npos) {
      std::this_thread::sleep_for(std::chrono::milliseconds(5));
      ::waitid(P_PID, static_cast<id_t>(m_process), &ended, WEXITED | WNOHANG | WNOWAIT);
    }
  }
  int wait() {
    int status = 0;
    ::waitpid(std::exchange(m_process, 0), &status, 0);
    return status;
  }
  std::string log() const {
    std::ifstream file(m_log);
    return {std::istreambuf_iterator<char>(file), {}};
  }

private:
  const std::filesystem::path m_log;
  pid_t m_process;
};
}
