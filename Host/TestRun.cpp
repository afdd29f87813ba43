/*
 * Finds built-in tests by name or category, runs them one after another and reports on the
 * console. runTests calls runTest for each test, which first installs a log receiver, then runs
 * the test and the caller's hook, and then takes the receiver away. The receiver is the log's
 * single one, so whatever was installed before is replaced. Failure texts decide whether a test
 * passed; the number of checks is only reported.
 */
#include "Host/TestRun.h"

#include "Platform/Base/AppLog.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/UnitTest.h"

#include <boost/algorithm/string.hpp>
#include <cmath>
#include <iostream>
#include <memory>
#include <mutex>

namespace Host {
namespace {
using Qv::UnitTest;
using Qv::UnitTestMgr;

// Rounds to milliseconds: 1.23456 becomes 1234.56, then 1235, then 1.235.
double rounded(double seconds) { return std::round(seconds * 1000) / 1000; }

// From now on alerts and failures from the log appear under the name of the test. They appear at once, since the test
// may never end. Many tests provoke them on purpose.
void showLogOf(const char* test) {
  // The thread of a test shares this object with the console, since it may still be writing a line when the test ends.
  struct State {
    std::mutex mutex;
    bool named = false;
  };
  // A std::function must be copyable and a mutex is not, so the state has to sit behind a pointer.
  // The name is kept as a bare pointer and must outlive the receiver.
  Qv::AppLogMgr::receiver([test, state = std::make_shared<State>()](const Qv::AppLogMgr::Entry& entry) {
    // Higher types are dropped here only; the log writes an entry to its file before it calls the
    // receiver.
    if (entry.type > Qv::AppLogMgr::eWarning) return;
    std::lock_guard lock(state->mutex);
    if (!std::exchange(state->named, true)) std::cout << test << " logs:\n";
    std::cout << "    " << Qv::ToHString(entry.text) << std::endl;
  });
}

bool runTest(UnitTest& test, bool (*afterwards)(), Qv::TestReport& report) {
  showLogOf(test.name());
  report = UnitTestMgr::get()->run(test);
  // Runs while the receiver is still installed, so that what queued work logs also appears under
  // this test.
  afterwards();
  Qv::AppLogMgr::receiver({});
  const bool passed = report.failures.empty();
  std::cout << Qv::formatText(std::string("%1% %2%: %3% checks, %4% s\n"), passed ? "passed" : "FAILED", test.name(),
                              report.checks, rounded(report.seconds));
  for (const std::string& failure : report.failures) std::cout << "    " << failure << '\n';
  std::cout << std::flush;
  return passed;
}
}

void listTests() {
  for (const UnitTest* test : UnitTestMgr::get()->tests())
    std::cout << test->name() << '\t' << Qv::ToHString(test->categories()) << '\t' << test->number() << '\t'
              << test->level() << '\t' << test->sourcePath() << '\n';
}

std::vector<UnitTest*> testsOfCategory(const std::string& category) {
  auto tests = UnitTestMgr::get()->tests();
  if (category.empty()) return tests;
  std::erase_if(tests, [&category](const UnitTest* test) {
    // The added bars make whole categories match, ignoring case. "Sketch | Solid" becomes " |
    // Sketch | Solid | ", in which "| solid |" is found but "| Sol |" is not. An empty category
    // must return earlier, since "|  |" would match only tests without categories.
    const std::string all = " | " + Qv::ToHString(test->categories()) + " | ";
    return !boost::icontains(all, "| " + category + " |");
  });
  return tests;
}

UnitTest* testNamed(const std::string& name) {
  for (UnitTest* test : UnitTestMgr::get()->tests())
    if (name == test->name()) return test;
  return nullptr;
}

bool runTests(const std::vector<UnitTest*>& tests, bool (*afterEach)()) {
  std::vector<std::string> failed, withoutChecks;
  double seconds = 0;
  for (UnitTest* test : tests) {
    Qv::TestReport report;
    if (!runTest(*test, afterEach, report)) failed.emplace_back(test->name());
    // Such a test still counts as passed if it reports no failure; it is only listed at the end.
    if (report.checks == 0) withoutChecks.emplace_back(test->name());
    seconds += report.seconds;
  }
  std::cout << Qv::formatText(std::string("%1% tests, %2% failed, %3% s\n"), tests.size(), failed.size(),
                              rounded(seconds));
  if (!failed.empty()) std::cout << "Failed: " << boost::join(failed, ", ") << '\n';
  if (!withoutChecks.empty()) std::cout << "Made no check: " << boost::join(withoutChecks, ", ") << '\n';
  return failed.empty();
}
}
