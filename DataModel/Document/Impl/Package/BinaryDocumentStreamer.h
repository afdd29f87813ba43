/*
 * Supplies the binary manifest format to DocumentStreamer, which controls the order of a load or
 * save and calls these overrides; doLoad() adds one step after that of the base class.
 */
#pragma once
#include "DataModel/Document/Impl/Package/DocumentStreamer.h"

namespace Qv {
class BinaryDocumentStreamer : public DocumentStreamer {
public:
  explicit BinaryDocumentStreamer(Document* document) : DocumentStreamer(document) {}

protected:
  void doLoad(Status&) override;
  bool doLoadDocumentManifest(AssetOrder&, Status&) override;
  Asset* doLoadAssetManifest(ZipFolder*, Status&) override;
  void doSaveAssetManifest(Asset*, ZipFolder*, Status&) override;
  void doSaveDocumentManifest(Status&) override;
  std::wstring storedAssetName(ZipFolder*) const override;

private:
  void readAppStoreManifest();
};
}
