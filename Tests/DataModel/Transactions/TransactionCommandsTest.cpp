/*
 * Runs text commands one after another and checks the code and the first line of the message that
 * each returns. A table of cases is one session: a command works on what the earlier ones left, so
 * the order of the lines matters. Output beyond the message isn't checked, which is why listing
 * commands may expect an empty one.
 */
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"

#include <gtest/gtest.h>

namespace Qv {
namespace {
struct Case {
  const wchar_t* line;
  int code;
  const wchar_t* message;  // only the first line of the message
};

void run(const std::wstring& group, std::initializer_list<Case> cases) {
  for (const auto& [line, code, message] : cases) {
    SCOPED_TRACE(ToHString(line));
    const auto result = TextCommandMgr::get()->executeCommandWithoutOutput(group + line);
    EXPECT_EQ(result.code, code);
    // Without a line break find() gives npos, and the whole message is compared.
    EXPECT_EQ(result.message.substr(0, result.message.find(L"\r\n")), message);
  }
}
}

TEST(TransactionCommands, DriveAManagerOfTheirOwn) {
  // The commands fail with code 1 until StartMgr has run. A string deleted before the commit can't
  // be modified, and the committed edit counts as one child of the session. After StopMgr string
  // 10 can still be modified and deleted.
  run(L"TestTransaction.",
      {
          {L"Start", 1, L"Need to specify a user name for the transaction"},
          {L"Undo", 1, L"Need to start transaction system using TestTransaction.StartMgr command"},
          {L"StartMgr", 0, L""},
          {L"StartMgr", 0, L""},  // replaces the first manager
          {L"Start Edit", 0, L""},
          {L"CreateTransactedString 10", 0, L""},
          {L"CreateTransactedString 9", 0, L""},
          {L"DeleteTransactedString 9", 0, L""},
          {L"ModifyTransactedString 9", 1, L"No string is founded with the Id"},
          {L"Commit", 0, L""},
          {L"List", 0,
           L"Current Transaction: Transaction name: Session, uncommitted, Done Bulletins: 0, Done Child Txns: 1, "
           L"Undone Bulletins: 0, Undone Child Txns: 0"},
          {L"Undo", 0, L""},
          {L"ListTransactedString", 0, L""},
          {L"Redo", 0, L""},
          {L"StopMgr", 0, L""},
          {L"DisplayPacketTransactor", 1, L"No packet transactor"},
          {L"ModifyTransactedString 10", 0, L""},  // the transactor of the string has gone with the manager
          {L"DeleteTransactedString 10", 0, L""},
      });
}

TEST(TransactionCommands, SwitchTransactions) {
  const wchar_t* const wholeSystemFirst =
      L"The whole transaction system should be turned on first before turn on entity transaction system.";
  // Entity transactions can't be switched on while the whole system is off. With both /on and /off
  // given, /on wins; without a switch the command just tells the setting. The session ends with
  // both systems on, so that later tests find them so.
  run(L"Options.", {
                       {L"Transactions /off", 0, L"Transaction system is OFF"},
                       {L"TransactEntities /off", 0, L"Entity transaction system is OFF"},
                       {L"TransactEntities /on", 1, wholeSystemFirst},
                       {L"Transactions /on /off", 0, L"Transaction system is ON"},
                       {L"TransactEntities", 0, L"Entity transaction system is OFF"},
                       {L"TransactEntities /on", 0, L"Entity transaction system is ON"},
                       {L"RandomTestMaxDocCount", 1, L"Please specify a number! Set 0 for no limit."},
                       {L"RandomTestMaxDocCount 0", 0, L""},
                       {L"RandomTestCloudWorkflows", 0, L"Cloud Workflows for Random Transaction Tests are turned OFF"},
                   });
}
}
