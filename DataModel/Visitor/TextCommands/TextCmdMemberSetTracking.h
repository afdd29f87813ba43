#pragma once
// The commands of the group "MemberSet" that keep a list of meta types for a developer to watch while debugging.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
QV_TEXT_COMMAND(TextCmdMemberSetStartTracking);
QV_TEXT_COMMAND(TextCmdMemberSetStopTracking);
}
