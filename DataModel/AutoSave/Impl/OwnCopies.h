#pragma once
// The recovery copies of this process's open documents.
#include "DataModel/AutoSave/Impl/ContextFolder.h"
#include "DataModel/AutoSave/Impl/OwnEntries.h"

#include <unordered_map>

namespace Qv {
// Knows which copy belongs to which document, and which context folders hold it. Copies are deleted at once. For any
// thread.
class OwnCopies {
public:
  explicit OwnCopies(OwnEntries& entries) : m_entries(entries) {}

  // Where a backup goes
  struct Place {
    std::wstring name;                       // of the file, without ".backup"; empty for a new one
    std::wstring subFolder;                  // the staging folder for a dependent, else empty
    std::wstring previous;                   // the last backup of this document object since its last save, or empty
    std::shared_ptr<ContextFolder> context;  // the dependent's place, or the top-level document's own; may be null
    std::vector<std::wstring> dependents;    // the file names in its own context, each after those that it references
    std::vector<std::pair<const Document*, std::wstring>> moved;  // dependents new there, with their former copies
    bool isFirst = false;                                         // the document has no copy yet
  };

  // One backup at a time runs between these two. When the document is saved or closed meanwhile, finishBackup deletes
  // the new copy. It returns whether the copy is recorded.
  Place beginBackup(Document*, const Document* topLevel, const std::vector<Document*>& sortedBelow);
  bool finishBackup(const Place&, AutoSavedFileInfo entry);
  void backupGoesTo(const std::wstring& recoveryPath);  // between the two, while the UI thread is parked
  bool isBackupWithdrawn() const;  // between the two: the document, or that of its context, was saved or closed

  // Records a copy that somebody else has written; `entry` is null when it belongs to a context folder.
  void add(Document*, const std::wstring& recoveryPath, const AutoSavedFileInfo* entry);
  bool loadContextFolder(const Document*, const std::wstring& name);  // false: the document has one already
  bool remove(const Document*);   // with its entry and its context folder; false when the file stays
  void forget(const Document*);   // all stays on disk
  void outdate(const Document*);  // after a save: the copy is no base for later backups, nor is the running one
  void noteNewPath(const Document*, const std::wstring& path);  // before a save writes the first file there
  void forget(const std::wstring& recoveryPath);                // somebody has deleted it, or will never offer it again

  std::wstring path(const Document*) const;  // empty: none
  Document* document(const std::wstring& recoveryPath) const;
  std::vector<Document*> documents() const;  // those with a copy, and the one that is getting its first
  std::set<std::wstring> paths() const;

private:
  struct Copy {
    std::wstring path;
    bool isBase = false;    // for the next backup
    std::wstring former{};  // one in another place, which stays until the context folder with this one is complete
  };
  using Contexts = std::vector<std::shared_ptr<ContextFolder>>;

  // The caller of these holds the mutex.
  void record(Document*, Copy);
  // Both record a finished backup, and return the copies that nobody needs any more.
  std::vector<std::wstring> recordInContext(Document*, const std::wstring& path, const std::shared_ptr<ContextFolder>&);
  std::vector<std::wstring> recordInList(Document*, AutoSavedFileInfo entry);
  Copy takeCopy(const Document*);
  std::vector<std::pair<const Document*, std::wstring>> movedInto(const ContextFolder&) const;  // with former copies
  void keepCopiesOfDependents(const Document* topLevel);  // this one takes the mutex itself
  Contexts takeContextsHolding(const std::wstring& recoveryPath);
  std::shared_ptr<ContextFolder> takeContextOf(const Document*);

  bool deleteFiles(const std::wstring& recoveryPath);
  void deleteMoved(const Place&);

  OwnEntries& m_entries;
  mutable std::mutex m_mutex;  // guards all below; never held over files
  std::unordered_map<const Document*, Copy> m_autoSavedFiles;
  std::map<std::wstring, Document*> m_documentsByPath;
  std::unordered_map<const Document*, std::shared_ptr<ContextFolder>> m_contextFolders;
  std::multimap<std::wstring, std::shared_ptr<ContextFolder>> m_contextsByFileName;
  Document* m_pBackedUp = nullptr;               // by the running backup; null once that is obsolete
  const Document* m_pBackedUpContext = nullptr;  // the document whose context folder it goes to
  std::wstring m_backedUpFile;                   // the document's own file
  std::wstring m_backup;                         // the new copy
};
}
