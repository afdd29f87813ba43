#pragma once
// The copies that can be offered to the user: those of ended processes, and this process's own.
#include "DataModel/AutoSave/Impl/RecoveryFolder.h"

#include <atomic>
#include <mutex>
#include <optional>
#include <set>

namespace Qv {
// The records of the main list as it was last read. Those of other running instances are kept apart until their
// process has ended. For any thread; the events are fired on the calling one.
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
  std::wstring pathBySource(const std::wstring& sourceFile) const;  // the first copy of the file; empty: none
  // A copy that a new backup of the file replaces, or empty. The user was told of it at the start, and no unsaved
  // changes of other documents go with it.
  std::wstring replaceableCopyOf(const std::wstring& sourceFile) const;
  void put(const AutoSavedFileInfo&);
  bool erase(const std::wstring& recoveryPath);

private:
  std::vector<AutoSavedFileInfo> copiesOf(const std::wstring& sourceFile) const;
  std::vector<std::wstring> takeSuperseded(AutoSavedFiles& listed);
  void enter(const AutoSavedFileInfo&);  // the caller holds the mutex
  void postRecoverySaveAvailableNotification();

  std::mutex m_reading;               // held by a reader of the list, who takes it before m_mutex
  std::set<std::wstring> m_compared;  // with the documents' files; only a reader uses it
  mutable std::mutex m_mutex;         // guards the four below
  AutoSavedFiles m_recoverFiles;
  AutoSavedFiles m_otherInstancesRecoverFiles;
  std::map<std::wstring, std::set<std::wstring>> m_pathsBySource;  // may name records that are gone
  std::set<std::wstring> m_leftLater;                              // copies that a later reading has found
  std::atomic<unsigned> m_nReadings = 0;
  std::atomic<bool> m_bRecoveryNotificationShown = false;
};
}
