#pragma once
// The commands of the group "AutoSave": the state of backups, and the files in the crash-recovery folder.
#include "Platform/Commands/TextCommand.h"

namespace Qv {
class TextCommandSubjectAreaAutoSave : public TextCommandSubjectArea {
public:
  TextCommandSubjectAreaAutoSave();
};

QV_TEXT_COMMAND(TextCmdAutoSaveClearCrashRecoveryFiles);
QV_TEXT_COMMAND(TextCmdAutoSaveDeleteAllCrashRecoveryFiles);
QV_TEXT_COMMAND(TextCmdAutoSaveDeleteCrashRecoveryFile);
QV_TEXT_COMMAND(TextCmdAutoSaveFinishAutomation);
QV_TEXT_COMMAND(TextCmdAutoSaveForceCrashRecoveryBackup);
QV_TEXT_COMMAND(TextCmdAutoSaveGatherDiagnostics);
QV_TEXT_COMMAND(TextCmdAutoSaveGatherDiagnosticsMT);
QV_TEXT_COMMAND(TextCmdAutoSaveInitforAutomation);
QV_TEXT_COMMAND(TextCmdAutoSaveRemoveCrashRecoveryFile);
QV_TEXT_COMMAND(TextCmdAutoSaveStatus);
}
