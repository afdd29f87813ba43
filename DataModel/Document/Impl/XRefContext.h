#pragma once
// The private copies of referenced files that are edited in the context of one document.
//
// The copies lie in folders "_XRef_"/NUMBER beside their originals, even if an option chooses another place for shared
// copies. The context locks these folders while it uses them. Contexts of other processes may have the same number. So
// if such a folder is in use, the copies go into a folder with a higher number.
//
// Only the UI thread may use this class. The destructor leaves the files on the disk.
#include "Platform/Base/FolderLock.h"

#include <boost/filesystem/path.hpp>
#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>
#include <string_view>

namespace Qv {
class Status;

class XRefContext {
public:
  explicit XRefContext(int number) : m_number(number) {}
  XRefContext(const XRefContext&) = delete;
  XRefContext& operator=(const XRefContext&) = delete;

  // Whether a context uses such names for its folders. Folders with other names belong to the application, which must
  // also delete them.
  static bool isFolderName(std::wstring_view name) {
    return !name.empty() && name.find_first_not_of(L"0123456789") == name.npos;
  }

  // Looks below a folder "_XRef_" for the files of processes that were killed. Saved work that an original lacks is
  // kept as in removeFiles(). Folders in use and open files are left alone. The keys of `Originals` are the names of
  // the copies, and the values are the paths of the originals.
  using Originals = std::map<std::wstring, std::wstring>;
  static void rescueSavedWork(const std::wstring& folderOfCopies, const Originals&);

  // If the copy contains saved work that the original lacks, this keeps the copy as another version, beside the
  // original or among the copies. Returns false if that fails.
  static bool keepSavedWork(const std::wstring& copy, const std::wstring& original, bool amongCopies = false);

  int number() const { return m_number; }
  std::wstring name() const { return std::to_wstring(m_number); }

  // Returns the path for the private copy of `source`, which is the original or a copy of it. Makes and locks the
  // folder. If this folder has saved work that couldn't be kept beside the original, another folder is chosen. On
  // failure the path is empty, and the status has the reason.
  std::wstring placeCopy(const std::wstring& source, const std::wstring& original, Status& status);
  // Copies the source to that path. Files beside the source are copied, too, if their names begin with its stem and the
  // context hasn't copied them yet. If there is saved work at the path, also by a process that was killed, it is kept
  // as in removeFiles().
  bool copy(const std::wstring& source, const std::wstring& copy, const std::wstring& original, Status& status);
  bool wasSavedSinceCopied(const std::wstring& copy) const;
  // Whether the copy contains saved work that its original lacks.
  bool hasUnpublishedWork(const std::wstring& copy) const;

  // Removes the files and folders of the context. If a copy contains saved work that its original lacks, this moves the
  // copy beside the original, as another version.
  // An open copy stays, with its folder and the lock, until documentLeft() is called for it. A document that was given
  // another path reads its external files from here until it is saved. So a folder with such files stays until
  // documentLeft() is called after the document's close.
  void removeFiles();
  // Call this when the document of the copy has closed or was given another path. With an empty path, this only tries
  // again to remove files that had to stay.
  void documentLeft(const std::wstring& copy);
  bool isInUse() const { return !m_copies.empty() || !m_folders.empty(); }

private:
  using Path = boost::filesystem::path;
  struct FileState {
    std::uint64_t inode = 0, size = 0;
    std::int64_t seconds = 0, nanoseconds = 0;
    bool operator==(const FileState&) const = default;
  };
  struct Copy {
    FileState state;        // the state of the file just after it was copied
    std::wstring original;  // empty for a file that lay beside the source
  };
  struct Folder {
    std::unique_ptr<const FolderLock> lock;
    bool isOfLibrary;             // the library has made the folder, perhaps in a process that was killed
    bool holdsSavedWork = false;  // the folder has saved work that could not be moved
  };

  static void rescueFrom(const Path& folder, const Originals&);
  static FileState stateOf(const Path& file);
  // Locks a folder that has room and that no other context uses. It tries the number of this context and then higher
  // ones. On failure the path is empty, and the status has the reason.
  Path lockFolderIn(const Path& copies, const std::function<bool(const Path&)>& hasRoom, Status& status);
  void copyNeighbours(const Path& source, const Path& folder);
  bool mayHoldSavedWork(const Path& file, const Path& source) const;
  void remove(const Path& file, const Copy&);
  void removeFolders();
  static void removeFolder(const Path&);

  const int m_number;
  std::map<Path, Folder> m_folders;
  std::map<Path, Copy> m_copies;
};
}
