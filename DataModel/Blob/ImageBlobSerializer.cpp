/*
 * Makes an ImageBlob for an image part and, on a save, has that blob store its file in the part.
 */
#include "DataModel/Blob/ImageBlobSerializer.h"

#include "DataModel/Blob/BlobPart.h"
#include "DataModel/Blob/ImageBlob.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/UniqueString.h"

namespace Qv {
Blob* ImageBlobSerializer::doLoad(Asset* asset, BlobPart* part, Status&) const {
  return ImageBlob::make(asset, part, this);
}

void ImageBlobSerializer::doSave(Blob* blob, Status& status) const {
  auto* const image = dynamic_cast<ImageBlob*>(blob);
  if (!QV_CHECK(image && image->blobPart())) return;
  // ImageSerializer changes the blob's file under this same mutex, so it must be held here too.
  const std::lock_guard lock(image->blobPart()->mutex());
  image->store(status);
}

// The local static is set on the first call, so a serializer can itself be a static object.
#define X(Class, extension)                                                            \
  const UniqueString* Class::imageIdentifier() {                                       \
    static const UniqueString* const identifier = UniqueString::find(extension, true); \
    return identifier;                                                                 \
  }
QV_IMAGE_BLOB_SERIALIZERS(X)
#undef X
}
