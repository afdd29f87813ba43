#pragma once
// Writes a recovery copy of each changed document at intervals, and finds the copies that killed processes have left.
//
// An application
// - calls get() once at its start;
// - calls DelayedEventMgr::get()->fireEvents() and Application::get()->tasks().executeAll() on the UI thread many times
//   a second, whenever that thread is idle. A backup begins only in fireEvents(), and each document needs a call of its
//   own. No document is backed up in the five seconds after a request. A document that can't be backed up when its time
//   has come, such as in the middle of a transaction, is backed up as soon as possible;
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

// Any thread may use the controller, with two exceptions. Functions with a document as a parameter may be called only
// by the thread that owns the document. Only the UI thread may call recover().
class AutoSaveController : public DocumentEventSite {
public:
  // Life cycle

  // The first call outside a service context reads the recovery list and starts the threads.
  static AutoSaveController* get();
  static void setDisabledInServiceContext(bool disabled);  // with true, no backups are made and no threads started
  // Stops a running backup, ends the threads and writes the list. No backup is made afterwards.
  void shutdown();
  void stopRecoveryScanThread();
  // Whether the options and the mode of the process allow backups, including forced ones. Backups need the option
  // PersistenceOptionGroup::binaryPersistence. While it is off, new documents are XML files.
  static bool isAutoSavePossible();
  static bool isAutoSaveCrashRecoveryEnabled();  // whether the options of crash recovery allow backups
  static bool isRecoveryScanEnabled() { return true; }
  // While this is true, closing a document doesn't delete its copy, because the user could not be asked.
  void remoteTermination(bool terminating) { m_bRemoteTermination = terminating; }
  bool remoteTermination() const { return m_bRemoteTermination; }

  // Holding backups off. AutoSaveDisabler does it for a scope.

  // A null document means all documents. Each disable() needs an enable() of its own. disable() stops a backup that is
  // reading the document.
  void disable(Document*, bool globalCommand);
  void enable(Document*);
  bool isEnabled() const { return m_nDisableCount == 0; }  // false while backups are disabled for all documents
  bool enabled() const { return isEnabled(); }
  bool isGlobalCommandRunning(const Document*) const;
  std::vector<Document*> disabledDocuments() const;
  // False while the document is disabled, and during the rest time after its last enable.
  bool isAutoSaveAllowedFor(const Document*) const;
  // The rest time after an enable: five seconds. Tests shorten it.
  void restTime(std::chrono::milliseconds time) { m_restTime = time; }
  // Asks the receivers of queryAutoSavePermission, on the calling thread.
  static bool hasAutoSavePermission(Document*);

  // Cancelling. AutoSaveGate explains it.

  static void cancelAutoSave(const Document* document) { AutoSaveGate::pass(document); }
  static void cancelAutoSaveFor(const Entity*);
  static bool isCancellingAutoSave() { return AutoSaveGate::isCancelling(); }
  // Whether the context belongs to a backup that has to stop. Then the status gets the error "DocSaveCancel".
  static bool checkAutoSaveCancelled(const SaveContext*, Status&);
  static bool isAutoSaveCancelledFor(const Document* document) { return AutoSaveGate::isWaitedFor(document); }

  // ---- Backups ----

  // Backs up the document at once, together with the changed documents that it references, and waits for the end. The
  // document may be clean, disabled or inside a transaction. True when the copy is on disk and in the recovery list;
  // with over 100 copies the list may follow a moment later.
  // False while all documents are disabled or another backup runs, inside a save, an undo or an event of the document,
  // and when another thread than the UI thread has the document.
  // On other threads, the call waits for the UI thread's next delivery of delayed events. So the UI thread must not
  // wait for the caller. For a document that needs a manual auto-save, the call only fires documentNeedsSaving.
  bool forceCrashRecoveryBackup(Document*);
  // Does the same, also for a document that needs a manual auto-save.
  bool forceCrashRecoveryBackupAfterMainThreadCompletedSaves(Document*);
  void wakeUp();                             // ends the wait for the next periodic backups, so that they begin now
  Document* documentBeingAutoSaved() const;  // the top-level document of the running backup, or null
  bool forcedCrashRecovery() const;
  bool isInAutoSavingProcess() const;
  bool isMainThreadWaitingForAutoSave() const;
  void autoSaveTimingsChanged(bool changed) { m_bAutoSaveTimingsChanged = changed; }
  bool autoSaveTimingsChanged() const { return m_bAutoSaveTimingsChanged; }

  // ---- Documents whose backups don't complete ----

  bool isAutoSaveCancelled(Document*) const;  // true when a backup of the document has failed or was held off
  void removeAutoSaveCancelledDoc(Document*);
  std::unordered_set<Document*> autoSaveFailingDocuments() const;
  void removeAutoSaveFailingDoc(Document*);
  void autoSaveFailingEventHandled(Document*);  // allows documentAutoSaveFailing to be fired for the document again

  // The copies of the documents that are open in this process

  // Records the file as the document's copy, and adds it to the recovery list unless it is there already. Always true.
  bool addSavedFile(Document*, const std::wstring& recoveryPath, bool listAlreadyHasEntry);
  // These delete the copy together with its entry in the list and its context folder. If the document has unsaved
  // changes, it gets a new copy with the next periodic backups. They do nothing and return false while the option
  // crashRecoveryDuringTests is on.
  bool removeSavedFile(Document*);
  bool removeSavedFile(const std::wstring& recoveryPath);  // also false when the copy belongs to no document
  void removeSavedFiles(const std::set<std::wstring>& recoveryPaths);
  bool replaceSavedFile(const std::wstring& recoveryPath);  // sets the time in the copy's entry to now
  void getAllSavedFiles(std::set<std::wstring>& recoveryPaths) const;
  std::wstring getAutoSavedFile(const Document*) const;  // the path of the document's copy, or empty
  // The name of the document's copy without its extensions. Without such a copy: the name of an available copy of its
  // file, or empty.
  std::wstring getSavedUuidNameByDoc(const Document*) const;
  static bool copyMetaFile(const Document*, const std::wstring& recoveryPath, Status&);

  // Recovery. No function here offers, claims or deletes a copy of another process that still runs.

  // The records of the recovery list, the newest first. With `reread` the list is read from the disk again.
  void getAllRecoverFiles(std::vector<AutoSavedFileInfo>& records, bool excludeOwn, bool reread);
  // Reads the main list from the disk, or the list in a record's context folder.
  AutoSavedFiles getAutoSavedFiles(const std::wstring& subFolder) const;
  // Opens a copy as the document that it was made from, with that document's path. The copies of all documents that it
  // references, at any depth, are opened first. So records may be recovered in any order: if a copy is open already,
  // the result is its document.
  // A recovered document is unsaved, and keeps its copy until it is saved or closed. When another open document has its
  // path, it gets a free path beside that, and a warning says so. A part whose context has ended gets such a path, too;
  // then a warning comes only if the part isn't the result. Another warning tells when the document's file has
  // changed since the backup, or the original of a part that is edited in a context. The next save keeps that version.
  // Null with the reason in the status when the copy can't be opened, is gone, or was taken by another instance. A copy
  // that can't be opened is offered again at the next start. When it is that of a part, and the assembly has come back,
  // it is offered on its own as soon as the assembly is saved or closed.
  Document* recover(const AutoSavedFileInfo&, Status&);
  // recover() does these steps for each document: claimAutoSave, DocumentMgr::open of the copy, autoSavedFileOpened,
  // and Document::path or clearPath. An application that has more to do between the steps can call them itself. It must
  // begin with the dependents, which are the copies in the record's context folder. Each comes after those that it
  // references.
  static std::vector<AutoSavedFileInfo> dependentsOf(const AutoSavedFileInfo&);
  void readAutoSavedFile(bool notify);  // `notify` allows a notification about copies that were abandoned since
  // False when the copy is gone or another instance has claimed it.
  bool claimAutoSave(const std::wstring& recoveryPath);
  // Tells the controller that the document was opened from the copy. The copy and its context folder belong to the
  // document from now on. Dependents that were recovered before and had been edited in the document's context return to
  // it. False when the copy belongs to another running instance.
  bool autoSavedFileOpened(Document*, const std::wstring& recoveryPath);
  bool deleteARecoveryFile(const std::wstring& recoveryPath);
  // Deletes the first available copy of the source file.
  bool delARecoveryFileByOriFile(const std::wstring& sourceFile);
  // Deletes the copy's entry and context folder, but not the copy.
  bool deleteAutoSaveMetaData(const std::wstring& recoveryPath);
  void clearAutoSavedFileList();  // deletes the listed copies and their entries
  bool removeAllSavedFile();      // empties the crash-recovery folder
  bool saveRecoveryFileAs(const std::wstring& recoveryPath, const std::wstring& target) const;
  // `fileId` and `path` name a copy or its source file. The result is empty when nothing is found.
  std::wstring getAutoSavedCustomKeyValue(const std::wstring& key, const std::wstring& fileId) const;
  std::wstring getLineageIdFromAutoSavedFile(const std::wstring& path) const;
  static void clearRecoverySaveAvailableNotifications();

  // While this process runs, it looks for copies that other instances have left. It stops looking while files are
  // recovered.
  void setRecoverySaveScanTime(long seconds);  // replaces the time of the option from the next wait on
  void resetRecoverySaveScanTime() { setRecoverySaveScanTime(0); }
  void inFileRecoveryProcess(bool recovering) { m_bInFileRecoveryProcess = recovering; }
  bool inFileRecoveryProcess() const { return m_bInFileRecoveryProcess; }

  // ---- The recovery folder ----

  void switchUserRecoveryFolder();  // call this after another user has signed in
  // Moves the copies that a list in another folder names into the recovery folder, and returns their number.
  int migrateRoamingRecoveryEntries(const std::wstring& roamingListPath);
  // Both copy the lists and meta files, without any design data, into a new folder "CrashRecovery" in the destination.
  // False when some could not be copied, as when the destination doesn't exist or has a folder of that name already.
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
  static void shutdownWithThisThread();  // Makes shutdownAtExit() run when the calling thread ends. For the UI thread.
  // Runs the work on a thread of its own. shutdown() waits for the end of that thread. False after a shutdown, and when
  // no threads may be started.
  bool runBeside(const std::string& threadName, std::function<void()> work);
  void crashRecoverySwitched(bool on);
  void interruptFor(const Document*);
  // Called when a save is about to write a file at the document's new path. Any thread may call it.
  void documentGetsNewFile(const Document*);
  void documentHasBeenSaved(Document*);
  // Call this when a document closes. It ends a running backup of the document, since the backup would keep the
  // document open.
  void documentCloses(const Document*);
  void documentIsGone(Document*);  // called when the document was closed, has leaked, or could not be opened

  // The pause before another try to back up documents that could not be backed up.
  std::chrono::milliseconds lookPause() const;
  // The time of the next try for one document: when its rest time ends, or after lookPause().
  SteadyTime nextLookAt(const Document*) const;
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
  // Tells how to recover the copies that the list had when it was last read. Only the UI thread uses it.
  std::unique_ptr<RecoveryPlan> m_pPlan;
  unsigned m_nPlannedReading = 0;
  std::atomic<bool> m_bStarted = false;
  std::atomic<bool> m_bAutoSaveTimingsChanged = false;
  std::atomic<bool> m_bRemoteTermination = false;
  std::atomic<bool> m_bInFileRecoveryProcess = false;
  std::atomic<std::chrono::milliseconds> m_restTime{std::chrono::seconds(5)};

  mutable std::mutex m_lock;  // Guards the members below. Nobody holds it while events are fired or files used.
  std::atomic<int> m_nDisableCount = 1;
  // While this is true, m_nDisableCount includes one for the crash-recovery option, or for the time before the start.
  bool m_bSwitchedOff = true;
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
