#pragma once
// The copies that can be offered to the user: those of ended processes, and this process's own.
#include "DataModel/AutoSave/Impl/RecoveryFolder.h"

#include <atomic>
#include <mutex>
#include <optional>
#include <set>

namespace Qv {
// The records of the main list as it was last read. The records of other running instances are kept apart until their
// process has ended. Any thread may use this class; events are fired on the calling thread.
class AvailableCopies {
public:
  static void fireDeleted(const std::wstring& recoveryPath);
  static void withdrawNotification();

  // Returns the copies of ended processes that hold nothing which their documents' files lack. They are not offered.
  std::vector<std::wstring> readAutoSavedFile(const RecoveryList::IsOwn&, bool notify);
  bool hasEndedWriters() const;  // whether another instance has ended since the list was read, and left copies
  unsigned readings() const { return m_nReadings; }

  std::vector<AutoSavedFileInfo> all(bool excludeOwn) const;  // the newest first
  std::optional<AutoSavedFileInfo> find(const std::wstring& recoveryPath) const;
  std::wstring pathBySource(const std::wstring& sourceFile) const;  // the path of the first copy of the file, or empty
  // The copy of the same file that the new backup replaces, or empty. It is one that the user was told of at the start,
  // and without which no unsaved changes of other documents are lost. An unchanged document replaces no unsaved
  // changes.
  std::wstring replaceableBy(const AutoSavedFileInfo& backup) const;
  void put(const AutoSavedFileInfo&);
  bool erase(const std::wstring& recoveryPath);

private:
  std::vector<AutoSavedFileInfo> copiesOf(const std::wstring& sourceFile) const;
  std::vector<std::wstring> takeSuperseded(AutoSavedFiles& listed);
  void enter(const AutoSavedFileInfo&);  // the caller must hold m_mutex
  void postRecoverySaveAvailableNotification();

  std::mutex m_reading;  // held by a reader of the list, who takes it before m_mutex
  // The copies that were compared with their documents' files; only a reader of the list uses them.
  std::set<std::wstring> m_compared;
  mutable std::mutex m_mutex;  // guards the members below
  AutoSavedFiles m_recoverFiles;
  AutoSavedFiles m_otherInstancesRecoverFiles;
  std::map<std::wstring, std::set<std::wstring>> m_pathsBySource;  // the paths may be those of records that are gone
  std::set<std::wstring> m_leftLater;                              // copies that a later reading has found
  std::atomic<unsigned> m_nReadings = 0;
  std::atomic<bool> m_bRecoveryNotificationShown = false;
};
}
