/*
 * Registers small commands whose bodies are lambdas, sends command lines to TextCommandMgr and
 * checks the code and message that come back. A TestCommand can be found by its name while it
 * exists, so the commands are locals that must outlive the lines that run them. Whatever goes
 * wrong on the way is expected back as code 1 with a message, not as an exception.
 */
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"

#include <gtest/gtest.h>
#include <thread>

namespace Qv {
namespace {
class TestCommand : public TextCommand {
public:
  using Body = std::function<TextCommandResult(const TextCommandParameters&)>;
  TestCommand(const std::wstring& name, Body body) : TextCommand(L"Sample", name, L"help"), m_body(std::move(body)) {}
  TextCommandResult onExecute(const TextCommandParameters& parameters) override { return m_body(parameters); }
  bool onIsAvailable() const override { return m_available; }
  Body m_body;
  bool m_available = true;
};

// A success without a message reads "0 ", with the space at its end.
std::string run(const std::wstring& line) {
  const auto result = TextCommandMgr::get()->executeCommandWithoutOutput(line);
  return std::to_string(result.code) + ' ' + ToHString(result.message);
}

TEST(TextCommand, FailuresBecomeResults) {
  TestCommand number(L"Number", [](auto& parameters) {
    return TextCommandResult{0, std::to_wstring(parameters.parameterAsInt(0) + 1)};
  });
  // Flags match in either case, since "/ours" is found as OURS. An exception with an empty text
  // and a thrown int offer nothing to show, so both get the general message.
  TestCommand fails(L"Fail", [](auto& parameters) -> TextCommandResult {
    if (parameters.hasFlag(L"OURS")) throw Exception(L"\x4E2D");
    if (parameters.hasFlag(L"empty")) throw Exception(L"");
    throw 5;
  });
  TestCommand hidden(L"Hidden", [](auto&) { return TextCommandResult{}; });
  hidden.m_available = false;

  EXPECT_EQ(run(L" Sample.Number  -42"), "0 -41");
  // 2147483648 is one more than an int can hold. The prefix compared is 20 characters long; the
  // rest of the message is left open.
  for (const wchar_t* text : {L"", L" x", L" 1.5", L" 2147483648", L" 0x10"})
    EXPECT_EQ(run(std::wstring(L"Sample.Number") + text).substr(0, 20), "1 bad lexical cast: ") << ToHString(text);
  EXPECT_EQ(run(L"Sample.Fail /ours"), "1 \xE4\xB8\xAD");
  EXPECT_EQ(run(L"Sample.Fail /empty"), "1 The command failed.");
  EXPECT_EQ(run(L"Sample.Fail"), "1 The command failed.");
  EXPECT_EQ(run(L"Sample.Hidden"), "1 Unknown command: Sample.Hidden");
  // Unlike flags, command names must match in case.
  EXPECT_EQ(run(L"sample.number 1"), "1 Unknown command: sample.number");
  std::thread([] { EXPECT_EQ(run(L"Sample.Number 1"), "1 Sample.Number can only run on the main thread."); }).join();
}

TEST(TextCommand, KnowsThatCommandsRun) {
  TestCommand inner(L"Inner", [](auto&) { return TextCommandResult{}; });
  TestCommand outer(L"Outer", [](auto&) {
    run(L"Sample.Inner");
    // Inner has ended by now, and its end must not clear the mark that Outer is still running.
    return TextCommandResult{TextCommandMgr::runningTextCmds() ? 0 : 1, L""};
  });
  EXPECT_EQ(run(L"Sample.Outer"), "0 ");
  EXPECT_FALSE(TextCommandMgr::runningTextCmds());
}

TEST(TextCommand, FirstOfANameStays) {
  int alerts = 0;
  auto before = setBugAlertReceiver([&alerts](const BugAlert&) { ++alerts; });
  TestCommand first(L"Twice", [](auto&) { return TextCommandResult{0, L"first"}; });
  {
    // The second command is refused with an alert, and its end must not remove the first one from
    // the manager.
    TestCommand second(L"Twice", [](auto&) { return TextCommandResult{0, L"second"}; });
  }
  setBugAlertReceiver(before);
  EXPECT_EQ(alerts, 1);
  EXPECT_EQ(run(L"Sample.Twice"), "0 first");
}
}
}
