/*
 * Makes the objects for blob serializers, image serializers and the BlobMgt commands known to the
 * program by constructing them.
 */
#include "DataModel/Registration.h"

#include "DataModel/Blob/BlobSerializerTrigger.h"
#include "DataModel/Blob/ImageBlobSerializer.h"
#include "DataModel/Blob/ImageSerializer.h"
#include "DataModel/Blob/TextCommands/TextCmdBlobMgt.h"

namespace Qv {
// The objects are static locals, so the first call constructs them in this order. A second call
// makes none of them again.
void registerBlob() {
  static InterfaceRegister trigger("Qv::BlobSerializerTrigger", &BlobSerializerTrigger::queryInterfaceOrGetInterfaces);
  static DDSBlobSerializer dds;
  static EXRBlobSerializer exr;
  static HDRBlobSerializer hdr;
  static InterfaceRegister image("Qv::ImageSerializer", &ImageSerializer::queryInterfaceOrGetInterfaces);
  static JPGBlobSerializer jpg;
  static PNGBlobSerializer png;
  static TIFBlobSerializer tif;
  static TextCommandSubjectAreaBlobMgt blobMgt;
  static TextCmdBlobMgtCreate create;
  static TextCmdBlobMgtDelete remove;
  static TextCmdBlobMgtList list;
  BlobSerializerTrigger::s_metaType();
  ImageSerializer::s_metaType();
}
}
