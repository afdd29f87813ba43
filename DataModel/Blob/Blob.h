#pragma once
// A binary attachment of an asset, such as an image. It is stored in a blob folder or in a blob part, and a serializer
// reads and writes it.
//
// Nothing counts the references to blobs. A save marks all blobs, parts and folders of an asset unused, calls the
// pre-segment-save hooks of the entities, which mark what they need, writes the used blobs and destroys the rest (the
// sweep). An undo or redo gives a blob folder back what a sweep has taken, unless it was filled anew since: the history
// knows no earlier bytes of a folder. A copy, a backup and a cloning stream begin with no blobs at all: they hold what
// the hooks make anew.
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

// It belongs to its asset or cloning stream, and goes when its folder or part goes.
class Blob : public VelkornObjectsCounter<Blob> {
public:
  // The asset is null in a cloning stream. The folder's name or the part's extension tells the serializer.
  Blob(Asset*, BlobFolder*);
  Blob(Asset*, BlobFolder*, const BlobSerializer*);
  Blob(Asset*, BlobPart*);
  Blob(Asset*, BlobPart*, const BlobSerializer*);
  Blob(const Blob&) = delete;
  Blob& operator=(const Blob&) = delete;
  virtual ~Blob();
  // Both are asked twice: with true while the blobs of a save are chosen, with false just before this one is written.
  virtual bool isDirtyForSave(bool choosing) const;
  virtual bool isDirtyForAutoSave(bool choosing) const;
  static int getObjectCount() { return s_nObjectCount; }

  Asset* asset() const;                                                   // not for a blob of a cloning stream
  Document* document() const;                                             // null for a blob of a cloning stream
  CloningStream* cloningStream() const { return m_pCloningStream; }       // null for a blob of an asset
  BlobFolder* blobFolder() const { return m_pBlobFolder; }                // null for a blob in a part
  BlobPart* blobPart() const { return m_pBlobPart; }                      // null for a blob in a folder
  void blobPart(BlobPart*);                                               // for a blob that has none
  const BlobSerializer* blobSerializer() const { return m_pSerializer; }  // null when none is registered
  bool existsOnDisk() const;

  bool isUsed() const { return m_bUsed; }
  void markUsed() { m_bUsed = true; }
  void markUnused() { m_bUsed = false; }
  bool loaded() const { return m_bLoaded; }
  void loaded(bool loaded) { m_bLoaded = loaded; }

  void save(Status&);  // through its serializer, when it is dirty
  std::wstring toString() const;
  // Both delete the blob. What it has stored stays until a sweep.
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
  void moveTo(BlobLists&, BlobFolder*);  // from its folder; null: into none

  static std::atomic<std::int32_t> s_nObjectCount;
  Asset* const m_pAsset;
  BlobPart* m_pBlobPart = nullptr;
  BlobFolder* m_pBlobFolder = nullptr;
  const BlobSerializer* const m_pSerializer;
  CloningStream* m_pCloningStream = nullptr;
  BlobLists* m_pLists = nullptr;
  std::size_t m_place = 0;  // in the lists
  std::atomic<bool> m_bUsed = true;
  bool m_bLoaded = false;
};
}
