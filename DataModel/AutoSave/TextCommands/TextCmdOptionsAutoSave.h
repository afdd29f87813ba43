#pragma once
// The commands of the group "Options" that show and change the options of auto-save.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
QV_TEXT_COMMAND(TextCmdOptionsAutoSaveOnClose);
QV_TEXT_COMMAND(TextCmdOptionsAutoVersioning);
QV_TEXT_COMMAND(TextCmdOptionsAutoVersioningTime);
QV_TEXT_COMMAND(TextCmdOptionsCrashRecovery);
QV_TEXT_COMMAND(TextCmdOptionsCrashRecoveryDuringTests);
QV_TEXT_COMMAND(TextCmdOptionsCrashRecoveryLocation);
QV_TEXT_COMMAND(TextCmdOptionsCrashRecoveryTime);
QV_TEXT_COMMAND(TextCmdOptionsNewRecoveryNotifyTaskAtStart);
}
