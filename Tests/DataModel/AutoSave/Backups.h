#pragma once
// For tests in which backups run. The interval keeps its five minutes: a test wakes the thread when it wants a sweep.
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/AutoSaveEvents.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/TemporaryFolder.h"

#include <functional>
#include <mutex>

namespace Qv {
class BackupsTest : public DocumentsTest, public AutoSaveEventSite {
public:
  static void enableAutoSave();  // for every test that wants it; main() has disabled it
  static void deliverUntil(const std::function<bool()>& isDone);  // fails the test after a minute

protected:
  using Ages = std::map<std::string, int>;        // of the persons of an asset, by root name
  using Contents = std::map<std::wstring, Ages>;  // by asset name

  BackupsTest();
  ~BackupsTest() override;

  static AutoSaveController& controller() { return *AutoSaveController::get(); }
  static std::filesystem::path recoveryFolder();
  void backUp(Document*);  // by a periodic sweep
  // The same where a sweep may be at it already.
  void bringBackupUpToDate(const Document*);
  void sweep();  // returns when all that can be backed up has had its turn

  static void setAge(Asset*, const std::string& name, int age);  // makes the person when missing; marks nothing
  static void edit(Asset*, int age);                             // of "Ann", in a transaction, and marks the asset
  static Contents contents(const Document*);
  Contents contentsOfFile(const std::wstring& path);
  Contents contentsOfCopy(const Document* document) { return contentsOfFile(controller().getAutoSavedFile(document)); }
  Document* savedDocument(const std::string& fileName);  // its asset "A" holds Ann, who is 1
  static void save(Document*);
  std::string takeEvents();  // their names since the last call

  void note(const char* event);
  void documentAutoSaveStartedInBackground(AutoSaveEventBase*) override { note("started"); }
  void documentAutoSavedInBackground(AutoSaveEvent*) override { note("saved"); }
  void documentNeedsSaving(AutoSaveEvent*) override { note("needsSaving"); }
  void autoSaveCancelStarted(AutoSaveStatusEvent*) override { note("cancelStarted"); }
  void autoSaveCancelFinished(AutoSaveStatusEvent*) override { note("cancelFinished"); }
  void SetUp() override;
  void TearDown() override;

  const TemporaryFolder m_folder;
  std::mutex m_mutex;
  std::string m_events;
};

// For tests of other subjects that need a backup.
class Backups {
public:
  Backups() { BackupsTest::enableAutoSave(); }
  ~Backups();
  static std::wstring force(Document*);  // returns the path of the copy
  static std::wstring sweep(Document*);  // the same for a periodic one
};
}
