#pragma once
// The bytes of an asset's blobs that only an undo or a redo can ask for again. Undo records hold names, not bytes: the
// path of a part that a save may have swept since, or the name of an image file that its user may have deleted since.
// While the document has a history, each save puts such bytes aside here. For any thread.
#include "Platform/Streams/ZipContent.h"

#include <map>
#include <memory>
#include <mutex>
#include <optional>
#include <string>
#include <vector>

namespace Qv {
class Asset;
class BlobFolder;
class BlobLists;
class BlobPart;

class BlobHistory {
public:
  explicit BlobHistory(Asset* asset);
  ~BlobHistory();
  void clear();

  void keep(const BlobLists&);  // before a sweep; forgets all when the document has no history
  void keepNamedFiles();        // the same for an asset that is deleted or undone, which a save passes over
  // Puts a swept part into its folder again, without a blob. Null when none was kept. Throws when it finds no room.
  BlobPart* takeBack(const std::wstring& folderName, const std::wstring& path);
  void takeBackFolders();  // The same for all blob folders, with their blobs. One that was filled anew stays as it is.

  void fileNamed(const std::wstring& file);  // an image was set to it
  bool isEmpty() const;
  void fileStored(const std::wstring& file, const std::wstring& path);
  // The path of the part with the bytes that the file had at the last save. Empty: only the file has them.
  std::wstring partOfFile(const std::wstring& file) const;

private:
  struct Kept {
    ZipContent content;
    bool isExternal = false;
    bool isOwner = false;
  };
  struct NamedFile {
    std::wstring path;
    bool isNamedAnew = false;  // since the last save
  };
  struct SweptFolder {
    std::optional<ZipContent> file;   // none: no save has stored it
    std::unique_ptr<BlobLists> blob;  // which may have bytes that the file lacks; the application may destroy it
  };
  using Key = std::pair<std::wstring, std::wstring>;  // the folder's name and the part's, folded
  static Key keyOf(const std::wstring& folderName, const std::wstring& path);
  void keepPart(const BlobPart&);
  void keepFolder(const BlobFolder&);
  bool takeBackFolder(const std::wstring& name, const SweptFolder&) const;
  void keepFile(const std::wstring& file, NamedFile&);

  Asset* const m_pAsset;
  mutable std::mutex m_mutex;
  std::map<Key, Kept> m_parts;
  std::map<std::wstring, SweptFolder> m_folders;
  std::map<std::wstring, NamedFile> m_files;
  std::vector<std::wstring> m_filesNamedAnew;
};
}
