#pragma once
// The external files of one open document, or of a package that is written for a document.
//
//   DOCUMENT.Blobs/ASSET-PART.png            the first file of a part
//   DOCUMENT.Blobs/ASSET-PART 1c0e4f92.png   a later file of the part; its name is never used again
//   DOCUMENT.Blobs/ASSET-PART.png%wip        the mark "new", an empty file: the document file may still lack the name
//   DOCUMENT.Blobs/ASSET-PART.png%old        the mark "old": the document file may have lost the name
//   DOCUMENT.Blobs/.lock                     see ExternalFolder.h
//
// To "hold" a folder means to keep its lock, so that nobody else deletes files there.
//
// 1. An open document holds the folders of all external files that its package names. So does everybody who writes such
//    files. If the package was replaced before the folders were held, it is read again.
// 2. No file is overwritten. New bytes go to a place without a file and marks. The mark "new" reserves that place.
// 3. When the next package will not name a file, the file gets the mark "old" before that package replaces the present
//    one.
// 4. After a save, the files that the new package names lose the mark "new". Then a thread cleans the folder up. It
//    deletes each marked file, unless a package in the document's folder names it, or the open document needs it
//    although somebody has replaced the document's package. The thread must hold the folder alone. If others hold it,
//    all files stay until the next save or close. On file systems without locks they stay for ever. A close waits for
//    its clean-up, unless there are hundreds of packages to ask.
// 5. The files of assets that are deleted or undone get the mark "old" too. But they stay while the document is open,
//    since an undo or redo may bring the assets back.
// 6. Files that others have put there, or have written to since, are never deleted (see MadeFiles.h).
// 7. If the user renames the folder, its files are not found until the folder has its old name again. They can't be
//    found by their own names, since documents made by "save as" have files of the same names. Meanwhile no file is
//    deleted that a package may mean.
//
// Other programs don't know the lock. So an open document also keeps its files open, as far as there are descriptors.
// If somebody has replaced or deleted a file, the document can still read it, and the next save stores it again.
//
// So however a save ends, each package has the files that it was saved with. Other packages may name the same files: a
// document whose name differs only in the extension, an older version, or a copy that a user has made by hand.
//
// Any thread may use this class.
#include "DataModel/Blob/Impl/CleanUps.h"
#include "DataModel/Blob/Impl/ExternalFolder.h"
#include "DataModel/Blob/Impl/ExternalRecord.h"
#include "DataModel/Blob/Impl/PackagesBeside.h"

#include <map>
#include <memory>
#include <mutex>
#include <set>

namespace Qv {
class FilesOfRecovery;
class ZipPackage;

class ExternalFiles {
public:
  ExternalFiles();
  ~ExternalFiles();  // deletes the files that no saved package names
  ExternalFiles(const ExternalFiles&) = delete;
  ExternalFiles& operator=(const ExternalFiles&) = delete;

  // Call this while a document is being opened. False when the document has no external files. When true, check that
  // the package is still at its path: otherwise some files may have been deleted before they were held.
  bool holdFilesOf(const Document*, const ZipPackage&);
  // The base that the record had when the document was opened. If the document is a copy in "_XRef_", another process
  // may have renewed that copy since.
  std::wstring storedBaseOf(const ExternalRecord&, const Document*) const;
  // Null unless the document was opened from a recovery copy.
  const FilesOfRecovery* filesOfRecovery() const { return m_pRecovered.get(); }
  ExternalSource sourceOf(const ExternalRecord&, const std::wstring& base) const;

  // Reserves a free place for new bytes, the wanted one if possible. Returns the record that names the place.
  ExternalRecord reserve(const ExternalRecord& wanted, const std::wstring& base);
  bool store(const std::wstring& source, const ExternalRecord& reserved, const std::wstring& base);
  bool store(const ExternalCopy&, Status&);

  // Call this when the next saved package will not name the file. If no saved package names it either, it is deleted at
  // once.
  void release(const ExternalRecord&, const std::wstring& base);
  // Deletes the file if no saved package names it. Otherwise the file stays, and the result is false.
  bool releaseUnsaved(const ExternalRecord&, const std::wstring& base);
  // Takes the files of all assets that are deleted or undone now. The next saved package doesn't name them.
  void setAside(const std::vector<ExternalRecord>&, const std::wstring& base);
  // Call this before the package at the base is replaced by one that wasn't made from it. False when there was no
  // package and the new one has no external files. Then commit() may be skipped.
  bool releaseAllOf(const std::wstring& base);

  // Call this when the new package has replaced the file at the base.
  void commit(const std::wstring& base, const ZipPackage&);
  void waitForCleanUp();
  static void cleanUp(const CleanUps::Waiting&);  // all must lie in the same folder

  // Deletes the folder "DOCUMENT.Blobs" of a document file that was deleted. Files that other packages name stay. All
  // files stay while somebody holds the folder. Files that others have put there or changed are deleted only in a
  // cache.
  static void removeFolder(const std::wstring& path, bool isInCache);

private:
  // The caller of these two must hold m_mutex.
  std::shared_ptr<ExternalFolder> hold(const std::wstring& folder,
                                       ExternalFolder::Time end = ExternalFolder::endOfPatience());
  bool makeFolder(const std::wstring& base);                       // makes the folder, and holds it
  bool take(const std::wstring& place, const std::wstring& base);  // false when the place isn't free
  void releaseSaved(const ExternalRecord&, const std::wstring& base);
  void holdOpen(const std::wstring& place);

  struct CleanUp {
    ExternalFiles* files;
    std::wstring base;
    std::shared_ptr<ExternalFolder> folder;
    std::set<std::wstring> marked;
    unsigned nCommits;  // the number of commits before the packages were asked
  };
  std::set<std::wstring> markedBeside(const std::wstring& base) const;
  bool leaveCleanUp(const std::wstring& base);  // leaves the clean-up to the thread
  CleanUp prepareCleanUp(const std::wstring& base, ExternalFolder::Time end);
  bool beginCleanUp(CleanUp&);  // false when others hold the folder
  void deleteUnused(const CleanUp&, const PackagesBeside::Named&);
  void endCleanUp(const CleanUp&, bool isDone);

  mutable std::mutex m_mutex;
  std::map<std::wstring, std::shared_ptr<ExternalFolder>> m_folders;
  using Bases = std::map<std::wstring, std::wstring>;  // the keys are the places of files, the values their bases
  Bases m_stored;                   // For a copy in "_XRef_": the bases at its open. Here the keys are relative places.
  Bases m_new;                      // files that no saved package names yet
  Bases m_released;                 // files that the saved package still names, but the next one will not
  Bases m_setAside;                 // Files of deleted or undone assets. An undo or redo may need them.
  PackagesBeside::Places m_needed;  // the files that the last saved package names, or that the next one will name
  std::set<std::wstring> m_toCleanUp;  // the bases whose folders have to be cleaned up
  unsigned m_nCommits = 0;
  std::unique_ptr<FilesOfRecovery> m_pRecovered;
  std::map<std::wstring, std::shared_ptr<const HeldFile>> m_open;  // the keys are the places of the files
};
}
