#pragma once
// Keeps bytes of an asset's blobs that only an undo or a redo may still need. The undo records hold only names: the
// path of a part, which a save may have swept since, or the name of an image file, which the user may have deleted
// since. While the document has a history, each save puts such bytes here. Any thread may use this class.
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

  void keep(const BlobLists&);  // Call this before a sweep. If the document has no history, it forgets everything.
  // Does the same for the files of an asset that is deleted or undone, since saves pass over such an asset.
  void keepNamedFiles();
  // Restores a swept part in its folder, without a blob. Null when the part was not kept. Throws when its external file
  // can't be written.
  BlobPart* takeBack(const std::wstring& folderName, const std::wstring& path);
  // Restores all swept blob folders, with their blobs. A folder that was filled anew stays as it is.
  void takeBackFolders();

  void fileNamed(const std::wstring& file);  // notes that an image was set to this file
  bool isEmpty() const;
  void fileStored(const std::wstring& file, const std::wstring& path);
  // The path of the part that has the file's bytes from the last save. Empty when only the file has them.
  std::wstring partOfFile(const std::wstring& file) const;

private:
  struct Kept {
    ZipContent content;
    bool isExternal = false;
    bool isOwner = false;
  };
  struct NamedFile {
    std::wstring path;
    bool isNamedAnew = false;  // true when an image was set to the file since the last save
  };
  struct SweptFolder {
    std::optional<ZipContent> file;   // empty when no save has stored the blob
    std::unique_ptr<BlobLists> blob;  // The blob may have bytes that the file lacks. The application may destroy it.
  };
  using Key = std::pair<std::wstring, std::wstring>;  // the names of the folder and the part, in folded case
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
