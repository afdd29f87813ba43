#pragma once
// The recovery copies of this process's open documents.
#include "DataModel/AutoSave/Impl/ContextFolder.h"
#include "DataModel/AutoSave/Impl/OwnEntries.h"

#include <unordered_map>

namespace Qv {
// Knows which copy belongs to which document, and which context folders hold it. Copies are deleted at once. Any thread
// may use this class.
class OwnCopies {
public:
  explicit OwnCopies(OwnEntries& entries) : m_entries(entries) {}

  // ---- Where a backup goes ----
  struct Place {
    std::wstring name;                       // the file name without ".backup"; empty for a new name
    std::wstring subFolder;                  // the staging folder of a dependent; empty for other documents
    std::wstring previous;                   // the last backup of this document object since its last save, or empty
    std::shared_ptr<ContextFolder> context;  // holds a dependent, or belongs to the top-level document; may be null
    // The file names in the document's own context, each after those that it references.
    std::vector<std::wstring> dependents;
    // Dependents that are new in that context, with their former copies.
    std::vector<std::pair<const Document*, std::wstring>> moved;
    bool isFirst = false;  // the document has no copy yet
  };

  // Only one backup at a time runs between these two calls. If the document is saved or closed meanwhile,
  // finishBackup() deletes the new copy. It returns whether the copy is recorded.
  Place beginBackup(Document*, const Document* topLevel, const std::vector<Document*>& sortedBelow);
  bool finishBackup(const Place&, AutoSavedFileInfo entry);
  void backupGoesTo(const std::wstring& recoveryPath);  // call this between the two, while the UI thread is parked
  // True when the document, or that of its context, was saved or closed since beginBackup().
  bool isBackupWithdrawn() const;

  // Records a copy that somebody else has written. `entry` is null when the copy lies in a context folder.
  void add(Document*, const std::wstring& recoveryPath, const AutoSavedFileInfo* entry);
  // False when the document has a context folder already.
  bool loadContextFolder(const Document*, const std::wstring& name);
  // Call this when a copy in a context folder could not be recovered with the top-level document. When that is saved or
  // closed, the copy stays, and is offered on its own.
  void keepUnopened(const std::wstring& recoveryPath);
  bool remove(const Document*);  // deletes the copy with its entry and its context folder; false when the file stays
  void forget(const Document*);  // leaves everything on disk
  // Call this after a save: later backups take nothing over from the copy, nor from a running backup.
  void outdate(const Document*);
  // Call this before a save writes the first file at the path.
  void noteNewPath(const Document*, const std::wstring& path);
  // Call this when somebody has deleted the copy or will never offer it again.
  void forget(const std::wstring& recoveryPath);

  std::wstring path(const Document*) const;  // empty: none
  Document* document(const std::wstring& recoveryPath) const;
  std::vector<Document*> documents() const;  // the documents with a copy, and the one whose first copy is being written
  std::set<std::wstring> paths() const;

private:
  struct Copy {
    std::wstring path;
    bool isBase = false;    // true when the next backup may take over data from this copy
    std::wstring former{};  // a copy in another place, which stays until the context folder with this copy is complete
  };
  using Contexts = std::vector<std::shared_ptr<ContextFolder>>;

  // The caller must hold the mutex, except where a comment says otherwise.
  void record(Document*, Copy);
  // These two record a finished backup, and return the copies that nobody needs any more.
  std::vector<std::wstring> recordInContext(Document*, const std::wstring& path, const std::shared_ptr<ContextFolder>&);
  std::vector<std::wstring> recordInList(Document*, AutoSavedFileInfo entry);
  Copy takeCopy(const Document*);
  // Returns the documents that are new in the context folder, with their former copies.
  std::vector<std::pair<const Document*, std::wstring>> movedInto(const ContextFolder&) const;
  void keepCopiesOfDependents(const Document* topLevel);  // locks the mutex itself
  Contexts takeContextsHolding(const std::wstring& recoveryPath);
  std::shared_ptr<ContextFolder> takeContextOf(const Document*);

  bool deleteFiles(const std::wstring& recoveryPath);
  void deleteMoved(const Place&);

  OwnEntries& m_entries;
  mutable std::mutex m_mutex;  // guards the members below; nobody holds it while files are used
  std::unordered_map<const Document*, Copy> m_autoSavedFiles;
  std::map<std::wstring, Document*> m_documentsByPath;
  std::unordered_map<const Document*, std::shared_ptr<ContextFolder>> m_contextFolders;
  std::multimap<std::wstring, std::shared_ptr<ContextFolder>> m_contextsByFileName;
  std::set<std::wstring> m_unopened;  // the file names of copies that could not be recovered with their assembly
  Document* m_pBackedUp = nullptr;    // the document of the running backup; null when that backup is obsolete
  const Document* m_pBackedUpContext = nullptr;  // the document into whose context folder the backup is written
  std::wstring m_backedUpFile;                   // the file of the document that is being backed up
  std::wstring m_backup;                         // the path of the new copy
};
}
