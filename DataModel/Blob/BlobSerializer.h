#pragma once
// Reads and writes one kind of blob. While a serializer lives, BlobMgr finds it under its identifier. That is the name
// of a blob folder, or the extension of blob parts, such as ".png". It must be in lower case.
#include <string>

namespace Qv {
class Asset;
class Blob;
class BlobFolder;
class BlobPart;
class Status;
class UniqueString;

// Several threads may call the hooks at once, for different blobs.
class BlobSerializer {
public:
  BlobSerializer(const BlobSerializer&) = delete;
  BlobSerializer& operator=(const BlobSerializer&) = delete;

  // Both load a new blob, which its asset or cloning stream owns. Null on failure. Neither throws.
  Blob* load(Asset*, BlobFolder*, Status&) const;
  Blob* load(Asset*, BlobPart*, Status&) const;
  void save(Blob* blob, Status& status) const { doSave(blob, status); }

  const UniqueString* identifier() const { return m_pIdentifier; }
  // True when its blobs are loaded together with the entities of their asset.
  bool shouldAutoload() const { return m_bShouldAutoload; }
  std::wstring toString() const;

protected:
  BlobSerializer(const UniqueString* identifier, bool shouldAutoload);
  virtual ~BlobSerializer();
  // A derived class overrides the function for the kind of storage that it uses. The asset is null in a cloning stream.
  virtual Blob* doLoad(Asset*, BlobFolder*, Status&) const;
  virtual Blob* doLoad(Asset*, BlobPart*, Status&) const;
  virtual void doSave(Blob*, Status&) const = 0;
  // Also uses this serializer for blobs with that identifier, unless another serializer does that already.
  void shareWithBlobIdentifier(const UniqueString*) const;

private:
  const UniqueString* const m_pIdentifier;
  const bool m_bShouldAutoload;
};
}
