/*
 * Handles the binary form of a document package by overriding the load and save steps of
 * DocumentStreamer, to which it hands the document it works on.
 */
#pragma once
#include "DataModel/Document/Impl/DocumentStreamer.h"

namespace Qv {
class BinaryDocumentStreamer : public DocumentStreamer {
public:
  explicit BinaryDocumentStreamer(Document* document) : DocumentStreamer(document) {}

protected:
  void doLoad(Status&) override;
  bool doLoadDocumentManifest(AssetNames&, Status&) override;
  void doLoadAssetManifest(ZipFolder*, Status&) override;
  void doSaveAssetManifest(Asset*, ZipFolder*, Status&) override;
  void doSaveDocumentManifest(Status&) override;

private:
  void readAppStoreManifest();
};
}
