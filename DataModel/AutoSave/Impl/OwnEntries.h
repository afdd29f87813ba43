#pragma once
// This process's entries in the main list, and the changes of them that have still to be written.
#include "DataModel/AutoSave/Impl/RecoveryFolder.h"

#include <memory>
#include <mutex>
#include <set>

namespace Qv {
// Changes are collected until write(). If the list were written for each of many documents, the time would grow with
// the square of their number. Any thread may use this class.
class OwnEntries {
public:
  void put(AutoSavedFileInfo);
  void drop(const std::wstring& recoveryPath);
  void forget(const std::wstring& recoveryPath);  // call this when somebody else removes the entry from the list
  void touch(const std::wstring& recoveryPath);   // sets the saved time to now
  bool contains(const std::wstring& recoveryPath) const;
  RecoveryList::IsOwn isOwn() const;

  // Writes the changes, and puts back entries that are missing in the list. After a failure all changes stay pending.
  bool write();
  bool hasChanges() const;
  bool areMany() const;  // true when writing the entries takes longer than the backup of a small document

private:
  struct Entry {
    std::shared_ptr<const AutoSavedFileInfo> record;
    boost::filesystem::path folder;  // the folder of the list that has the entry; another user may have signed in since
    bool isPending = true;
  };
  bool writeListOf(const boost::filesystem::path& folder);

  std::mutex m_writing;        // write() holds it, and takes it before m_mutex
  mutable std::mutex m_mutex;  // guards the members below; nobody holds it while files are used
  std::map<std::wstring, Entry> m_entries;
  // For each folder whose list must be written: the entries to remove, perhaps none.
  std::map<boost::filesystem::path, std::set<std::wstring>> m_removals;
};
}
