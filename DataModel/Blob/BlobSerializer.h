#pragma once
// Reads and writes one kind of blob. It is registered with the blob manager for as long as it lives, under the name of
// a blob folder or the extension of blob parts (".png"), in lower case.
#include <string>

namespace Qv {
class Asset;
class Blob;
class BlobFolder;
class BlobPart;
class Status;
class UniqueString;

// Its hooks run on several threads at once, for different blobs.
class BlobSerializer {
public:
  BlobSerializer(const BlobSerializer&) = delete;
  BlobSerializer& operator=(const BlobSerializer&) = delete;

  // A new blob, which its asset or cloning stream owns; null on failure. Neither throws.
  Blob* load(Asset*, BlobFolder*, Status&) const;
  Blob* load(Asset*, BlobPart*, Status&) const;
  void save(Blob* blob, Status& status) const { doSave(blob, status); }

  const UniqueString* identifier() const { return m_pIdentifier; }
  bool shouldAutoload() const { return m_bShouldAutoload; }  // its blobs are loaded with the entities of their asset
  std::wstring toString() const;

protected:
  BlobSerializer(const UniqueString* identifier, bool shouldAutoload);
  virtual ~BlobSerializer();
  // A serializer overrides the one for the storage that it uses. The asset is null in a cloning stream.
  virtual Blob* doLoad(Asset*, BlobFolder*, Status&) const;
  virtual Blob* doLoad(Asset*, BlobPart*, Status&) const;
  virtual void doSave(Blob*, Status&) const = 0;
  void shareWithBlobIdentifier(const UniqueString*) const;  // answers for that one too, unless another does

private:
  const UniqueString* const m_pIdentifier;
  const bool m_bShouldAutoload;
};
}
