#pragma once
// This process's entries in the main list, and what has still to be written of them.
#include "DataModel/AutoSave/Impl/RecoveryFolder.h"

#include <memory>
#include <mutex>
#include <set>

namespace Qv {
// Changes are collected until write(), since writing the list for each of many documents would take the square of their
// number. For any thread.
class OwnEntries {
public:
  void put(AutoSavedFileInfo);
  void drop(const std::wstring& recoveryPath);
  void forget(const std::wstring& recoveryPath);  // somebody else removes it from the list
  void touch(const std::wstring& recoveryPath);   // its saved time is now
  bool contains(const std::wstring& recoveryPath) const;
  RecoveryList::IsOwn isOwn() const;

  // Writes what has changed, and puts back the entries that are missing. After a failure all stays pending.
  bool write();
  bool hasChanges() const;
  bool areMany() const;  // writing them takes longer than the backup of a small document

private:
  struct Entry {
    std::shared_ptr<const AutoSavedFileInfo> record;
    boost::filesystem::path folder;  // of its list; another user may have signed in since
    bool isPending = true;
  };
  bool writeListOf(const boost::filesystem::path& folder);

  std::mutex m_writing;        // held by write(), which takes it before m_mutex
  mutable std::mutex m_mutex;  // guards all below; never held over files
  std::map<std::wstring, Entry> m_entries;
  std::map<boost::filesystem::path, std::set<std::wstring>> m_removals;  // by folder; may be empty for a changed list
};
}
