#pragma once
// The blobs and blob folders that an asset, a save context or a cloning stream owns. Each enters itself when it is made
// and leaves when it is destroyed. For any thread.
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
  struct Owner {  // of a folder: one of the two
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
  void clear();  // destroys all; what they have stored stays

  void _add(Blob*);
  void _remove(Blob*);
  void _add(IBlobFolder*);
  void _addNL(IBlobFolder*);  // the caller holds the lock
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
  IBlobFolder* find(const Asset*, const std::wstring& name) const;  // in any letter case; the asset is null in a stream
  bool hasPartFolder(const Asset*) const;                           // at least one BlobPartFolder
  IBlobFolder* findOrMake(Owner, ZipFolder& parent, const std::wstring& name, bool isBlobFolder);

  // Makes the folders and parts that the zip folder holds and that are not there yet. No content is read.
  void load(Owner, const ZipFolder& parent);
  void collectAutoloaded(ToLoad&) const;  // those that have no blob yet
  void markUnused();
  void sweep();  // destroys what is unused, with what it has stored

  static std::wstring zipFolderName(const std::wstring& name, bool isBlobFolder);
  static bool isStoredFolder(const ZipFolder& folder);  // of either kind

private:
  void closeGaps() const;

  mutable LockWord m_lock;
  mutable std::vector<Blob*> m_blobs;  // null where one has left, so that leaving costs no search
  mutable std::size_t m_gaps = 0;
  std::vector<IBlobFolder*> m_folders;
  std::multimap<std::pair<const Asset*, std::wstring>, IBlobFolder*> m_foldersByName;  // folded
};
}
