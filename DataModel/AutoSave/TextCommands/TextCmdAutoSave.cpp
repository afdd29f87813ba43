/*
 * Text commands that report on auto-save and act on its recovery files. An onExecute() checks its
 * parameters, passes the work to the controller or the options group, and turns the outcome into a
 * result with code 0 and a text, or code 1 and the reason. The helpers at the top hold what
 * several commands share, above all recoveryRecords(), whose order gives the files their numbers.
 * The commands keep no state of their own between calls.
 */
#include "DataModel/AutoSave/TextCommands/TextCmdAutoSave.h"

#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Utility/TextCommandUtility.h"
#include "Platform/Base/Text.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace {
constexpr const wchar_t* nothingToDelete = L"No auto saved files for deletion";
constexpr const wchar_t* noSuchRecoveryFile = L"Specified auto saved file doesn't exist";
constexpr const wchar_t* noDiagnosticsLocation = L"Please specify a location where to gather crash recovery files";

// The copies that the user is offered, in that order
std::vector<AutoSavedFileInfo> recoveryRecords() {
  std::vector<AutoSavedFileInfo> records;
  // Status prints this list and DeleteCrashRecoveryFile counts in it, so both must go on using the
  // same arguments. Otherwise a number read from one would point to a different file in the other.
  AutoSaveController::get()->getAllRecoverFiles(records, /*excludeOwn*/ true, /*reread*/ false);
  return records;
}

// Shared end of the two gathering commands. Success gives a default result without a text; the
// destination is only needed for the failure message.
TextCommandResult diagnosticsResult(bool gathered, const std::wstring& destination) {
  if (gathered) return {};
  return {1, formatText(L"Not all crash recovery files could be copied. Is %1% a folder without earlier ones?",
                        destination)};
}

// Both directions also ask the controller to remove the saved files, so switching automation off
// clears them just as switching it on does. The option is changed first, so the removal already
// runs under the new setting.
TextCommandResult switchAutomation(bool on) {
  AutoSaveOptionsGroup::get()->crashRecoveryDuringTests(on);
  AutoSaveController::get()->removeAllSavedFile();
  return {};
}

std::wstring recoveryFilesText() {
  const std::vector<AutoSavedFileInfo> records = recoveryRecords();
  std::wstring text = formatText(L"%1% files available for recovery.\n", records.size());
  for (const AutoSavedFileInfo& record : records)
    text += L"\tFile Name: " + record.fileName() + L"\n\tFile Saved Time: " + record.fileSavedTime() + L"\n";
  // These are the files of this session, while the records above leave out the process's own. The
  // set lists them sorted by path, each path once.
  std::set<std::wstring> saved;
  AutoSaveController::get()->getAllSavedFiles(saved);
  text += formatText(L"%1% files were auto-saved in this session.\n", saved.size());
  for (const std::wstring& path : saved) text += L"\tSaved File: " + path + L"\n";
  return text;
}

std::wstring disabledDocumentsText() {
  const std::vector<Document*> documents = AutoSaveController::get()->disabledDocuments();
  std::wstring text = formatText(L"%1% documents are currently disabled for auto-save.\n", documents.size());
  // Shows the last part of the path only: "/work/parts/gear.doc" appears as "gear.doc". Two
  // documents of the same name in different folders look alike here.
  for (const Document* const document : documents)
    text += L"\tDisabled Filename: " + boost::filesystem::path(document->path()).filename().wstring() + L"\n";
  return text;
}
}

TextCommandSubjectAreaAutoSave::TextCommandSubjectAreaAutoSave()
    : TextCommandSubjectArea(L"AutoSave", L"Commands for Velkorn auto-save operating action", true) {}

TextCmdAutoSaveClearCrashRecoveryFiles::TextCmdAutoSaveClearCrashRecoveryFiles()
    : TextCommand(L"AutoSave", L"ClearCrashRecoveryFiles", L"Clear all crash recovery files", "", true, true) {}

// Leaves the choice of files to a single controller call. DeleteAllCrashRecoveryFiles instead goes
// through the records offered for recovery and deletes them one by one.
TextCommandResult TextCmdAutoSaveClearCrashRecoveryFiles::onExecute(const TextCommandParameters&) {
  if (!AutoSaveController::get()->removeAllSavedFile()) return {1, L"Failed to clear all auto-saved files"};
  return {0, L"Cleared all auto-saved files successfully"};
}

TextCmdAutoSaveDeleteAllCrashRecoveryFiles::TextCmdAutoSaveDeleteAllCrashRecoveryFiles()
    : TextCommand(L"AutoSave", L"DeleteAllCrashRecoveryFiles", L"Delete all crash recovery files", "", true, true) {}

TextCommandResult TextCmdAutoSaveDeleteAllCrashRecoveryFiles::onExecute(const TextCommandParameters&) {
  const std::vector<AutoSavedFileInfo> records = recoveryRecords();
  if (records.empty()) return {1, nothingToDelete};
  // The &= still evaluates its right side after a failure, so one file that can't be deleted
  // doesn't keep the others. With three records and a failure at the second, the third is still
  // tried and the result is code 1. A && with the old value on the left would stop at the second.
  bool deleted = true;
  for (const AutoSavedFileInfo& record : records)
    deleted &= AutoSaveController::get()->deleteARecoveryFile(record.autoSavedFile());
  if (!deleted) return {1, L"Failed to delete all auto-saved files"};
  return {0, L"Deleted all auto-saved files successfully"};
}

TextCmdAutoSaveDeleteCrashRecoveryFile::TextCmdAutoSaveDeleteCrashRecoveryFile()
    : TextCommand(L"AutoSave", L"DeleteCrashRecoveryFile",
                  L"Delete nth crash recovery file (as displayed on crash recovery dialog)") {}

TextCommandResult TextCmdAutoSaveDeleteCrashRecoveryFile::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"Please specify the index to delete an auto saved file"};
  // The list is fetched anew for each command, so numbers move up after a deletion: once number 1
  // is gone, the former number 2 is normally number 1.
  const std::vector<AutoSavedFileInfo> records = recoveryRecords();
  if (records.empty()) return {1, nothingToDelete};
  const int number = parameters.parameterAsInt(0);
  // Numbers start at 1. With three records, 0 and 4 are refused and 3 selects records[2]. The test
  // for less than 1 must come before the cast, which would turn a negative number into a huge
  // unsigned one.
  if (number < 1 || static_cast<std::size_t>(number) > records.size())
    return {1, formatText(L"Please specify an index between 1 to %1% for deletion", records.size())};
  // Refers into the local vector, which must outlive the deletion because the messages below still
  // use the path.
  const std::wstring& path = records[number - 1].autoSavedFile();
  // A record can outlast its file, so this case gets a message of its own instead of a failed
  // deletion.
  if (!boost::filesystem::exists(path)) return {1, noSuchRecoveryFile};
  if (!AutoSaveController::get()->deleteARecoveryFile(path))
    return {1, formatText(L"Failed to delete the auto saved file (%1%)", path)};
  return {0, formatText(L"Deleted auto saved file (%1%) successfully", path)};
}

TextCmdAutoSaveFinishAutomation::TextCmdAutoSaveFinishAutomation()
    : TextCommand(L"AutoSave", L"FinishAutomation",
                  L"Clears the options flags required to record/replay Autosave automations") {}

TextCommandResult TextCmdAutoSaveFinishAutomation::onExecute(const TextCommandParameters&) {
  return switchAutomation(false);
}

TextCmdAutoSaveForceCrashRecoveryBackup::TextCmdAutoSaveForceCrashRecoveryBackup()
    : TextCommand(L"AutoSave", L"ForceCrashRecoveryBackup",
                  L"<SessionWideID> Force the backup of the given document, or the last one, for crash recovery "
                  L"purposes") {}

// The application is only asked to save a document that needs a manual auto-save. The document's mark tells whether it
// has done so.
TextCommandResult TextCmdAutoSaveForceCrashRecoveryBackup::onExecute(const TextCommandParameters& parameters) {
  const bool isNamed = parameters.parameters() != 0;
  std::wstring unused;
  // An ID that was given but not found ends in an error; it doesn't fall back to the latest
  // document. The text that the lookup may fill in is dropped in favour of the messages below.
  Document* const document =
      isNamed ? Utility::getDocumentFromSessionWideId(parameters, 0, unused) : Utility::getLatestDocument();
  if (!document) return {1, isNamed ? L"Unknown document session id provided" : L"Need to have a document open!"};
  // The mark has to be read after the attempt, so the order of the two operands matters. A true
  // result with the mark still set counts as not saved.
  if (!AutoSaveController::get()->forceCrashRecoveryBackup(document) || document->needsAutoSave())
    return {1, L"Document was NOT auto-saved"};
  AutoSaveController::get()->initAutoSavedFileForTest();
  return {0, L"Document was auto-saved"};
}

TextCmdAutoSaveGatherDiagnostics::TextCmdAutoSaveGatherDiagnostics()
    : TextCommand(L"AutoSave", L"GatherDiagnostics", L"<directoy> Gather the crash recovery files in input directory") {
}

TextCommandResult TextCmdAutoSaveGatherDiagnostics::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, noDiagnosticsLocation};
  return diagnosticsResult(AutoSaveController::get()->gatherDiagnostics(parameters[0]), parameters[0]);
}

TextCmdAutoSaveGatherDiagnosticsMT::TextCmdAutoSaveGatherDiagnosticsMT()
    : TextCommand(L"AutoSave", L"GatherDiagnosticsMT",
                  L"<directoy> Gather the crash recovery files in input directory for multi-thread") {}

// Calls a static function of the controller, so this command doesn't fetch the controller object
// as GatherDiagnostics does.
TextCommandResult TextCmdAutoSaveGatherDiagnosticsMT::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, noDiagnosticsLocation};
  return diagnosticsResult(AutoSaveController::copyCrashRecoveryFolder(parameters[0]), parameters[0]);
}

TextCmdAutoSaveInitforAutomation::TextCmdAutoSaveInitforAutomation()
    : TextCommand(L"AutoSave", L"InitforAutomation",
                  L"Sets the options flags required to record/replay Autosave automations") {}

TextCommandResult TextCmdAutoSaveInitforAutomation::onExecute(const TextCommandParameters&) {
  return switchAutomation(true);
}

TextCmdAutoSaveRemoveCrashRecoveryFile::TextCmdAutoSaveRemoveCrashRecoveryFile()
    : TextCommand(L"AutoSave", L"RemoveCrashRecoveryFile", L"<fileName> Remove a specific crash recovery file") {}

// Takes a path as typed rather than a number, and doesn't look it up in the recovery records. It
// also goes through removeSavedFile(), not the deleteARecoveryFile() of the Delete commands.
TextCommandResult TextCmdAutoSaveRemoveCrashRecoveryFile::onExecute(const TextCommandParameters& parameters) {
  if (parameters.parameters() == 0) return {1, L"Please specify an auto saved file for removal"};
  const std::wstring& path = parameters[0];
  if (!boost::filesystem::exists(path)) return {1, noSuchRecoveryFile};
  if (!AutoSaveController::get()->removeSavedFile(path))
    return {1, formatText(L"Failed to remove the auto saved file (%1%)", path)};
  return {0, formatText(L"Removed auto saved file (%1%) successfully", path)};
}

TextCmdAutoSaveStatus::TextCmdAutoSaveStatus()
    : TextCommand(L"AutoSave", L"Status", L"Dumps general status regarding auto-save") {}

// Reports only, and with code 0 whatever the state is. The thread's state and the crash recovery
// option come from different objects and are shown separately, since one can be on while the other
// is off.
TextCommandResult TextCmdAutoSaveStatus::onExecute(const TextCommandParameters&) {
  const AutoSaveOptionsGroup* const options = AutoSaveOptionsGroup::get();
  std::wstring text = AutoSaveController::get()->isEnabled() ? L"Auto-save background thread is enabled right now.\n"
                                                             : L"Auto-save background thread is disabled right now\n";
  text += options->performCrashRecovery() ? L"Auto-save for crash recovery is on\n"
                                          : L"Auto-save for crash recovery is off\n";
  text += formatText(L"Crash Recovery location is %1%\n", options->crashRecoveryLocation());
  text += formatText(L"Crash Recovery time is %1% minutes\n", options->crashRecoveryTime());
  text += recoveryFilesText();
  text += options->performAutoVersioning() ? L"Auto-versioning is on\n" : L"Auto-versioning is off\n";
  text += formatText(L"Auto-versioning time is %1% minutes\n", options->autoVersioningTime());
  text += disabledDocumentsText();
  text += options->performAutoSaveOnClose() ? L"Auto-save-on-close is on\n" : L"Auto-save-on-close is off\n";
  return {0, text};
}
}
