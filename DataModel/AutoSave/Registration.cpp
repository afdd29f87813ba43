/*
 * Makes auto-save known to the application: its initializers, the interface of the interrupt task,
 * the text commands and the unit tests. registerAutoSave() is the entry point and calls the two
 * helpers for the commands. The objects are function-local statics, so they are built in the first
 * call, in the order written, and live until the program exits; a repeated call builds nothing
 * new.
 */
#include "DataModel/Registration.h"

#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/AutoSaveInterruptTask.h"
#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/AutoSave/TextCommands/TextCmdAutoSave.h"
#include "DataModel/AutoSave/TextCommands/TextCmdOptionsAutoSave.h"
#include "DataModel/AutoSave/UnitTests/AutoSaveUnitTests.h"
#include "Platform/Base/Application.h"
#include "Platform/Objects/Operations.h"

namespace Qv {
namespace {
void registerAutoSaveCommands() {
  static TextCommandSubjectAreaAutoSave autoSave;
  static TextCmdAutoSaveClearCrashRecoveryFiles clearCrashRecoveryFiles;
  static TextCmdAutoSaveDeleteAllCrashRecoveryFiles deleteAllCrashRecoveryFiles;
  static TextCmdAutoSaveDeleteCrashRecoveryFile deleteCrashRecoveryFile;
  static TextCmdAutoSaveFinishAutomation finishAutomation;
  static TextCmdAutoSaveForceCrashRecoveryBackup forceCrashRecoveryBackup;
  static TextCmdAutoSaveGatherDiagnostics gatherDiagnostics;
  static TextCmdAutoSaveGatherDiagnosticsMT gatherDiagnosticsMT;
  static TextCmdAutoSaveInitforAutomation initforAutomation;
  static TextCmdAutoSaveRemoveCrashRecoveryFile removeCrashRecoveryFile;
  static TextCmdAutoSaveStatus status;
}

// These commands name the group "Options", for which no subject area is made here, unlike
// "AutoSave" above.
void registerAutoSaveOptionCommands() {
  static TextCmdOptionsAutoSaveOnClose autoSaveOnClose;
  static TextCmdOptionsAutoVersioning autoVersioning;
  static TextCmdOptionsAutoVersioningTime autoVersioningTime;
  static TextCmdOptionsCrashRecovery crashRecovery;
  static TextCmdOptionsCrashRecoveryDuringTests crashRecoveryDuringTests;
  static TextCmdOptionsCrashRecoveryLocation crashRecoveryLocation;
  static TextCmdOptionsCrashRecoveryTime crashRecoveryTime;
  static TextCmdOptionsNewRecoveryNotifyTaskAtStart newRecoveryNotifyTaskAtStart;
}
}

void registerAutoSave() {
  static Initializer serviceContext(
      [] {
        // The flag is only set here, not cleared: outside such a context the controller's setting
        // stays as it is. The check runs when the initializer calls the lambda, not where the
        // lambda is written.
        if (ZRTUtil::isZRTContext()) AutoSaveController::setDisabledInServiceContext(true);
      },
      "Qv::AutoSaveController", false);
  static InterfaceRegister interruptTask("Qv::AutoSaveInterruptTask",
                                         &AutoSaveInterruptTask::queryInterfaceOrGetInterfaces);
  static Initializer options(&AutoSaveOptionsGroup::get, "autoSaveGroupInitializer", false);
  registerAutoSaveCommands();
  registerAutoSaveOptionCommands();
  static TestautoSaveBasicUnitTest basicTest;
  static TestautoSaveFileListUnitTest fileListTest;
}
}
