#include "DataModel/Stream/XmlManifestStream.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Package/ManifestStreamCreators.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"

namespace Qv {
namespace {
ZipFolder* rootFolder(const Document* document) {
  const ZipPackage* const package = document->impl()->zipPackage();
  return package ? package->getRoot() : nullptr;
}

bool load(const ZipFolder* folder, XMLDocument& document) {
  return QV_CHECK(folder, "pFolder") && folder->extractPartToXmlDoc(document, XmlManifestStream::manifestFileName());
}

bool save(ZipFolder* folder, const XMLDocument& document) {
  if (!QV_CHECK(folder, "pFolder") || !folder->createPartFromXmlDoc(document, XmlManifestStream::manifestFileName()))
    return false;
  folder->deletePart(IManifestStreamCreator::manifestFileName());
  return true;
}
}

const std::wstring& XmlManifestStream::manifestFileName() {
  static const auto& name = *new std::wstring(L"Manifest.xml");
  return name;
}

XmlDocManifestStream::XmlDocManifestStream(Document* document, bool isReading)
    : XmlDocManifestStream(rootFolder(document), isReading) {}

void XmlDocManifestStream::initialize(Status& status) {
  if (m_bReading && !load(m_pRoot, m_document)) status.addError(L"Initializing document manifest xml stream failed!");
}

void XmlDocManifestStream::terminate(Status& status) {
  if (!m_bReading && !save(m_pRoot, m_document)) status.addError(L"Creating document manifest xml file failed!");
}

void XmlAssetManifestStream::initialize(Status& status) {
  if (m_pAssetFolder && !load(m_pAssetFolder, m_document))
    status.addError(L"Initializing asset manifest xml stream failed!");
}

void XmlAssetManifestStream::terminate(Status& status) {
  if (m_pAsset && !save(m_pAsset->impl()->assetFolder(/*create*/ false), m_document))
    status.addError(L"Creating asset manifest xml file failed!");
}
}
