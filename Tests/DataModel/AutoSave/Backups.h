#pragma once
// The base of tests in which backups run. The interval between two sweeps stays at five minutes, and a test wakes the
// thread when it wants a sweep.
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/AutoSave/AutoSaveEvents.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/TemporaryFolder.h"

#include <functional>
#include <mutex>

namespace Qv {
class BackupsTest : public DocumentsTest, public AutoSaveEventSite {
public:
  static void enableAutoSave();  // each test that needs auto-save calls this, since main() has disabled it
  static void deliverUntil(const std::function<bool()>& isDone);  // fails the test after a minute

protected:
  using Ages = std::map<std::string, int>;        // the ages of the persons in an asset, by their root names
  using Contents = std::map<std::wstring, Ages>;  // the keys are the names of the assets

  BackupsTest();
  ~BackupsTest() override;

  static AutoSaveController& controller() { return *AutoSaveController::get(); }
  static std::filesystem::path recoveryFolder();
  void backUp(Document*);  // waits for a backup by a periodic sweep
  // Does the same when a sweep may already be running.
  void bringBackupUpToDate(const Document*);
  void sweep();  // returns when all that can be backed up has had its turn

  // Makes the person if necessary; marks nothing as changed.
  static void setAge(Asset*, const std::string& name, int age);
  static void edit(Asset*, int age);  // sets the age of "Ann" in a transaction, and marks the asset
  static Contents contents(const Document*);
  Contents contentsOfFile(const std::wstring& path);
  Contents contentsOfCopy(const Document* document) { return contentsOfFile(controller().getAutoSavedFile(document)); }
  Document* savedDocument(const std::string& fileName);  // its asset "A" has the person "Ann", whose age is 1
  static void save(Document*);
  std::string takeEvents();  // returns the names of the events since the last call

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
  static std::wstring sweep(Document*);  // does the same with a periodic backup
};
}
