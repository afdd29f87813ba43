/*
 * Text commands that read flags or a number, write the setting to TransactionOptionGroup and
 * answer with a result. The on/off commands read the option back for their reply, so it shows the
 * stored state and not the request. Code 1 marks a refused request or a missing number. The
 * commands keep no state of their own.
 */
#include "DataModel/Transactions/TextCommands/TextCmdOptionsTransactions.h"

#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"

namespace Qv {
namespace {
std::wstring onOrOff(bool on) { return on ? L"ON" : L"OFF"; }
}

TextCmdOptionsTransactions::TextCmdOptionsTransactions()
    : TextCommand(L"Options", L"Transactions", L"[/on or /off] Switch on or off the whole transaction system.") {}

TextCommandResult TextCmdOptionsTransactions::onExecute(const TextCommandParameters& parameters) {
  // /on wins if both flags are given; with neither, the command only reports the current state.
  if (parameters.hasFlag(L"on"))
    TransactionOptionGroup::transactionEnable(true);
  else if (parameters.hasFlag(L"off"))
    TransactionOptionGroup::transactionEnable(false);
  return {0, L"Transaction system is " + onOrOff(TransactionOptionGroup::transactionEnable()) + L"\r\n"};
}

TextCmdOptionsTransactEntities::TextCmdOptionsTransactEntities()
    : TextCommand(L"Options", L"TransactEntities", L"[/on or /off] Switch on or off transaction for Segments.") {}

TextCommandResult TextCmdOptionsTransactEntities::onExecute(const TextCommandParameters& parameters) {
  if (parameters.hasFlag(L"on")) {
    // Entity transactions can be switched on only while the whole system is on; switching them off
    // has no such condition.
    if (!TransactionOptionGroup::transactionEnable())
      return {1, L"The whole transaction system should be turned on first before turn on entity transaction system."};
    TransactionOptionGroup::entityTxnEnable(true);
  } else if (parameters.hasFlag(L"off")) {
    TransactionOptionGroup::entityTxnEnable(false);
  }
  return {0, L"Entity transaction system is " + onOrOff(TransactionOptionGroup::entityTxnEnable()) + L"\r\n"};
}

TextCmdOptionsRandomTestRunTimes::TextCmdOptionsRandomTestRunTimes()
    : TextCommand(L"Options", L"RandomTestRunTimes",
                  L"<number> Specify the round for entity transaction random unit test system to run.") {}

TextCommandResult TextCmdOptionsRandomTestRunTimes::onExecute(const TextCommandParameters& parameters) {
  // Checked first, since parameters[0] is read below. Further parameters are ignored, and success
  // gives no text.
  if (parameters.parameters() == 0) return {1, L"Please specify a number!"};
  TransactionOptionGroup::randomTestRunTimes(Utility::toUnsigned(ToHString(parameters[0])));
  return {};
}

TextCmdOptionsRandomTestMaxDocCount::TextCmdOptionsRandomTestMaxDocCount()
    : TextCommand(L"Options", L"RandomTestMaxDocCount",
                  L"<number> Specify the max number of documents to be created by Random Txn Test framework.") {}

TextCommandResult TextCmdOptionsRandomTestMaxDocCount::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"Please specify a number! Set 0 for no limit."};
  // Zero gets no special treatment here; it is stored like other numbers and stands for no limit,
  // as the message above says.
  TransactionOptionGroup::randomTestMaxDocCount(Utility::toUnsigned(ToHString(parameters[0])));
  return {};
}

TextCmdOptionsRandomTestCloudWorkflows::TextCmdOptionsRandomTestCloudWorkflows()
    : TextCommand(L"Options", L"RandomTestCloudWorkflows",
                  L"[/on /off] Turn ON or OFF cloud workflows for random transaction tests.") {}

TextCommandResult TextCmdOptionsRandomTestCloudWorkflows::onExecute(const TextCommandParameters& parameters) {
  // Unlike the on/off commands above, this one sets the option on each call: true with /on, false
  // otherwise, so a call without flags switches it off.
  TransactionOptionGroup::randomTestCloudWorkflows(parameters.hasFlag(L"on"));
  return {0, L"Cloud Workflows for Random Transaction Tests are turned " +
                 onOrOff(TransactionOptionGroup::randomTestCloudWorkflows())};
}
}
