#pragma once
// Sends analytics reports about failed backups, and about what users do with recovery copies.
#include "DataModel/AutoSave/AutoSaveEvents.h"
#include "DataModel/Document/Events/DocumentEventSource.h"

#include <chrono>
#include <map>
#include <mutex>
#include <set>
#include <string>

namespace Qv {
// Any thread may use it.
class AutoSaveWorkflowTracker : public AutoSaveEventSite, public DocumentEventSite {
public:
  using BackupTimes = std::map<std::wstring, std::chrono::system_clock::time_point>;  // the keys are lineage ids

  static AutoSaveWorkflowTracker* get();
  // True when the backup was stopped by a change. That isn't reported as a failure.
  static bool isCancel(const Status& ofBackup);

  // The place where the user opens recovery copies, such as "Data panel".
  void setRecoveryLocation(std::string location);
  std::string getRecoveryLocation() const;

  // The time of each lineage's first change since its last backup.
  void setdocBackupTime(const std::wstring& lineageId);  // sets the time to now
  BackupTimes getdocBackupTime() const;
  void removeDocBackupTime(const std::wstring& lineageId);

  // Reports how the user has answered the offer of a copy. Ignored offers are reported in groups of ten.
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
  // The numbers since the last report of a failure.
  struct Counts {
    std::int64_t inEditInPlace = 0, forced = 0, successful = 0;
  };

  AutoSaveWorkflowTracker();
  void noteUnsavedWork(const std::wstring& lineageId);  // sets the time of the first change, unless it is set already
  void recoveryFile(Document*, const std::wstring& recoveryPath);
  void forget(Document*);
  // True when the document was opened from a recovery copy, and that has not been reported yet.
  bool takeRecovered(Document*);
  static void sendAnalyticsForAS(const Counts&, const std::wstring& message, std::chrono::seconds unsaved);

  mutable std::mutex m_mutex;  // guards the members below
  std::map<Document*, std::wstring> m_recoveryFiles;
  BackupTimes m_docBackupTimes;
  std::string m_recoveryLocation;
  std::set<std::wstring> m_recoveryOpenedPaths;
  std::set<Document*> m_savedAsDocuments;
  Counts m_counts;
  int m_nRecoveryIgnored = 0;
};
}
