#pragma once
// The commands of the group "MetaTypes" that tell which classes the process knows and how their members are named.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
QV_TEXT_COMMAND(TextCmdMetaTypesDumpData);
QV_TEXT_COMMAND(TextCmdMetaTypesDumpMemberScriptIds);
}
