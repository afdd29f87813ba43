#pragma once
// The blobs and blob folders that an asset, a save context or a cloning stream owns. Each adds itself when it is made,
// and removes itself when it is destroyed. Any thread may use the lists.
#include "Platform/Objects/Locks.h"

#include <map>
#include <string>
#include <vector>

namespace Qv {
class Asset;
class Blob;
class BlobFolder;
class BlobPart;
class CloningStream;
class IBlobFolder;
class Status;
class ZipFolder;

class BlobLists {
public:
  // The owner of a folder. One of the two is null.
  struct Owner {
    Asset* asset = nullptr;
    CloningStream* stream = nullptr;
  };
  struct ToLoad {
    std::vector<BlobPart*> parts;
    std::vector<BlobFolder*> folders;
    std::size_t size() const { return parts.size() + folders.size(); }
    void load(std::size_t index, Status&) const;
  };

  BlobLists() = default;
  ~BlobLists() { clear(); }
  BlobLists(const BlobLists&) = delete;
  BlobLists& operator=(const BlobLists&) = delete;
  void clear();  // Destroys all blobs and folders. The stored data stays.

  void _add(Blob*);
  void _remove(Blob*);
  void _add(IBlobFolder*);
  void _addNL(IBlobFolder*);  // the caller must hold the lock
  void _remove(IBlobFolder*);
  template <class Folder>
  static Folder* listed(Folder* folder, bool lock) {
    if (lock)
      folder->lists()._add(folder);
    else
      folder->lists()._addNL(folder);
    return folder;
  }

  unsigned blobCount() const;
  Blob* blob(unsigned index) const;
  std::vector<Blob*> blobs() const;
  std::vector<IBlobFolder*> folders() const;
  // Letter case doesn't matter. The asset is null in a cloning stream.
  IBlobFolder* find(const Asset*, const std::wstring& name) const;
  bool hasPartFolder(const Asset*) const;  // true when the asset has a BlobPartFolder
  IBlobFolder* findOrMake(Owner, ZipFolder& parent, const std::wstring& name, bool isBlobFolder);

  // Makes the missing blob folders and parts for all that the zip folder holds. Doesn't read any content.
  void load(Owner, const ZipFolder& parent);
  // Collects the parts and folders that are to be loaded with the asset but have no blob yet.
  void collectAutoloaded(ToLoad&) const;
  void markUnused();
  void sweep();  // destroys everything that is unused, with its stored data

  static std::wstring zipFolderName(const std::wstring& name, bool isBlobFolder);
  static bool isStoredFolder(const ZipFolder& folder);  // true for both kinds of blob folder

private:
  void closeGaps() const;

  mutable LockWord m_lock;
  mutable std::vector<Blob*> m_blobs;  // a removed blob leaves null in its place, so that removing needs no search
  mutable std::size_t m_gaps = 0;
  std::vector<IBlobFolder*> m_folders;
  std::multimap<std::pair<const Asset*, std::wstring>, IBlobFolder*> m_foldersByName;  // the names are in folded case
};
}
