#pragma once
// Moves image files between the disk and the package. The six kinds differ only in their extension.
#include "DataModel/Blob/BlobSerializer.h"

namespace Qv {
class ImageBlobSerializer : public BlobSerializer {
public:
  explicit ImageBlobSerializer(const UniqueString* identifier) : BlobSerializer(identifier, /*shouldAutoload*/ true) {}
  ~ImageBlobSerializer() override = default;

protected:
  Blob* doLoad(Asset*, BlobFolder*, Status&) const override { return nullptr; }
  Blob* doLoad(Asset*, BlobPart*, Status&) const override;  // reads nothing yet
  // A file that is unchanged is not stored again. When it is missing the part keeps what it holds; when that is
  // nothing, the status gets a warning.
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
