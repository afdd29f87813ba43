#pragma once
// The commands of the group "Options" that switch transactions and set the random transaction tests.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
QV_TEXT_COMMAND(TextCmdOptionsTransactions);
QV_TEXT_COMMAND(TextCmdOptionsTransactEntities);
QV_TEXT_COMMAND(TextCmdOptionsRandomTestRunTimes);
QV_TEXT_COMMAND(TextCmdOptionsRandomTestMaxDocCount);
QV_TEXT_COMMAND(TextCmdOptionsRandomTestCloudWorkflows);
}
