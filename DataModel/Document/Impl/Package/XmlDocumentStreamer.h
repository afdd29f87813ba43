#pragma once
#include "DataModel/Document/Impl/Package/DocumentStreamer.h"

#include <cstdint>

namespace Qv {
struct AssetManifest;
struct DocumentManifest;

// Reads and writes manifests in the XML form, "Manifest.xml". This form has no migration, so files from other versions
// are refused.
class XmlDocumentStreamer : public DocumentStreamer {
public:
  explicit XmlDocumentStreamer(Document* document) : DocumentStreamer(document) {}

protected:
  bool doLoadDocumentManifest(AssetOrder&, Status&) override;
  Asset* doLoadAssetManifest(ZipFolder*, Status&) override;
  void doSaveAssetManifest(Asset*, ZipFolder*, Status&) override;
  void doSaveDocumentManifest(Status&) override;
  std::wstring storedAssetName(ZipFolder*) const override;

private:
  static void checkVersions(const DocumentManifest&);
  static void checkVersions(const AssetManifest&, std::uint64_t softwareVersion);
};
}
