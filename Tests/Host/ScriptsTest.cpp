// Runs each script of the folder Scripts in a process and a folder of its own. A script fails when it raises an
// exception, and when anything is printed, such as an alert or the report of a sanitizer.
#include "Tests/Host/RunHost.h"
#include "Tests/TemporaryFolder.h"

#include <algorithm>
#include <gtest/gtest.h>
#include <vector>

namespace {
std::filesystem::path scriptsFolder() {
  return std::filesystem::read_symlink("/proc/self/exe").parent_path() / "../../../Tests/Host/Scripts";
}

std::vector<std::string> scriptNames() {
  std::vector<std::string> names;
  for (const auto& file : std::filesystem::directory_iterator(scriptsFolder()))
    if (file.path().extension() == ".py" && file.path().stem() != "helpers") names.push_back(file.path().stem());
  std::sort(names.begin(), names.end());
  return names;
}

using Script = testing::TestWithParam<std::string>;

TEST_P(Script, Runs) {
  const TemporaryFolder folder;
  setenv("PYTHONDONTWRITEBYTECODE", "1", /*overwrite*/ 1);
  const HostResult result =
      runHost("--home home --python " + (scriptsFolder() / (GetParam() + ".py")).string(), folder.path());
  EXPECT_EQ(result.output, "");
  EXPECT_EQ(result.exitCode, 0);
}

INSTANTIATE_TEST_SUITE_P(Host, Script, testing::ValuesIn(scriptNames()), [](const auto& name) { return name.param; });
}
