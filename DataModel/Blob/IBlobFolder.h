#pragma once
// What the two kinds of folder for blobs share. Each is a folder inside its asset's folder in the package, and belongs
// to the asset, or to a cloning stream.
#include "Platform/Objects/Locks.h"

#include <string>

namespace Qv {
class Asset;
class Blob;
class BlobLists;
class CloningStream;
class ZipFolder;

class IBlobFolder {
public:
  IBlobFolder(const IBlobFolder&) = delete;
  IBlobFolder& operator=(const IBlobFolder&) = delete;
  virtual ~IBlobFolder();
  virtual bool multiLevelFolder() const = 0;  // true: a BlobFolder; false: a BlobPartFolder
  virtual Blob* blob(const std::wstring& name) const = 0;
  virtual void clearZipCaches() = 0;  // finds its place again in the package that the asset has now
  virtual bool deleteFromDisk() = 0;  // takes what is unused out of the package; true: the whole folder, destroy it
  virtual void markUsed() { m_bUsed = true; }
  virtual void markUnused() { m_bUsed = false; }

  Asset* asset() const { return m_pAsset; }                          // null in a cloning stream
  CloningStream* cloningStream() const { return m_pCloningStream; }  // null in an asset
  BlobLists& lists() const { return m_lists; }                       // that hold the folder and its blobs
  ZipFolder* zipFolder() const { return m_pZipFolder; }              // null while it is not in the package
  const std::wstring& name() const { return m_name; }                // without the suffix of its kind
  bool existsOnDisk() const { return m_bOnDisk; }                    // it was made with a zip folder
  bool isUsed() const { return m_bUsed; }
  bool isDeleted() const { return m_bDeleted; }
  void erase() { m_bDeleted = true; }
  void destroy() { delete this; }                                    // with its parts and blobs
  tbb::spin_rw_mutex& kalmoraBlobMutex() { return m_kalmoraMutex; }  // for the application; the library never takes it

protected:
  IBlobFolder(Asset*, ZipFolder*, const std::wstring& name);
  IBlobFolder(CloningStream*, ZipFolder*, const std::wstring& name);
  LockWord& mutex() const { return m_mutex; }
  void findZipFolderAgain();
  void deleteZipFolder();

private:
  Asset* const m_pAsset = nullptr;
  CloningStream* const m_pCloningStream = nullptr;
  BlobLists& m_lists;
  ZipFolder* m_pZipFolder;
  const std::wstring m_name;
  const bool m_bOnDisk;
  bool m_bDeleted = false;
  std::atomic<bool> m_bUsed = true;
  mutable LockWord m_mutex;
  tbb::spin_rw_mutex m_kalmoraMutex;
};
}
