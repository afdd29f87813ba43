#pragma once
// The commands of the group "Options" that switch transactions and set the random transaction tests.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
#define QV_OPTIONS_COMMAND(Class)                                                  \
  class Class : public TextCommand {                                               \
  public:                                                                          \
    Class();                                                                       \
                                                                                   \
  protected:                                                                       \
    TextCommandResult onExecute(const TextCommandParameters& parameters) override; \
  };
QV_OPTIONS_COMMAND(TextCmdOptionsTransactions)
QV_OPTIONS_COMMAND(TextCmdOptionsTransactEntities)
QV_OPTIONS_COMMAND(TextCmdOptionsRandomTestRunTimes)
QV_OPTIONS_COMMAND(TextCmdOptionsRandomTestMaxDocCount)
QV_OPTIONS_COMMAND(TextCmdOptionsRandomTestCloudWorkflows)
#undef QV_OPTIONS_COMMAND
}
