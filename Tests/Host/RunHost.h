#pragma once
// Runs the console program as a user does, through a shell.
#include <cstdio>
#include <filesystem>
#include <string>
#include <sys/wait.h>

struct HostResult {
  std::string output;  // standard output and standard error
  int exitCode = 0;
};

inline HostResult runHost(const std::string& arguments, const std::filesystem::path& folder = ".") {
  const auto program = std::filesystem::read_symlink("/proc/self/exe").parent_path() / "qvhost";
  FILE* const pipe = popen(("cd " + folder.string() + " && " + program.string() + " 2>&1 " + arguments).c_str(), "r");
  HostResult result;
  char bytes[4096];
  while (const std::size_t count = fread(bytes, 1, sizeof bytes, pipe)) result.output.append(bytes, count);
  result.exitCode = WEXITSTATUS(pclose(pipe));
  return result;
}
