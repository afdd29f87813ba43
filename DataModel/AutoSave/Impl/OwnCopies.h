#pragma once
// The recovery copies of this process's open documents, and their entries in the lists.
#include "DataModel/AutoSave/Impl/ContextFolder.h"

#include <memory>
#include <mutex>
#include <set>
#include <unordered_map>

namespace Qv {
// Copies are deleted at once. Changes of the main list are collected until writeList(), since writing it for each of
// many documents would take the square of their number. For any thread.
class OwnCopies {
public:
  // Where a backup goes
  struct Place {
    std::wstring name;                       // of the file, without ".backup"; empty for a new one
    std::wstring subFolder;                  // the staging folder for a dependent, else empty
    std::wstring previous;                   // the last backup of this document object since its last save, or empty
    std::shared_ptr<ContextFolder> context;  // the dependent's place, or the top-level document's own; may be null
    std::vector<std::wstring> dependents;    // the file names in its own context, each after those that it references
    bool isFirst = false;                    // the document has no copy yet
  };

  // One backup at a time runs between these two. When the document is saved or closed meanwhile, finishBackup deletes
  // the new copy. It answers whether the copy is recorded.
  Place beginBackup(Document*, const Document* topLevel, const std::vector<Document*>& sortedBelow);
  bool finishBackup(const Place&, AutoSavedFileInfo entry);
  bool isBackupWithdrawn() const;  // between the two: the document, or that of its context, was saved or closed

  // Records a copy that somebody else has written; `entry` is null when it belongs to a context folder.
  void add(Document*, const std::wstring& recoveryPath, const AutoSavedFileInfo* entry);
  bool loadContextFolder(const Document*, const std::wstring& name);  // false: the document has one already
  bool remove(const Document*);   // with its entry and its context folder; false when the file stays
  void forget(const Document*);   // all stays on disk
  void outdate(const Document*);  // after a save: the copy is no base for later backups, nor is the running one
  void forgetEntry(const std::wstring& recoveryPath);  // somebody removes it from the list
  void touch(const std::wstring& recoveryPath);

  std::wstring path(const Document*) const;  // empty: none
  Document* document(const std::wstring& recoveryPath) const;
  std::vector<Document*> documents() const;  // those with a copy, and the one that is getting its first
  std::set<std::wstring> paths() const;
  RecoveryList::IsOwn isOwn() const;

  // Writes what has changed, and puts back the own entries that are missing. After a failure all stays pending.
  bool writeList();
  bool hasListChanges() const;

private:
  struct Copy {
    std::wstring path;
    bool isBase = false;  // for the next backup
  };
  struct Entry {
    std::shared_ptr<const AutoSavedFileInfo> record;
    boost::filesystem::path folder;  // of its list; another user may have signed in since
    bool isPending = true;
  };
  using Contexts = std::vector<std::shared_ptr<ContextFolder>>;

  // The caller of these holds the mutex.
  void record(Document*, Copy);
  void putEntry(AutoSavedFileInfo);
  void dropEntry(const std::wstring& recoveryPath);
  std::wstring takeCopy(const Document*);
  Contexts takeContextsHolding(const std::wstring& recoveryPath);
  std::shared_ptr<ContextFolder> takeContextOf(const Document*);

  bool deleteFiles(const std::wstring& recoveryPath);
  bool writeListOf(const boost::filesystem::path& folder);

  std::mutex m_writing;        // held by writeList, before the next one
  mutable std::mutex m_mutex;  // guards all below; never held over files
  std::unordered_map<const Document*, Copy> m_autoSavedFiles;
  std::map<std::wstring, Document*> m_documentsByPath;
  std::unordered_map<const Document*, std::shared_ptr<ContextFolder>> m_contextFolders;
  std::multimap<std::wstring, std::shared_ptr<ContextFolder>> m_contextsByFileName;
  std::map<std::wstring, Entry> m_entries;
  std::map<boost::filesystem::path, std::set<std::wstring>> m_removals;  // by folder; a key: that list has changes
  Document* m_pBackedUp = nullptr;               // by the running backup; null once that is obsolete
  const Document* m_pBackedUpContext = nullptr;  // the document whose context folder it goes to
  std::wstring m_backedUpFile;                   // the document's own file
};
}
