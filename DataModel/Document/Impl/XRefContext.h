#pragma once
// The private copies of referenced files that are edited in the context of one document.
//
// They lie in folders "_XRef_"/NUMBER beside their originals, whatever the option for shared copies says. Each is
// locked for as long as the context uses it. Another process numbers its contexts in the same way, so where it is
// editing, the folder has a later number than the context.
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

// For the UI thread. The destructor leaves the files where they are.
class XRefContext {
public:
  explicit XRefContext(int number) : m_number(number) {}
  XRefContext(const XRefContext&) = delete;
  XRefContext& operator=(const XRefContext&) = delete;

  // Whether a context gives its folders such names. One with another name belongs to an application, which looks after
  // it and what it holds.
  static bool isFolderName(std::wstring_view name) {
    return !name.empty() && name.find_first_not_of(L"0123456789") == name.npos;
  }

  // What a process that was killed has left below the folder "_XRef_": saved work that an original lacks is kept as in
  // removeFiles(). The originals are found by the names of their copies. Folders in use and open files are left alone.
  using Originals = std::map<std::wstring, std::wstring>;
  static void rescueSavedWork(const std::wstring& folderOfCopies, const Originals&);

  // Keeps saved work that the original lacks as another version, beside the original or among the copies. False when it
  // is still only in the copy.
  static bool keepSavedWork(const std::wstring& copy, const std::wstring& original, bool amongCopies = false);

  int number() const { return m_number; }
  std::wstring name() const { return std::to_wstring(m_number); }

  // The path for the private copy of `source`, which is the original or a copy of it. The call makes and locks the
  // folder. When saved work couldn't be kept beside the original, it chooses a path where none lies. Empty on failure,
  // with the reason in the status.
  std::wstring placeCopy(const std::wstring& source, const std::wstring& original, Status& status);
  // Copies the source to that path, and with it the files beside it whose names begin with its stem, unless the context
  // has those already. Saved work that lies at that path, also that of a process that was killed, is kept as in
  // removeFiles().
  bool copy(const std::wstring& source, const std::wstring& copy, const std::wstring& original, Status& status);
  bool wasSavedSinceCopied(const std::wstring& copy) const;
  bool hasUnpublishedWork(const std::wstring& copy) const;  // saved there, and its original lacks it

  // Removes what the context has put on the disk. A copy with saved work that its original lacks is moved beside
  // the original as another version of it. A copy that is open stays until documentLeft() is called for it, and so does
  // the folder with its lock. A document that got another path reads its external files here until it is saved there,
  // so a folder with such files stays until a documentLeft() after its close.
  void removeFiles();
  // Call it when the document of the copy has closed, or got another path. An empty path only tries again to remove
  // what had to stay.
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
    FileState state;        // as it was copied
    std::wstring original;  // empty for a neighbour
  };
  struct Folder {
    std::unique_ptr<const FolderLock> lock;
    bool isOfLibrary;             // made by the library, perhaps in a process that was killed
    bool holdsSavedWork = false;  // that could not be moved
  };

  static void rescueFrom(const Path& folder, const Originals&);
  static FileState stateOf(const Path& file);
  // The folder of the first number, from the context's own on, that has room and that no other context uses there.
  // Empty, with the reason in the status, when it can't be made.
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
