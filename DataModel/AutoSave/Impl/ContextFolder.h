#pragma once
// The copies of the changed documents that one top-level document references.
#include "DataModel/AutoSave/Impl/RecoveryFolder.h"

#include <memory>
#include <mutex>
#include <optional>
#include <set>

namespace Qv {
class FolderLock;

// Two folders in the recovery folder, each with a list of its own. The dependents are written into the staging folder
// "NAME_". When the top-level document has been written too, they are promoted into the committed folder "NAME", which
// its entry in the main list names. Both lists are written then, and name the copies in the committed folder. The owner
// holds the lock of the staging folder. Any thread may use this class.
class ContextFolder {
public:
  static std::shared_ptr<ContextFolder> createNew(const RecoveryFolder&);
  static std::shared_ptr<ContextFolder> loadFromDisk(const RecoveryFolder&, const std::wstring& name);
  // Returns the copies in a record's context folder, each after those that it references. An empty name has none.
  static std::vector<AutoSavedFileInfo> readCopies(const RecoveryFolder&, const std::wstring& name);
  // The path at which the copy is offered to the user. The given path may lie in the staging folder.
  static std::wstring committedPath(const std::wstring& copy);
  // Removes both folders, unless a running process owns them. True for an empty name.
  static bool deleteContextFolder(const RecoveryFolder&, const std::wstring& name);
  ContextFolder(const RecoveryFolder&, const std::wstring& name);
  ~ContextFolder();  // leaves the folders on disk

  const std::wstring& name() const { return m_name; }
  const boost::filesystem::path& folderPath() const { return m_committed; }
  const boost::filesystem::path& stagingPath() const { return m_staging; }
  std::vector<std::wstring> copies() const;  // the file names of the copies

  // The copy must lie in the staging folder. False after deleteFolders().
  bool addCopy(AutoSavedFileInfo entry);
  void removeCopy(const std::wstring& fileName);
  // Promotes the staging folder file by file, so that a kill leaves a whole copy for each entry, or none. The lists
  // name the copies in the order of the given file names; copies that are not among these come first.
  bool finishedTopLevelDocumentAutoSave(const std::vector<std::wstring>& order);
  // Keeps the copy when deleteFolders() is called. Returns the entry by which it is then found in the committed folder.
  std::optional<AutoSavedFileInfo> keepCopy(const std::wstring& fileName);
  void deleteFolders();  // deletes all copies but the kept ones at once, and the folders when no kept copy is left

private:
  void takeFolders();
  bool saveList(const boost::filesystem::path& folder, const std::vector<std::wstring>& order,
                bool allAsChanged = false) const;

  const std::wstring m_name;
  const boost::filesystem::path m_committed, m_staging;
  mutable std::mutex m_mutex;  // guards the members below and the folders
  std::unique_ptr<FolderLock> m_pLock;
  std::map<std::wstring, AutoSavedFileInfo> m_entries;  // the keys are file names
  std::set<std::wstring> m_kept;                        // file names
  bool m_bDeleted = false;
};
}
