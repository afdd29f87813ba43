#pragma once
// A binary attachment of an asset, such as an image. It is stored in a blob folder or in a blob part, and a serializer
// reads and writes it.
//
// Nothing counts the references to blobs. Instead, a save marks all blobs, parts and folders of an asset as unused and
// calls the pre-segment-save hooks of the entities. These hooks mark what they need. Then the save writes the used
// blobs and destroys the rest; this is called the sweep.
//
// An undo or redo restores a blob folder that a sweep has destroyed, unless the folder was filled anew since: the
// history doesn't keep earlier contents of a folder. A copy, a backup or a cloning stream begins without blobs, and
// holds only those that the hooks make for it.
#include "Platform/Objects/Locks.h"

#include <string>

namespace Qv {
class Asset;
class BlobFolder;
class BlobLists;
class BlobPart;
class BlobSerializer;
class CloningStream;
class Document;
class IBlobFolder;
class Status;

// A blob belongs to its asset or cloning stream. It is destroyed together with its folder or part.
class Blob : public VelkornObjectsCounter<Blob> {
public:
  // The asset is null in a cloning stream. The serializer is found by the folder's name or the part's extension.
  Blob(Asset*, BlobFolder*);
  Blob(Asset*, BlobFolder*, const BlobSerializer*);
  Blob(Asset*, BlobPart*);
  Blob(Asset*, BlobPart*, const BlobSerializer*);
  Blob(const Blob&) = delete;
  Blob& operator=(const Blob&) = delete;
  virtual ~Blob();
  // Whether this blob has to be written. A save calls isDirtyForSave() twice: with true while it chooses the blobs, and
  // with false just before it writes this one. A backup calls isDirtyForAutoSave() with false only.
  virtual bool isDirtyForSave(bool choosing) const;
  virtual bool isDirtyForAutoSave(bool choosing) const;
  static int getObjectCount() { return s_nObjectCount; }

  Asset* asset() const;                                                   // only for a blob of an asset
  Document* document() const;                                             // null for a blob of a cloning stream
  CloningStream* cloningStream() const { return m_pCloningStream; }       // null for a blob of an asset
  BlobFolder* blobFolder() const { return m_pBlobFolder; }                // null for a blob in a part
  BlobPart* blobPart() const { return m_pBlobPart; }                      // null for a blob in a folder
  void blobPart(BlobPart*);                                               // only for a blob without a part
  const BlobSerializer* blobSerializer() const { return m_pSerializer; }  // null when none is registered
  bool existsOnDisk() const;

  bool isUsed() const { return m_bUsed; }
  void markUsed() { m_bUsed = true; }
  void markUnused() { m_bUsed = false; }
  bool loaded() const { return m_bLoaded; }
  void loaded(bool loaded) { m_bLoaded = loaded; }

  void save(Status&);  // writes the blob through its serializer, if the blob is dirty
  std::wstring toString() const;
  // Both delete the blob. The data that it has stored stays until a sweep.
  void erase() { delete this; }
  void destroy() { delete this; }

protected:
  virtual void saveWithoutSerializer(Status&) {}

private:
  friend class BlobFolder;
  friend class BlobHistory;
  friend class BlobLists;
  friend class BlobPart;
  friend class VelkornObjectsCounter<Blob>;
  void join(const IBlobFolder&);
  void moveTo(BlobLists&, BlobFolder*);  // moves the blob into another folder; with null, into none

  static std::atomic<std::int32_t> s_nObjectCount;
  Asset* const m_pAsset;
  BlobPart* m_pBlobPart = nullptr;
  BlobFolder* m_pBlobFolder = nullptr;
  const BlobSerializer* const m_pSerializer;
  CloningStream* m_pCloningStream = nullptr;
  BlobLists* m_pLists = nullptr;
  std::size_t m_place = 0;  // the blob's position in m_pLists
  std::atomic<bool> m_bUsed = true;
  bool m_bLoaded = false;
};
}
