/*
 * Declares one command that sets or reports a process-wide loading option.
 */
#pragma once
// The command Options.AllowLoadingOfLargeCollections.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
QV_TEXT_COMMAND(TextCmdOptionsAllowLoadingOfLargeCollections);
}
