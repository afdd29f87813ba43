/*
 * Checks how a Status gathers, merges and finds its codes, and how alerts and log lines leave
 * through receivers that the whole process shares. The alert tests use a fixture that records what
 * arrives in two vectors; its receivers are installed before each test and taken out after it,
 * since they point into the fixture. The log test directs the lines to a file instead, writes from
 * a named thread and reads the file back once logging to it has ended.
 */
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Status.h"

#include <boost/filesystem/operations.hpp>
#include <fstream>
#include <gtest/gtest.h>
#include <thread>

namespace Qv {
TEST(Status, Severities) {
  Status status;
  EXPECT_TRUE(status.isOk() && !status.isError() && !status.isWarning());
  status.add(StatusCode::makeNote(L"note", "openForReference"));
  EXPECT_TRUE(status.isOk());
  status.addWarning(L"warning", "DocSaveCancel");
  EXPECT_TRUE(!status.isOk() && status.isWarning() && status.exitCode() == 0);

  Status target;
  target.addError(L"error");
  { ScopedStatusMerger(target) += status; }
  // An error outranks the warning that was merged in, so isWarning is false although the warning
  // is still listed.
  EXPECT_TRUE(target.isError() && !target.isWarning() && target.exitCode() == 1);
  EXPECT_EQ(target.toString(), L"error\r\nnote\r\nwarning");
  EXPECT_EQ(target.getLastTopLevelStatusCode().code(), "DocSaveCancel");
  for (int i = 0; i < 1000; ++i) target += status;
  // The target holds its own error, 2 codes from the first merge and 2 from each of 1000 more,
  // 2003 in all. A capacity above that shows spare room.
  EXPECT_GT(target.topLevelStatusCodes().capacity(), 2003u);  // grows in steps: each merge moves only what it adds
  target.clear();
  EXPECT_TRUE(target.isOk() && target.topLevelStatusCodes().empty());
}

TEST(Status, CodesMatchByTheirBeginningAndInChildren) {
  Status status;
  const Exception cause(L"the cause", "Forward compatibility is not supported: 12");
  const std::exception& standard = cause;
  // The cause becomes a child of the other error. The search must go down to it, and toString
  // indents it by two spaces.
  status.add(StatusCode::makeError(L"the error", "Other").add(StatusCode::makeError(standard)));
  const auto [found, code] = status.matchingError("Forward compatibility is not supported:");
  EXPECT_TRUE(found);
  EXPECT_EQ(code.code(), cause.code());
  EXPECT_EQ(status.toString(), L"the error\r\n  the cause");
  // The text stands in the middle of the code, and only a beginning counts.
  EXPECT_FALSE(status.matchingError("compatibility").first);
  EXPECT_FALSE(status.matchingWarning("Other").first);
}

struct StatusAlertsTest : testing::Test {
  std::vector<BugAlert> alerts;
  std::vector<AppLogMgr::Entry> lines;
  BugAlertReceiver before;
  void SetUp() override {
    AppLogMgr::receiver([this](const AppLogMgr::Entry& entry) { lines.push_back(entry); });
    before = setBugAlertReceiver([this](const BugAlert& alert) {
      alerts.push_back(alert);
      // The receiver raises an alert itself and then throws. The tests expect one recorded alert
      // and a normal return, so neither may get back to the code that raised the first one.
      bugAlertInternal(L"from the receiver", "f", "f", 1);
      throw 1;
    });
  }
  void TearDown() override {
    setBugAlertReceiver(before);
    AppLogMgr::receiver({});
  }
  template <class T>
  static bool check(const T& value) {
    return QV_CHECK(value > 1);
  }
};

TEST_F(StatusAlertsTest, NameFunctionsOfAnonymousNamespaces) {
  bugAlertInternal(L"text", "void Qv::(anonymous namespace)::report(int)", "f", 1);
  EXPECT_EQ(alerts.at(0).function, "Qv::(anonymous namespace)::report");
}

TEST_F(StatusAlertsTest, ReportAndGoOn) {
  EXPECT_TRUE(check(2));
  EXPECT_TRUE(alerts.empty());
  EXPECT_FALSE(check(1));
  ASSERT_EQ(alerts.size(), 1);
  EXPECT_EQ(alerts[0].text, L"value > 1");
  EXPECT_EQ(alerts[0].function, "Qv::StatusAlertsTest::check");
  EXPECT_EQ(alerts[0].file, "Tests/Platform/Base/StatusTest");
  ASSERT_EQ(lines.size(), 2);
  EXPECT_EQ(lines[0].type, 1);
  EXPECT_NE(lines[0].text.find(L"value > 1"), std::wstring::npos);
}

TEST(AppLog, LinesOfAFileCannotBeFaked) {
  const boost::filesystem::path path = boost::filesystem::temp_directory_path() / boost::filesystem::unique_path();
  AppLogMgr::file(path);
  std::thread([] {
    OS::runNamedThread("Qv::Test::writer", [] {
      AppLogMgr::appLogEx(AppLogMgr::eState, L"name\n2026-01-01 fake \u00F6", "Qv::f", 7);
      throw Exception(L"reason");
    });
  }).join();
  AppLogMgr::file({});
  std::ifstream file(path.c_str());
  // Each line is cut before the thread name, which drops the time. A line without the name adds
  // only "|", so the second line of the logged text shows up as the empty part in "name||".
  std::string text, line;
  while (std::getline(file, line)) text += line.substr(std::min(line.size(), line.find("Qv::Test"))) + "|";
  EXPECT_EQ(text,
            "Qv::Test::writer 3 Thread Qv::Test::writer has been started|"
            "Qv::Test::writer 4 Qv::f:7: name||"
            "Qv::Test::writer 1 Thread Qv::Test::writer ended with exception|"
            "Qv::Test::writer 2 The exception of thread Qv::Test::writer: reason|");
  boost::filesystem::remove(path);
}
}
