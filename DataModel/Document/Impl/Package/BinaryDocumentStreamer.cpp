/*
 * Reads and writes the binary form of the manifests, while the base class runs the open and the
 * save and calls in here for each manifest. On an open the document manifest comes first, then one
 * manifest for each asset folder, and last the part "AppStoreManifest.dat", which can only be
 * judged once the first asset is known.
 */
#include "DataModel/Document/Impl/Package/BinaryDocumentStreamer.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Package/ManifestLoaders.h"
#include "DataModel/Document/Impl/Package/ManifestSavers.h"
#include "DataModel/Document/Impl/Package/ManifestStreamCreators.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/SoftwareVersion.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Uuid.h"

namespace Qv {
void BinaryDocumentStreamer::doLoad(Status& status) {
  DocumentStreamer::doLoad(status);
  // This has to follow the base class, since the part is compared with the first asset. After an
  // error that asset may be missing or wrong.
  if (!status.isError()) readAppStoreManifest();
}

bool BinaryDocumentStreamer::doLoadDocumentManifest(AssetOrder& names, Status& status) {
  const IBinaryReadStream* const stream = DocManifestStreamCreator(m_pDocument).openManifestStream();
  // False means only that the part is missing, which doLoad() reports with an error code of its
  // own. A failure while reading goes into the status, and the result is still true.
  if (!stream) return false;
  DocumentManifestLoader manifest(m_pDocument, stream);
  manifest.load(status);
  names = {manifest.visibleAssetNames(), manifest.hiddenAssetNames()};
  return true;
}

Asset* BinaryDocumentStreamer::doLoadAssetManifest(ZipFolder* folder, Status& status) {
  const IBinaryReadStream* const stream = AssetManifestStreamCreator(folder).openManifestStream();
  if (QV_CHECK(stream)) return AssetManifestLoader(m_pDocument, stream, /*newGuids*/ false).load(status);
  // A folder without a manifest gives a warning and null. loadAssets() then leaves the folder out
  // and goes on with the next one.
  status.addWarning(
      message("ErrorCreatingAssetManifestStream", "Could not create Asset Manifest streamer. Document: %1%"));
  return nullptr;
}

// appStoreManifest = ignored i32, revision uuid, software version i32. It is about the first asset, as it was when this
// part was written.
void BinaryDocumentStreamer::readAppStoreManifest() {
  const IBinaryReadStream* const stream =
      m_pDocument->impl()->zipPackage()->getRoot()->getPart(L"AppStoreManifest.dat");
  if (!stream || m_pDocument->assets() == 0) return;
  int ignored = 0, softwareVersion = 0;
  std::wstring revision;
  stream->read(ignored);
  read(stream, revision);
  stream->read(softwareVersion);
  // If the first asset has changed since, or another asset is the first one now, the revisions
  // differ and the stored software version is not taken over.
  if (fromString(revision) == m_pDocument->asset(0u)->revisionGuid())
    m_pDocument->impl()->lastSavedSoftwareVersion(
        SoftwareVersion::versionInfo(static_cast<std::uint32_t>(softwareVersion)).versionNumber());
}

void BinaryDocumentStreamer::doSaveAssetManifest(Asset* asset, ZipFolder* folder, Status& status) {
  IBinaryWriteStream* const stream = AssetManifestStreamCreator(folder).createManifestStream();
  if (!stream) throw Exception(L"The package has no place for the manifest");
  AssetManifestSaver(stream, asset).save(status);
}

void BinaryDocumentStreamer::doSaveDocumentManifest(Status& status) {
  DocumentManifestSaver(DocManifestStreamCreator(m_pDocument).createManifestStream(), m_pDocument).save(status);
}

std::wstring BinaryDocumentStreamer::storedAssetName(ZipFolder* folder) const {
  std::wstring name;
  if (const IBinaryReadStream* const stream = AssetManifestStreamCreator(folder).openManifestStream()) {
    // The name is the first field of the manifest, so one string is enough. The seek makes the
    // read begin there, wherever the stream stood before.
    stream->seek(0);
    read(stream, name);
  }
  return name;
}
}
