/*
 * Exercises the auto-save options and the controller's list of recovery files. The first test
 * holds auto-save off, changes two options, reads them back and puts the old values back. The
 * second empties the controller's list, adds and removes paths for two saved documents, and
 * compares a fresh copy of the list after each group of steps. Both work on the shared options and
 * controller objects, so what they leave there outlasts the test.
 */
#include "DataModel/AutoSave/UnitTests/AutoSaveUnitTests.h"

#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/Utility/TestSupport/UnitTestUtils.h"
#include "Platform/Base/Time.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Commands/TestFiles.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace {
std::wstring newRecoveryFile() {
  // A random name keeps the three paths of the list test apart from each other and from files of
  // earlier runs.
  std::wstring name = fromUuid(UuidGenerator::generateRandomUuid());
  std::erase(name, L'-');
  return AutoSaveOptionsGroup::get()->crashRecoveryLocation() + L"/" + name + L".zipBackup";
}

std::set<std::wstring> savedFiles() {
  std::set<std::wstring> files;
  AutoSaveController::get()->getAllSavedFiles(files);
  return files;
}

Document* makeSavedDocument(UnitTestUtils& utils, const std::wstring& name) {
  Document* const document = utils.createServerDocument(TestScratchFile(name, false, false), 1, /*withSample*/ true);
  utils.saveDocument(document);
  return document;
}
}

void TestautoSaveBasicUnitTest::run() {
  // The disabler has to be a named local. As a temporary it would end with this line, before
  // enabled() is checked.
  const AutoSaveDisabler noAutoSave(nullptr, false);
  QV_ASSERT_AS("!pController->enabled()", !AutoSaveController::get()->enabled());

  AutoSaveOptionsGroup* const options = AutoSaveOptionsGroup::get();
  const bool wasOn = options->performCrashRecovery();
  // Setting the opposite of the present value makes the check meaningful whichever way the option
  // was set before.
  options->performCrashRecovery(!wasOn);
  QV_ASSERT_AS("bAutoSaveOrig != AutoSaveOptionsGroup::get()->performCrashRecovery()",
               wasOn != options->performCrashRecovery());
  options->performCrashRecovery(wasOn);

  const double minutes = options->crashRecoveryTime();
  options->crashRecoveryTime(1.0);
  QV_ASSERT_AS("dAutoSaveTimeNew == AutoSaveOptionsGroup::get()->crashRecoveryTime()",
               options->crashRecoveryTime() == 1.0);
  options->crashRecoveryTime(minutes);
}

void TestautoSaveFileListUnitTest::run() {
  AutoSaveOptionsGroup* const options = AutoSaveOptionsGroup::get();
  // With crash recovery switched off, the test ends here and passes without having checked the
  // list.
  if (!options->performCrashRecovery()) return;
  const bool duringTests = options->crashRecoveryDuringTests();
  // Crash recovery during tests is allowed only while the disabler below is made and destroyed.
  // The former setting returns straight after.
  options->crashRecoveryDuringTests(true);
  { const AutoSaveDisabler startsTheThread(nullptr, false); }
  options->crashRecoveryDuringTests(duringTests);
  Utility::sleep(0.1);

  AutoSaveController* const controller = AutoSaveController::get();
  QV_ASSERT_AS("NULL != pController", controller);
  boost::filesystem::create_directories(options->crashRecoveryLocation());
  controller->removeAllSavedFile();
  UnitTestUtils utils(this, false);
  Document* const first = makeSavedDocument(utils, L"AutoSavedFile1.zip");
  Document* const second = makeSavedDocument(utils, L"AutoSavedFile2.zip");

  const std::wstring file = newRecoveryFile(), renamed = newRecoveryFile(), file2 = newRecoveryFile();
  QV_ASSERT_AS("setFiles.find(strFile) == setFiles.end()", !savedFiles().contains(file));
  controller->addSavedFile(first, file, false);
  QV_ASSERT_AS("setFiles.find(strFile) != setFiles.end()", savedFiles().contains(file));
  // Gives the same document a second path and then drops the first, as happens when a recovery
  // file is renamed.
  controller->addSavedFile(first, renamed, false);
  QV_ASSERT_AS("setFiles.find(strFileRename) != setFiles.end()", savedFiles().contains(renamed));
  controller->removeSavedFile(file);
  QV_ASSERT_AS("setFiles.find(strFile) == setFiles.end()", !savedFiles().contains(file));

  controller->addSavedFile(first, file, false);
  controller->addSavedFile(second, file2, false);
  const std::set<std::wstring> both = savedFiles();
  // Fewer than two paths must end the test, because std::next(both.begin()) is dereferenced
  // further down.
  if (!QV_ASSERT_AS("setFiles.size() >= 2", both.size() >= 2)) return;
  QV_ASSERT_AS("setFiles.find(strFile) != setFiles.end()", both.contains(file));
  QV_ASSERT_AS("setFiles.find(strFile2) != setFiles.end()", both.contains(file2));
  controller->removeSavedFiles(both);
  QV_ASSERT_AS("setTmp.find(strFile) == setTmp.end()", !savedFiles().contains(file));
  QV_ASSERT_AS("setTmp.find(strFile2) == setTmp.end()", !savedFiles().contains(file2));

  // The set is a copy, so it still has the paths after their removal. It is sorted by random
  // names, so the first document may now get the path that the second one had.
  controller->addSavedFile(first, *both.begin(), false);
  controller->addSavedFile(second, *std::next(both.begin()), false);
  QV_ASSERT_AS("setTmp.find(strFile) != setTmp.end()", savedFiles().contains(file));
  QV_ASSERT_AS("setTmp.find(strFile2) != setTmp.end()", savedFiles().contains(file2));
  controller->removeAllSavedFile();
  QV_ASSERT_AS("setTmp.empty()", savedFiles().empty());
}
}
