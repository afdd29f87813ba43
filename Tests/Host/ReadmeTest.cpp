// A reader must get what the README and the manual show.
#include "Tests/Host/RunHost.h"
#include "Tests/TemporaryFolder.h"

#include <cstring>
#include <filesystem>
#include <fstream>
#include <gtest/gtest.h>
#include <iterator>
#include <pty.h>
#include <regex>
#include <sys/wait.h>
#include <unistd.h>

namespace {
namespace fs = std::filesystem;

// The link leads to the running test program, so the result does not depend on the current folder.
// The console is expected beside it.
fs::path programs() { return fs::read_symlink("/proc/self/exe").parent_path(); }
// The program must lie three folders below the root of the source: /src/a/b/c gives /src.
fs::path source() { return programs() / "../../.."; }

// A page that cannot be opened adds no lines and raises no error. The callers therefore check that
// they have found a minimum of sessions, blocks, names or rows.
std::vector<std::string> linesOf(std::initializer_list<const char*> pages) {
  std::vector<std::string> lines;
  for (const char* const page : pages) {
    std::ifstream file(source() / page);
    for (std::string line; std::getline(file, line);) lines.push_back(line);
  }
  return lines;
}

// Types the text at a terminal without echo, and returns what the console prints there.
std::string typed(const std::string& text) {
  // The process number keeps test programs that run at the same time apart. Calls within one
  // process reuse the name, as each removes the folder at its end.
  const fs::path folder = fs::temp_directory_path() / ("qvtests-readme-" + std::to_string(::getpid()));
  fs::create_directories(folder);
  termios raw{};
  // Raw mode turns the echo off, and also the change of each line feed into a carriage return and
  // line feed. So the output can be compared with the pages as it is. Ctrl-D does not mean the end
  // of the input here, so the text itself has to end the console, as exit does.
  cfmakeraw(&raw);
  int terminal = -1;
  const pid_t console = forkpty(&terminal, nullptr, &raw, nullptr);
  if (console < 0) return "There is no terminal: " + std::string(std::strerror(errno));
  if (console == 0) {
    if (chdir(folder.c_str()) == 0) execl((programs() / "qvhost").c_str(), "qvhost", "--home", "home", nullptr);
    // Reached when the folder or the program is not available. _exit leaves out the exit handlers
    // that the child has inherited from the test program, and the code makes the status check
    // below fail.
    _exit(127);
  }
  EXPECT_EQ(write(terminal, text.data(), text.size()), static_cast<ssize_t>(text.size()));
  std::string output;
  char bytes[4096];
  // On Linux, reading from a terminal whose other side is closed gives an error rather than 0.
  // Both end the loop.
  for (ssize_t count; (count = read(terminal, bytes, sizeof bytes)) > 0;) output.append(bytes, count);
  close(terminal);
  int status = 0;
  waitpid(console, &status, 0);
  EXPECT_EQ(status, 0);
  // The console has ended by now, so nobody works in the folder any more.
  fs::remove_all(folder);
  return output;
}
}

TEST(Readme, ItsSessionsRunAsShown) {
  const std::vector<std::string> lines = linesOf({"README.md", "USING.md"});
  const std::string start = "    $ ./run";
  auto line = std::find(lines.begin(), lines.end(), start);
  // Without this, pages that show no session would pass.
  ASSERT_NE(line, lines.end());
  for (; line != lines.end(); line = std::find(line, lines.end(), start)) {
    std::string commands, shown;
    // A session goes on as long as lines are empty or indented by four spaces.
    for (++line; line != lines.end() && (line->empty() || line->starts_with("    ")); ++line) {
      const std::string text = line->empty() ? "" : line->substr(4);
      // The line "> help" adds "help" to what is typed but only the prompt to what is expected. As
      // nothing is echoed, the answer follows the prompt directly.
      if (text.starts_with("> ")) {
        commands += text.substr(2) + '\n';
        shown += "> ";
      } else {
        shown += text + '\n';
      }
    }
    while (shown.ends_with('\n')) shown.pop_back();  // removes the blank line after the session
    EXPECT_EQ(typed(commands), shown);
  }
}

TEST(Readme, ItsScriptLeavesItsStateToASecondProcess) {
  const TemporaryFolder folder;
  const std::vector<std::string> lines = linesOf({"USING.md"});
  {
    std::ofstream script(folder.path() / "cut.py");
    // The script starts at this import and ends before the first line that is neither empty nor
    // indented. If the import is missing, the script is empty and the comparison of the output
    // fails.
    auto line = std::find(lines.begin(), lines.end(), "    import json");
    for (; line != lines.end() && (line->empty() || line->starts_with("    ")); ++line)
      script << (line->empty() ? "" : line->substr(4)) << '\n';
  }
  const HostResult first = runHost("--home home --python cut.py", folder.path());
  // Undo takes back the second change, so 160000 is what the script leaves behind.
  EXPECT_EQ(first.output, "changed: George 160000\nchanged: George 90000\nundone: George 160000\n");
  EXPECT_EQ(first.exitCode, 0);

  const std::string dump = " DocumentMgt.TraverseDocumentData";
  const HostResult second = runHost("--home home 'DocumentMgt.Open staff.ovx /fullyLoad'" + dump, folder.path());
  // What the second process must find is made independently: a fresh sample in which 150000 is
  // replaced by the salary that the script has left.
  std::string expected = runHost(
                             "--home home 'DocumentMgt.Create OrvidaAssetType' "
                             "'MemberSet.CreateEmployeeSample /inActiveAsset'" +
                                 dump,
                             folder.path())
                             .output;
  expected = std::regex_replace(expected, std::regex("150000"), "160000");
  // Two dumps that both lack the salary would be equal too.
  EXPECT_NE(second.output.find("160000"), std::string::npos);
  // A run of line feeds counts as one, so the dumps may differ in empty lines.
  const std::regex emptySegments("\n+");
  EXPECT_EQ(std::regex_replace(second.output, emptySegments, "\n"), std::regex_replace(expected, emptySegments, "\n"));
}

// Each line of a code block must stand in an example, in the same order. A block may leave out lines.
TEST(Readme, ItsCodeIsThatOfTheExamples) {
  std::vector<std::string> examples;
  for (const fs::directory_entry& file : fs::recursive_directory_iterator(source() / "Examples")) {
    if (!file.is_regular_file()) continue;
    std::ifstream text(file.path());
    examples.emplace_back(std::istreambuf_iterator<char>(text), std::istreambuf_iterator<char>());
  }
  // All lines must come from the same example. The search for a line starts where the one before
  // was found, which keeps the order. The line feed ties the end of a line but not its beginning,
  // so a block may be indented less than the example.
  const auto isExample = [&](const std::vector<std::string>& code) {
    return std::ranges::any_of(examples, [&](const std::string& example) {
      std::size_t found = 0;
      return std::ranges::all_of(code, [&](const std::string& line) {
        return (found = example.find(line + '\n', found)) != std::string::npos;
      });
    });
  };
  int blocks = 0;
  bool isCode = false;
  std::vector<std::string> code;
  for (const std::string& line : linesOf({"README.md", "USING.md"})) {
    // A fence ends a C++ block or may begin one. The closing fence has no language, so it sets
    // isCode to false, and blocks in other languages are passed over.
    if (line.starts_with("```")) {
      if (isCode) {
        EXPECT_TRUE(isExample(code)) << code.front();
        ++blocks;
        code.clear();
      }
      isCode = line == "```cpp";
    } else if (isCode) {
      code.push_back(line);
    }
  }
  EXPECT_GT(blocks, 5);
}

TEST(Readme, FilesThatThePagesNameExist) {
  // Matches a path with at least one folder after a backquote. The first group holds the path
  // without the backquote. More text may follow before the closing one.
  const std::regex name(R"(`(\w+/[\w/]+\.(h|cpp))\b)");
  int names = 0;
  for (const std::string& line : linesOf({"README.md", "USING.md", "ARCHITECTURE.md", "CONTRIBUTING.md"})) {
    for (std::sregex_iterator match(line.begin(), line.end(), name), end; match != end; ++match, ++names) {
      const fs::path path = (*match)[1].str();
      // The pages may leave out the folder DataModel.
      EXPECT_TRUE(fs::exists(source() / path) || fs::exists(source() / "DataModel" / path)) << path;
    }
  }
  EXPECT_GT(names, 50);
}

TEST(Readme, ItsTableNamesWhatExists) {
  // A row has four cells: any text, folders, something in backquotes, and groups. The last may be
  // empty. Header and separator lines lack the backquotes and do not match.
  const std::regex row(R"(\| [^|]+ \| ([^|]+) \| `([^|]+)` \| ([^|]*)\|)"), word(R"(\w+)");
  const std::string help = typed("help\nexit\n");
  int rows = 0;
  for (const std::string& line : linesOf({"README.md"})) {
    std::smatch cells;
    if (!std::regex_match(line, cells, row)) continue;
    ++rows;
    const std::string folders = cells[1], groups = cells[3];
    for (std::sregex_iterator folder(folders.begin(), folders.end(), word), end; folder != end; ++folder)
      EXPECT_TRUE(fs::exists(source() / "DataModel" / folder->str())) << folder->str();
    // The help must have a line with two spaces, the group and another space. The last space keeps
    // a group from being found as the beginning of a longer name.
    for (std::sregex_iterator group(groups.begin(), groups.end(), word), end; group != end; ++group)
      EXPECT_NE(help.find("\n  " + group->str() + " "), std::string::npos) << group->str();
  }
  EXPECT_GT(rows, 5);
}
