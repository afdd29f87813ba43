// The console program, run as a user runs it.
#include <gtest/gtest.h>
#include <boost/filesystem.hpp>
#include <cstdio>

namespace {
struct Result {
  std::string output;
  int exitCode;
};

Result host(const std::string& arguments) {
  const auto program = boost::filesystem::read_symlink("/proc/self/exe").parent_path() / "qvhost";
  FILE* const pipe = popen((program.string() + " 2>&1 " + arguments).c_str(), "r");
  Result result;
  char bytes[4096];
  while (const std::size_t count = fread(bytes, 1, sizeof bytes, pipe)) result.output.append(bytes, count);
  result.exitCode = WEXITSTATUS(pclose(pipe));
  return result;
}

TEST(Host, calls) {
  const std::string on = "Repair mode is on\n", off = "Repair mode is off\n", unknown = "Unknown command: No.Such\n";
  const struct {
    std::string arguments, output;
    int exitCode;
  } cases[] = {
      {"'Options.RepairMode /on' Options.RepairMode", on + on, 0},
      {"No.Such Options.RepairMode", unknown + off, 1},
      {"- <<END\n\n # a comment\r\nOptions.RepairMode /on\r\nOptions.RepairMode\nEND", on + on, 0},
      {"</dev/null", "", 0},
      {"-f /no/such/file", "Cannot read /no/such/file\n", 1},
      {"help options.repairmode",
       "Options.RepairMode  [/on] [/off] Repairs documents while they are opened, or shows whether it does\n", 0},
      {"help Nothing", "There is no group or command Nothing. Type help to see the groups.\n", 1},
      {"--test NoSuchTest", "There is no test NoSuchTest. qvhost --list shows all.\n", 2},
      {"--category NoSuchCategory", "There are no such tests.\n", 2},
      {"--python /no/such/file", "Cannot read /no/such/file\n", 1},
  };
  for (const auto& [arguments, output, exitCode] : cases) {
    const Result result = host(arguments);
    EXPECT_EQ(result.output, output) << arguments;
    EXPECT_EQ(result.exitCode, exitCode) << arguments;
  }
  for (const char* wrong : {"--tests", "--home", "--list --all", "--test", "--all x"})
    EXPECT_EQ(host(wrong).exitCode, 2) << wrong;
}
}
