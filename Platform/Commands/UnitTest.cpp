#include "Platform/Commands/UnitTest.h"

#include "Platform/Base/BugAlert.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"

#include <algorithm>
#include <atomic>
#include <chrono>
#include <cstring>
#include <mutex>

namespace Qv {
namespace {
std::atomic<bool> running{false};

// Guards the report of the running test, since event handlers on other threads may check something, too.
std::mutex reportMutex;
TestReport* report = nullptr;

void addFailure(const std::string& text) {
  std::lock_guard lock(reportMutex);
  report->failures.push_back(text);
}

struct RunningTest {
  explicit RunningTest(TestReport* own) : m_wasRunning(running.exchange(true)), m_outer(replaceReport(own)) {}
  ~RunningTest() {
    replaceReport(m_outer);
    running = m_wasRunning;
  }
  static TestReport* replaceReport(TestReport* next) {
    std::lock_guard lock(reportMutex);
    return std::exchange(report, next);
  }
  const bool m_wasRunning;
  TestReport* const m_outer;
};
}

UnitTest::UnitTest(const Declaration& declaration)
    : UnitTest(declaration.categories, declaration.name, sourceName(declaration.sourceFile).c_str(), declaration.number,
               declaration.level, {}) {}

UnitTest::UnitTest(const std::wstring& categories, const char* name, const char* sourcePath, double number,
                   const std::string& level, const std::vector<TestOption>& options)
    : m_categories(categories),
      m_name(name),
      m_sourcePath(sourcePath),
      m_number(number),
      m_level(level),
      m_options(options) {
  UnitTestMgr::get()->m_tests.push_back(this);
}

UnitTest::~UnitTest() { std::erase(UnitTestMgr::get()->m_tests, this); }

void UnitTest::abandon() { throw Exception(L"The test cannot go on after that check."); }

bool UnitTest::Assert(bool condition, const char* expression, const char* file, int line) {
  {
    std::lock_guard lock(reportMutex);
    if (report) {
      ++report->checks;
      if (!condition) report->failures.push_back(std::string(file) + ':' + std::to_string(line) + ": " + expression);
      return condition;
    }
  }
  if (!condition) bugAlertInternal(std::string(expression), __PRETTY_FUNCTION__, file, line);
  return condition;
}

std::wstring UnitTest::executeTextCommand(const std::wstring& line) {
  return TextCommandMgr::get()->executeCommandWithoutOutput(line).message;
}

std::wstring UnitTest::executeTextCommand(const std::wstring& command, const std::wstring& arguments) {
  return executeTextCommand(command + L' ' + arguments);
}

UnitTestMgr* UnitTestMgr::get() {
  static auto* const manager = new UnitTestMgr;  // never freed, since tests leave it while the process ends
  return manager;
}

bool UnitTestMgr::runningTests() const { return running.load(std::memory_order_relaxed); }
void UnitTestMgr::runningTests(bool on) { running = on; }

std::vector<UnitTest*> UnitTestMgr::tests() const {
  auto sorted = m_tests;
  std::sort(sorted.begin(), sorted.end(), [](const UnitTest* a, const UnitTest* b) {
    const int order = std::strcmp(a->sourcePath(), b->sourcePath());
    return order != 0 ? order < 0 : std::strcmp(a->name(), b->name()) < 0;
  });
  return sorted;
}

TestReport UnitTestMgr::run(UnitTest& test) {
  TestReport result;
  const auto start = std::chrono::steady_clock::now();
  {
    RunningTest scope(&result);
    try {
      test.runInFixture();
    } catch (const std::exception& e) {
      addFailure(std::string("exception: ") + e.what());
    } catch (...) {
      addFailure("exception of unknown type");
    }
  }
  result.seconds = std::chrono::duration<double>(std::chrono::steady_clock::now() - start).count();
  return result;
}

void UnitTestMgr::filesFolder(const std::wstring& folder) { m_filesFolder = folder; }

std::wstring UnitTestMgr::filesFolder() const {
  return m_filesFolder.empty() ? (PathInfo::temporaryDirectory() / "tests").wstring() : m_filesFolder;
}

namespace Test {
TestMgr* TestMgr::get() {
  static TestMgr manager;
  return &manager;
}
bool TestMgr::testing() { return running.load(std::memory_order_relaxed); }
bool TestMgr::inTestingContext() { return testing(); }
}
}
