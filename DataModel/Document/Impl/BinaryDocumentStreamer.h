#pragma once
#include "DataModel/Document/Impl/DocumentStreamer.h"

namespace Qv {
class Asset;

class BinaryDocumentStreamer : public DocumentStreamer {
public:
  explicit BinaryDocumentStreamer(Document* document) : DocumentStreamer(document) {}

protected:
  void doSave(Status&) override;
  void doLoad(Status&) override;
  void doSaveDocumentManifest(Status&) override;

private:
  bool loadAssets(Status&);         // false: one failed
  bool chooseActiveAsset(Status&);  // false: there is none
  void readAppStoreManifest();
  void saveAssetManifest(Asset*, Status&);
};
}
