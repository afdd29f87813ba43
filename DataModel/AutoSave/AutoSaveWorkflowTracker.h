#pragma once
// Turns failed backups, and what users do with recovery copies, into analytics reports.
#include "DataModel/AutoSave/AutoSaveEvents.h"
#include "DataModel/Document/Events/DocumentEventSource.h"

#include <chrono>
#include <map>
#include <mutex>
#include <set>
#include <string>

namespace Qv {
// For any thread.
class AutoSaveWorkflowTracker : public AutoSaveEventSite, public DocumentEventSite {
public:
  using BackupTimes = std::map<std::wstring, std::chrono::system_clock::time_point>;  // by lineage id

  static AutoSaveWorkflowTracker* get();
  static bool isCancel(const Status& ofBackup);  // it was stopped by a change, which is no failure to report

  // Where the user opens recovery copies from, such as "Data panel"
  void setRecoveryLocation(std::string location);
  std::string getRecoveryLocation() const;

  // When each lineage got its first change since its last backup
  void setdocBackupTime(const std::wstring& lineageId);  // now
  BackupTimes getdocBackupTime() const;
  void removeDocBackupTime(const std::wstring& lineageId);

  // Reports what came of offering a copy. Ignored offers are reported in groups of ten.
  void crashRecoveryAnalyticsReporter(bool openSuccessful, bool ignored, const std::wstring& errors);
  static void sendAnalyticsForCRFileDeleted();

protected:
  void autoSaveAnalytics(AutoSaveEvent*) override;
  void crashRecoveryAnalytics(CrashRecoveryEvent*) override;
  void documentFullyOpened(DocumentEvent*) override;
  void documentSaveAs(DocumentSaveAsEvent*) override;
  void documentOpenFailed(DocumentOpenFailedEvent*) override;
  void documentLeaked(DocumentEvent*) override;

private:
  friend class AutoSaveController;
  struct Counts {  // since the last report of a failure
    std::int64_t inEditInPlace = 0, forced = 0, successful = 0;
  };

  AutoSaveWorkflowTracker();
  void noteUnsavedWork(const std::wstring& lineageId);  // sets its time unless it has one
  void recoveryFile(Document*, const std::wstring& recoveryPath);
  void forget(Document*);
  bool takeRecovered(Document*);  // whether it was opened from a copy and is not reported yet
  static void sendAnalyticsForAS(const Counts&, const std::wstring& message, std::chrono::seconds unsaved);

  mutable std::mutex m_mutex;  // guards all below
  std::map<Document*, std::wstring> m_recoveryFiles;
  BackupTimes m_docBackupTimes;
  std::string m_recoveryLocation;
  std::set<std::wstring> m_recoveryOpenedPaths;
  std::set<Document*> m_savedAsDocuments;
  Counts m_counts;
  int m_nRecoveryIgnored = 0;
};
}
