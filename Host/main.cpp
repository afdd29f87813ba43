// The console program: runs text commands, scripts and the built-in tests.
#include "Host/Console.h"
#include "Host/Session.h"
#include "Host/TestRun.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/Scripting.h"
#include "Platform/Commands/Transcripts.h"

#include <boost/algorithm/string/join.hpp>
#include <csignal>
#include <iostream>

namespace {
constexpr const char* usage =
    R"(Usage: qvhost [--home DIR] CALL

  'COMMAND PARAMETERS' ...   runs each argument as a command line; "qvhost help" lists the commands
  (nothing) or -             runs the lines of standard input; at a terminal the log goes to log.txt in the user data
  -f FILE                    runs the lines of a file up to the first that fails; empty lines and lines that begin with
                             # are skipped
  --python FILE ARGUMENTS    runs a Python script

  --list                     lists the built-in tests: name, categories, number, level, source
  --test NAME ...            runs tests
  --category TEXT            runs the tests of a category
  --all                      runs all tests

  --home DIR                 keeps user data in DIR; a test run has a folder of its own otherwise
  --keep                     keeps the files of tests
  --one-thread               loads and saves documents without parallel work
)";

// The command line after parsing. An empty kind with no arguments means that standard input is
// read.
struct Call {
  std::string kind;  // one of the options above; empty for command lines
  std::vector<std::string> arguments;
  Host::Settings settings;
};

// Sorts the words into options and arguments, then checks the number of arguments for the chosen
// kind. False means that the usage should be shown. Options may stand before or after arguments,
// except after --python: in "--python a.py --keep" the script gets --keep.
bool parse(const std::vector<std::string>& words, Call& call) {
  for (std::size_t i = 0; i < words.size(); ++i) {
    const std::string& word = words[i];
    // An empty word has the null character at index 0 and so counts as an argument.
    if (call.kind == "--python" || word[0] != '-') {  // all that follows a script belongs to the script
      call.arguments.push_back(word);
    } else if (word == "--keep") {
      call.settings.keepFiles = true;
    } else if (word == "--one-thread") {
      call.settings.oneThread = true;
    } else if (word == "--home") {
      // Steps over the folder's name, so that the loop doesn't read it as a word of its own, and
      // refuses a --home that ends the line.
      if (++i == words.size()) return false;
      call.settings.home = words[i];
    } else {
      // Two different kinds are refused, but the same one may be repeated: "--test a --test b"
      // equals "--test a b".
      if (!call.kind.empty() && call.kind != word) return false;
      call.kind = word;
    }
  }
  // Converts to the largest std::size_t, so the upper limit never applies.
  constexpr std::size_t any = -1;
  const struct {
    const char* kind;
    std::size_t least, most;
  } calls[] = {{"", 0, any},     {"-", 0, 0},     {"-f", 1, 1},       {"--python", 1, any}, {"--help", 0, 0},
               {"--list", 0, 0}, {"--all", 0, 0}, {"--test", 1, any}, {"--category", 1, 1}};
  for (const auto& [kind, least, most] : calls)
    if (call.kind == kind) return call.arguments.size() >= least && call.arguments.size() <= most;
  // Unknown options end here, since the loop accepts any word with a leading dash as a kind.
  return false;
}

bool runCommands(const Call& call) {
  Host::Console console(Host::Session::pump);
  if (call.kind == "-f") return console.runFile(call.arguments[0]);
  if (call.arguments.empty()) return console.runInput();
  // The words form one line, so "help" can take parameters; otherwise each argument would run as a
  // command of its own.
  if (call.arguments[0] == "help") return console.runLine(Qv::ToIString(boost::join(call.arguments, " ")));
  bool succeeded = true;
  // runLine stands before &&, so later lines still run after one has failed, unlike with -f.
  for (const std::string& line : call.arguments) succeeded = console.runLine(Qv::ToIString(line)) && succeeded;
  return succeeded;
}

// Runs the script arguments[0] with the other arguments. parse guarantees that there is at least
// one.
bool runScript(const std::vector<std::string>& arguments) {
  std::vector<std::wstring> wide;
  for (const std::string& argument : arguments) wide.push_back(Qv::ToIString(argument));
  Qv::Status status;
  auto* python = Qv::PythonManager::get();
  // Events and tasks that a command leaves behind are handled before the script goes on.
  python->afterCommand(Host::Session::pump);
  const bool succeeded = python->start(status) && python->runFile(wide[0], status, {wide.begin() + 1, wide.end()});
  if (!succeeded) std::cerr << Qv::ToHString(status.toString()) << std::endl;
  // Also runs after a failure, and before the session's destructor stops Python.
  python->runExitHandlers();
  return succeeded;
}

// Gives the exit code: 0 for success, 1 when a test, command or script fails, 2 when the call
// names no existing test. Tests are looked up before the session exists, so a wrong name creates
// no folder and starts nothing.
int run(const Call& call) {
  if (call.kind == "--list") {
    Host::listTests();
    return 0;
  }
  std::vector<Qv::UnitTest*> tests;
  if (call.kind == "--all") tests = Host::testsOfCategory("");
  if (call.kind == "--category") tests = Host::testsOfCategory(call.arguments[0]);
  if (call.kind == "--test") {
    for (const std::string& name : call.arguments) {
      tests.push_back(Host::testNamed(name));
      if (tests.back()) continue;
      std::cerr << "There is no test " << name << ". qvhost --list shows all.\n";
      return 2;
    }
  }
  const bool testing = call.kind == "--all" || call.kind == "--category" || call.kind == "--test";
  if (testing && tests.empty()) {
    std::cerr << "There are no such tests.\n";
    return 2;
  }
  Host::Settings settings = call.settings;
  settings.testing = testing;
  Qv::CommandLineMgr::get()->addAction(testing ? "fullTest" : "execute");
  // Lives until the return value has been computed; its destructor then closes the documents and
  // cleans up.
  Host::Session session(settings);
  if (testing) return Host::runTests(tests, Host::Session::pump) ? 0 : 1;
  return (call.kind == "--python" ? runScript(call.arguments) : runCommands(call)) ? 0 : 1;
}
}

int main(int argc, char** argv) {
  Call call;
  if (!parse({argv + 1, argv + argc}, call)) {
    std::cerr << usage;
    return 2;
  }
  if (call.kind == "--help") {
    std::cout << usage;
    return 0;
  }
  // A save that meets a limit on the size of files then fails with an error, instead of ending the program.
  std::signal(SIGXFSZ, SIG_IGN);
  // Because the exception is caught here, the stack is unwound and a session that was fully
  // constructed is ended in order before the message appears.
  try {
    return run(call);
  } catch (const std::exception& e) {
    std::cerr << e.what() << '\n';
    return 1;
  }
}
