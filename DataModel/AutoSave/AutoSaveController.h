#pragma once
// Writes a recovery copy of each changed document at intervals, and finds the copies that killed processes have left.
//
// An application
// - calls get() once at its start;
// - calls DelayedEventMgr::get()->fireEvents() and Application::get()->tasks().executeAll() on the UI thread whenever
//   that is idle, many times a second: a backup begins only in fireEvents(), each document needs a call of its own, and
//   none is backed up in the five seconds after a request. A document that can't be backed up when its time has come,
//   such as in the middle of a transaction, is backed up as soon as possible;
// - offers the records of getAllRecoverFiles(records, true, true) to the user, and calls recover() for those he wants;
// - calls shutdown() before it ends.
#include "DataModel/AutoSave/AutoSaveDisabler.h"
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/AutoSave/AutoSavedFileInfo.h"
#include "DataModel/Document/Events/DocumentEventSource.h"

#include <atomic>
#include <chrono>
#include <future>
#include <memory>
#include <mutex>
#include <set>
#include <unordered_map>
#include <unordered_set>

namespace Qv {
class AutoSaveOptionEvent;
class AutoSaveTask;
class AvailableCopies;
class Entity;
class OwnCopies;
class OwnEntries;
class PostponedDocuments;
class RecoveryPlan;
class RecoveryScan;
class SaveContext;

// For any thread, but a function that takes a document is for the thread that has the document, and recover() for the
// UI thread.
class AutoSaveController : public DocumentEventSite {
public:
  // Life cycle

  // The first call outside a service context reads the recovery list and starts the threads.
  static AutoSaveController* get();
  static void setDisabledInServiceContext(bool disabled);  // true: no backups, and no threads are started
  // Stops a running backup, ends the threads and writes the list. No backup is made afterwards.
  void shutdown();
  void stopRecoveryScanThread();
  // Whether the options and the mode of the process allow backups, also forced ones. There are none while the option
  // PersistenceOptionGroup::binaryPersistence is off, which makes new documents XML files.
  static bool isAutoSavePossible();
  static bool isAutoSaveCrashRecoveryEnabled();  // whether the options of crash recovery allow them
  static bool isRecoveryScanEnabled() { return true; }
  // While it is set, a closing document keeps its copy, because the user could not be asked.
  void remoteTermination(bool terminating) { m_bRemoteTermination = terminating; }
  bool remoteTermination() const { return m_bRemoteTermination; }

  // Holding backups off; AutoSaveDisabler does it for a scope

  // For one document, or for all with null. Each disable() needs an enable() of its own. A backup that is reading the
  // document is stopped.
  void disable(Document*, bool globalCommand);
  void enable(Document*);
  bool isEnabled() const { return m_nDisableCount == 0; }  // no disable for all documents is in force
  bool enabled() const { return isEnabled(); }
  bool isGlobalCommandRunning(const Document*) const;
  std::vector<Document*> disabledDocuments() const;
  // False while the document is disabled, and during the rest time after its last enable.
  bool isAutoSaveAllowedFor(const Document*) const;
  void restTime(std::chrono::milliseconds time) { m_restTime = time; }  // five seconds; tests shorten it
  static bool hasAutoSavePermission(Document*);                         // asks the receivers, on this thread

  // Cancelling: see AutoSaveGate

  static void cancelAutoSave(const Document* document) { AutoSaveGate::pass(document); }
  static void cancelAutoSaveFor(const Entity*);
  static bool isCancellingAutoSave() { return AutoSaveGate::isCancelling(); }
  // Whether the context is that of a backup which is to stop; then the status gets the error "DocSaveCancel".
  static bool checkAutoSaveCancelled(const SaveContext*, Status&);
  static bool isAutoSaveCancelledFor(const Document* document) { return AutoSaveGate::isWaitedFor(document); }

  // Backups

  // Backs up the document at once, with the changed ones that it references, and waits for the end. The document may be
  // clean, disabled or inside a transaction. True when the copy is on disk and in the recovery list; with over 100
  // copies the list may follow a moment later. False while all documents are disabled, while another backup runs, from
  // inside a save, an undo or an event of the document, and for a document that belongs to another thread than the UI
  // thread. On other threads it waits for the UI thread's next delivery of delayed events, so that thread must not wait
  // for the caller. For a document that needs a manual auto-save it only fires documentNeedsSaving.
  bool forceCrashRecoveryBackup(Document*);
  bool forceCrashRecoveryBackupAfterMainThreadCompletedSaves(Document*);  // also one that needs a manual auto-save
  void wakeUp();                             // ends the running wait for the next periodic backups
  Document* documentBeingAutoSaved() const;  // the top-level document of the running chain, or null
  bool forcedCrashRecovery() const;
  bool isInAutoSavingProcess() const;
  bool isMainThreadWaitingForAutoSave() const;
  void autoSaveTimingsChanged(bool changed) { m_bAutoSaveTimingsChanged = changed; }
  bool autoSaveTimingsChanged() const { return m_bAutoSaveTimingsChanged; }

  // Documents whose backups don't complete

  bool isAutoSaveCancelled(Document*) const;  // a backup of it has failed or was held off
  void removeAutoSaveCancelledDoc(Document*);
  std::unordered_set<Document*> autoSaveFailingDocuments() const;
  void removeAutoSaveFailingDoc(Document*);
  void autoSaveFailingEventHandled(Document*);  // documentAutoSaveFailing may be fired for it again

  // The copies of this process's documents

  // Records the file as the document's copy and, unless the list has it already, writes its entry. Always true.
  bool addSavedFile(Document*, const std::wstring& recoveryPath, bool listAlreadyHasEntry);
  // These delete the copy with its entry and its context folder. While the document has unsaved changes, the next sweep
  // makes a new one. They do nothing and answer false while the option crashRecoveryDuringTests is on.
  bool removeSavedFile(Document*);
  bool removeSavedFile(const std::wstring& recoveryPath);  // false also when no document has that copy
  void removeSavedFiles(const std::set<std::wstring>& recoveryPaths);
  bool replaceSavedFile(const std::wstring& recoveryPath);  // sets the entry's time to now
  void getAllSavedFiles(std::set<std::wstring>& recoveryPaths) const;
  std::wstring getAutoSavedFile(const Document*) const;  // empty: none
  // The name of the document's copy without its endings; else that of an available copy of its file; else empty.
  std::wstring getSavedUuidNameByDoc(const Document*) const;
  static bool copyMetaFile(const Document*, const std::wstring& recoveryPath, Status&);

  // Recovery. No function here offers, claims or deletes a copy of another process that still runs.

  // The records of the recovery list as it was last read, the newest first. With `reread` it is read again before.
  void getAllRecoverFiles(std::vector<AutoSavedFileInfo>& records, bool excludeOwn, bool reread);
  // The entries of the main list, or of the list of a record's context folder, as they are on disk.
  AutoSavedFiles getAutoSavedFiles(const std::wstring& subFolder) const;
  // Opens a copy as the document that it was made from, with its path. The copies of all documents that it references,
  // at any depth, are opened before. So records may be recovered in any order: for one whose copy is open already, the
  // answer is that document. A recovered document is unsaved, and keeps its copy until it is saved or closed. When
  // another open document has its path, it gets a free one beside that, and a warning tells so. Null with the reason in
  // the status when the copy can't be opened, is gone, or was taken by another instance. A copy that can't be opened is
  // offered again at the next start.
  Document* recover(const AutoSavedFileInfo&, Status&);
  // What recover() does for each document, for applications that do more between these steps: claimAutoSave,
  // DocumentMgr::open of the copy, autoSavedFileOpened, and Document::path or clearPath. First come the dependents: the
  // copies in the record's context folder, each after those that it references.
  static std::vector<AutoSavedFileInfo> dependentsOf(const AutoSavedFileInfo&);
  void readAutoSavedFile(bool notify);                   // `notify` allows the notification of newly abandoned copies
  bool claimAutoSave(const std::wstring& recoveryPath);  // false: it is gone, or another instance was first
  // Tells that the document was opened from the copy. The copy and its context folder are the document's own from now
  // on, and dependents that were recovered before and had been edited in its context return there. False when the copy
  // belongs to another running instance.
  bool autoSavedFileOpened(Document*, const std::wstring& recoveryPath);
  bool deleteARecoveryFile(const std::wstring& recoveryPath);
  bool delARecoveryFileByOriFile(const std::wstring& sourceFile);  // the first available copy of that file
  bool deleteAutoSaveMetaData(const std::wstring& recoveryPath);   // the entry and the context folder; the copy stays
  void clearAutoSavedFileList();                                   // deletes the listed copies and their entries
  bool removeAllSavedFile();                                       // empties the crash-recovery folder
  bool saveRecoveryFileAs(const std::wstring& recoveryPath, const std::wstring& target) const;
  // `fileId` and `path` name a copy or else its source file. The answer is empty when nothing is found.
  std::wstring getAutoSavedCustomKeyValue(const std::wstring& key, const std::wstring& fileId) const;
  std::wstring getLineageIdFromAutoSavedFile(const std::wstring& path) const;
  static void clearRecoverySaveAvailableNotifications();

  // The scan for copies of instances that end while this one runs. It pauses during a file recovery.
  void setRecoverySaveScanTime(long seconds);  // in place of the option, from the next wait on
  void resetRecoverySaveScanTime() { setRecoverySaveScanTime(0); }
  void inFileRecoveryProcess(bool recovering) { m_bInFileRecoveryProcess = recovering; }
  bool inFileRecoveryProcess() const { return m_bInFileRecoveryProcess; }

  // The folder

  void switchUserRecoveryFolder();  // after another user has signed in
  // Moves the copies of a list in another folder here, and answers how many.
  int migrateRoamingRecoveryEntries(const std::wstring& roamingListPath);
  // Both copy the lists and meta files, without any design data, into a folder "CrashRecovery" in the destination.
  // False when some could not be copied, as when the destination doesn't exist or holds an earlier gathering.
  bool gatherDiagnostics(const std::wstring& destination) const { return copyCrashRecoveryFolder(destination); }
  static bool copyCrashRecoveryFolder(const std::wstring& destination);
  void initAutoSavedFileForTest();

protected:
  void documentDirtyFlagChanging(DocumentChangeEvent*) override;
  virtual void messageReceived(AutoSaveOptionEvent*);

private:
  friend class PostponedDocuments;
  friend class AutoSaveInterruptTask;
  friend class AutoSaveOptionsGroup;
  friend class AutoSaveSweep;
  friend class AutoSaveTask;
  friend class Backup;
  friend class CleanUps;
  friend class DocumentImpl;
  using SteadyTime = std::chrono::steady_clock::time_point;
  struct Disabled {
    bool globalCommand = false;
    unsigned count = 0;
  };
  struct Failure {
    SteadyTime since;
    unsigned count = 0;
  };

  AutoSaveController();
  ~AutoSaveController() override;
  void start();
  static void shutdownAtExit();
  static void shutdownWithThisThread();  // for the UI thread
  // Does the work on a thread of its own, for whose end shutdown() waits. False after a shutdown, and when no threads
  // may be started.
  bool runBeside(const std::string& threadName, std::function<void()> work);
  void crashRecoverySwitched(bool on);
  void interruptFor(const Document*);
  void documentGetsNewFile(const Document*);  // at its present path, from any thread
  void documentHasBeenSaved(Document*);
  void documentCloses(const Document*);  // ends its backup, since the caller of a forced one holds it open
  void documentIsGone(Document*);        // closed, leaked, or never opened

  std::chrono::milliseconds lookPause() const;   // before a second look at what could not be backed up
  SteadyTime nextLookAt(const Document*) const;  // at one document: when its rest time ends, or after that pause
  static void addAutoSaveCancelled(Status&);
  void noteAutoSaveFailing(Document*);
  unsigned failures(const Document*) const;
  void forgetFailures(const Document*);

  void savedFileAdded(Document*, const std::wstring& recoveryPath);
  bool keepsSavedFiles() const;
  bool dropSavedFile(Document*);
  bool claim(const std::wstring& recoveryPath, Status&);
  RecoveryPlan& recoveryPlan();
  bool deleteEntry(const std::wstring& recoveryPath, bool withCopy);
  bool deleteAllEntries(bool withUnlisted);

  const std::unique_ptr<OwnEntries> m_pOwnEntries;
  const std::unique_ptr<OwnCopies> m_pOwnCopies;
  const std::unique_ptr<AvailableCopies> m_pAvailableCopies;
  const std::unique_ptr<AutoSaveTask> m_pTask;
  const std::unique_ptr<RecoveryScan> m_pScan;
  std::unique_ptr<RecoveryPlan> m_pPlan;  // of the copies that the list had when it was last read; for the UI thread
  unsigned m_nPlannedReading = 0;
  std::atomic<bool> m_bStarted = false;
  std::atomic<bool> m_bAutoSaveTimingsChanged = false;
  std::atomic<bool> m_bRemoteTermination = false;
  std::atomic<bool> m_bInFileRecoveryProcess = false;
  std::atomic<std::chrono::milliseconds> m_restTime{std::chrono::seconds(5)};

  mutable std::mutex m_lock;  // guards all below; never held over events or files
  std::atomic<int> m_nDisableCount = 1;
  bool m_bSwitchedOff = true;  // the count includes one for the crash-recovery option, or for the time before the start
  bool m_bShutDown = false;
  std::unordered_map<const Document*, Disabled> m_disabledDocs;
  std::unordered_map<const Document*, SteadyTime> m_reenabledDocs;
  std::unordered_map<const Document*, Failure> m_failingDocRecords;
  std::unordered_set<Document*> m_autoSaveCancelledDocs;
  std::unordered_set<Document*> m_autoSaveFailingDocs;
  std::unordered_set<Document*> m_autoSaveFailingEventDocs;
  std::vector<std::future<void>> m_sideThreads;
};
}
