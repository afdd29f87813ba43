/*
 * Opens and creates the parts with fixed names in one package folder, which is the root for a
 * document and the asset's own folder for an asset. All of the stream functions go through open()
 * or create(), which ask the subclass for its folder and return null without one. The folder is
 * looked up once, in the constructor, so the package must exist before the creator is made.
 */
#include "DataModel/Document/Impl/Package/ManifestStreamCreators.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Stream/XmlManifestStream.h"

namespace Qv {
IManifestStreamCreator::~IManifestStreamCreator() = default;

const std::wstring& IManifestStreamCreator::manifestFileName() {
  // Never destroyed, so the reference stays valid even while the program shuts down.
  static const auto& name = *new std::wstring(L"Manifest.dat");
  return name;
}

IBinaryReadStream* IManifestStreamCreator::open(const std::wstring& name) {
  return folder() ? folder()->getPart(name) : nullptr;
}
IBinaryWriteStream* IManifestStreamCreator::create(const std::wstring& name) {
  return folder() ? folder()->createPart(name, 0, 0x20000) : nullptr;
}
IBinaryReadStream* IManifestStreamCreator::openManifestStream() { return open(manifestFileName()); }
IBinaryWriteStream* IManifestStreamCreator::createManifestStream() {
  if (folder()) folder()->deletePart(XmlManifestStream::manifestFileName());
  return create(manifestFileName());
}
IBinaryReadStream* IManifestStreamCreator::openPropertyStream() { return open(propertiesFileName); }
IBinaryWriteStream* IManifestStreamCreator::createPropertyStream() { return create(propertiesFileName); }
IBinaryReadStream* IManifestStreamCreator::openRedirectionsStream() { return open(redirectionsFileName); }

DocManifestStreamCreator::DocManifestStreamCreator(Document* document)
    : m_pFolder(document->impl()->zipPackage() ? document->impl()->zipPackage()->getRoot() : nullptr) {}
// A missing folder isn't made here, so all streams are null then.
AssetManifestStreamCreator::AssetManifestStreamCreator(Asset* asset)
    : m_pFolder(asset->impl()->assetFolder(/*create*/ false)) {}
}
