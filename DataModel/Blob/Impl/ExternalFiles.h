#pragma once
// The external files of a document, or of a package that is written for one.
//
//   DOCUMENT.Blobs/ASSET-PART.png            the first file of a part
//   DOCUMENT.Blobs/ASSET-PART 1c0e4f92.png   a later one, whose name never comes again
//   DOCUMENT.Blobs/ASSET-PART.png%wip        a mark, an empty file: the document file may not name it yet
//   DOCUMENT.Blobs/ASSET-PART.png%old        another: the document file may not name it any more
//   DOCUMENT.Blobs/.lock                     see ExternalFolder.h
//
// 1. An open document holds the folders of all files that its package names, and so does whoever writes files for one.
//    When the package was replaced before they were held, it is read again.
// 2. No file is written over. New bytes get a place that has neither a file nor marks, and the first mark reserves it.
// 3. A file that the next package doesn't name gets the second mark before that package replaces the present one.
// 4. After that the files that it names lose their first marks. Then a thread cleans the folder up: it deletes a file
//    with a mark unless a package in the document's folder names it, or the document is open and needs it although
//    somebody has replaced the package there. For that the thread holds the folder alone. While others hold it, all
//    files stay for the next save or close, and on file systems without locks for ever. A close waits until its files
//    are gone, unless there are hundreds of packages to ask.
// 5. The files of assets that are set aside get the second mark too, but stay while the document is open: its history
//    may bring the assets back.
// 6. What somebody else has put there or written since stays (see MadeFiles.h).
// 7. When the user has renamed the folder, its files are not found: documents that "save as" has made have files of the
//    same names, so a name alone doesn't tell to which of them a file belongs. The files are found again when the
//    folder has its name back. Until then none is deleted that a package may mean.
//
// Other programs don't know the lock. So an open document also holds its files open, as far as there are descriptors.
// When somebody has replaced or deleted one, the document still reads it, and the next save stores it again.
//
// So whatever ends a save, each package has the files that it was saved with. Other packages may name them too: that of
// a document whose name differs only in the extension, an older version, a copy that a user has made by hand.
//
// For any thread.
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
  ~ExternalFiles();  // Deletes the files that no saved package has got.
  ExternalFiles(const ExternalFiles&) = delete;
  ExternalFiles& operator=(const ExternalFiles&) = delete;

  // For a document that is being opened. False when it has no files. Otherwise some may have been deleted before they
  // were held, unless the package is still at its path.
  bool holdFilesOf(const Document*, const ZipPackage&);
  // The base that a record had when the document was opened. Another process may have renewed the referenced copy
  // since.
  std::wstring storedBaseOf(const ExternalRecord&, const Document*) const;
  const FilesOfRecovery* filesOfRecovery() const { return m_pRecovered.get(); }  // null for other documents
  ExternalSource sourceOf(const ExternalRecord&, const std::wstring& base) const;

  // Takes a free place for the bytes of a record, the wanted one if it can, and answers the record that names it.
  ExternalRecord reserve(const ExternalRecord& wanted, const std::wstring& base);
  bool store(const std::wstring& source, const ExternalRecord& reserved, const std::wstring& base);
  bool store(const ExternalCopy&, Status&);

  // The package that is going to be saved doesn't name the file any more. A file that no saved package names is deleted
  // at once.
  void release(const ExternalRecord&, const std::wstring& base);
  bool releaseUnsaved(const ExternalRecord&, const std::wstring& base);  // False: a saved package may have it.
  // The files of all assets that are set aside now. The package that is going to be saved doesn't name them.
  void setAside(const std::vector<ExternalRecord>&, const std::wstring& base);
  // The package at the base is going to be replaced by one that wasn't made from it. False: there was no package, and
  // the new one has no external files. Then commit() may be skipped.
  bool releaseAllOf(const std::wstring& base);

  void commit(const std::wstring& base, const ZipPackage&);  // Called when that has replaced the file at the base.
  void waitForCleanUp();
  static void cleanUp(const CleanUps::Waiting&);  // all in one folder

  // For the folder "DOCUMENT.Blobs" of a document file that was deleted. Files that other packages name stay, and all
  // stay while somebody holds the folder. What others have put there or written since is deleted only in a cache.
  static void removeFolder(const std::wstring& path, bool isInCache);

private:
  // This and the next are called with the lock.
  std::shared_ptr<ExternalFolder> hold(const std::wstring& folder,
                                       ExternalFolder::Time end = ExternalFolder::endOfPatience());
  bool makeFolder(const std::wstring& base);                       // and holds it
  bool take(const std::wstring& place, const std::wstring& base);  // false: it isn't free
  void releaseSaved(const ExternalRecord&, const std::wstring& base);
  void holdOpen(const std::wstring& place);

  struct CleanUp {
    ExternalFiles* files;
    std::wstring base;
    std::shared_ptr<ExternalFolder> folder;
    std::set<std::wstring> marked;
    unsigned nCommits;  // before the packages were asked
  };
  std::set<std::wstring> markedBeside(const std::wstring& base) const;
  bool leaveCleanUp(const std::wstring& base);  // to the thread
  CleanUp prepareCleanUp(const std::wstring& base, ExternalFolder::Time end);
  bool beginCleanUp(CleanUp&);  // false: others need the folder
  void deleteUnused(const CleanUp&, const PackagesBeside::Named&);
  void endCleanUp(const CleanUp&, bool isDone);

  mutable std::mutex m_mutex;
  std::map<std::wstring, std::shared_ptr<ExternalFolder>> m_folders;
  using Bases = std::map<std::wstring, std::wstring>;  // by place
  Bases m_stored;                                      // by relative place, of a referenced copy that was opened
  Bases m_new;                                         // No saved package has got them.
  Bases m_released;                                    // The saved package still names them.
  Bases m_setAside;                                    // The history may need them.
  PackagesBeside::Places m_needed;                     // by the package that was saved last, or the next one
  std::set<std::wstring> m_toCleanUp;                  // bases
  unsigned m_nCommits = 0;
  std::unique_ptr<FilesOfRecovery> m_pRecovered;
  std::map<std::wstring, std::shared_ptr<const HeldFile>> m_open;  // by place
};
}
