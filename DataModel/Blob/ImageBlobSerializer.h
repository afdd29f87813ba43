#pragma once
// Copies image files between the disk and the package. The six kinds differ only in their file extension.
#include "DataModel/Blob/BlobSerializer.h"

namespace Qv {
class ImageBlobSerializer : public BlobSerializer {
public:
  explicit ImageBlobSerializer(const UniqueString* identifier) : BlobSerializer(identifier, /*shouldAutoload*/ true) {}
  ~ImageBlobSerializer() override = default;

protected:
  Blob* doLoad(Asset*, BlobFolder*, Status&) const override { return nullptr; }
  Blob* doLoad(Asset*, BlobPart*, Status&) const override;  // Only makes the blob. The bytes are read later.
  // Stores the file, unless it is unchanged. When the file is missing, the part keeps its content. If the part is empty
  // too, the status gets a warning.
  void doSave(Blob*, Status&) const override;
};

#define QV_IMAGE_BLOB_SERIALIZERS(X) \
  X(DDSBlobSerializer, ".dds")       \
  X(EXRBlobSerializer, ".exr")       \
  X(HDRBlobSerializer, ".hdr")       \
  X(JPGBlobSerializer, ".jpg")       \
  X(PNGBlobSerializer, ".png")       \
  X(TIFBlobSerializer, ".tif")

#define X(Class, extension)                             \
  class Class : public ImageBlobSerializer {            \
  public:                                               \
    Class() : ImageBlobSerializer(imageIdentifier()) {} \
    static const UniqueString* imageIdentifier();       \
  };
QV_IMAGE_BLOB_SERIALIZERS(X)
#undef X
}
