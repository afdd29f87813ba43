/*
 * Loads and saves manifests as XML by moving data between an XML stream, a manifest record and the
 * live document or asset. When loading, the record is read, then checked against the current
 * versions, and applied only if it passes; a refusal leaves by an exception. When saving, the
 * record comes from the same functions that serve the binary form, but its migrator numbers are
 * replaced by those of the registered type. An asset's check takes the software version from the
 * document, since the asset's manifest has none.
 */
#include "DataModel/Document/Impl/Package/XmlDocumentStreamer.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/Package/AssetManifest.h"
#include "DataModel/Document/Impl/Package/DocumentManifest.h"
#include "DataModel/Document/Impl/Package/ManifestLoaders.h"
#include "DataModel/Document/Impl/Package/ManifestSavers.h"
#include "DataModel/Segment/Impl/SegmentVersions.h"
#include "DataModel/Stream/XmlManifestStream.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "Platform/Base/SoftwareVersion.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"

namespace Qv {
namespace {
// Refuses files that another version has written.
class VersionCheck {
public:
  // The persisted version alone decides whether a file is older or newer. The software version is
  // kept as text for the messages.
  VersionCheck(unsigned version, std::uint64_t softwareVersion)
      : m_version(version), m_software(SoftwareVersion::versionString(softwareVersion)) {}

  bool isOlder() const { return m_version < DocumentStreamer::latestVersion(); }
  bool isNewer() const { return m_version > DocumentStreamer::latestVersion(); }

  // Each detail pairs a text with the value for its %1%. The caller can replace the first text,
  // because the asset check words it differently for older files.
  VersionDetails streamers(const wchar_t* persisted = L"Persisted document streamer version: %1%") const {
    return {{persisted, std::to_wstring(m_version)},
            {L"Current document streamer version: %1%", std::to_wstring(DocumentStreamer::latestVersion())}};
  }
  // Never returns, and the checks depend on that: the code after a call takes the version as
  // accepted.
  [[noreturn]] void refuseOlder(VersionDetails details) const {
    refuseVersion(
        L"The file you are trying to open is from a previous version of the software. Migration is not "
        L"supported in XML mode!",
        withSoftwareVersions(std::move(details), m_software), "Migration is not supported in XML model!");
  }
  [[noreturn]] void refuseNewer(const wchar_t* message, VersionDetails details) const {
    refuseVersion(message, withSoftwareVersions(std::move(details), m_software),
                  Utility::forwardCompatibilityPrefix + m_software);
  }

private:
  const unsigned m_version;
  const std::string m_software;
};

// The left details come first in the message. They are taken by value, so the caller's list isn't
// changed.
VersionDetails operator+(VersionDetails details, const VersionDetails& more) {
  details.insert(details.end(), more.begin(), more.end());
  return details;
}

// A module that isn't listed counts as 0. So a manifest without an entry is older as soon as the
// type has reached number 1.
unsigned numberOf(const MigratorNumbers& numbers, const std::string& module) {
  const auto found = numbers.find(module);
  return found == numbers.end() ? 0 : found->second;
}

// An existing guid is kept. AssetManifest::write() gets this property with at(), which throws if
// it is missing, so this must run before the record is made.
void ensureChangeGuid(Asset* asset) {
  if (!asset->hasProperty("physicalChangeGuid"))
    asset->impl()->property("physicalChangeGuid", fromUuid(UuidGenerator::generateRandomUuid()));
}
}

// The migrator numbers can't be checked when the document's type isn't registered.
void XmlDocumentStreamer::checkVersions(const DocumentManifest& manifest) {
  const VersionCheck check(manifest.m_nPersistedVersion, manifest.m_softwareVersion);
  const DocumentType* const type = DocumentMgr::get()->documentType(manifest.m_docTypeId);
  const std::string& module = DocumentMigrationInfo::appModuleName();
  // Without a registered type both numbers are 0, so neither comparison below can refuse the file.
  const unsigned stored = type ? numberOf(manifest.m_maxMigratorNumbers, module) : 0;
  const unsigned latest = type ? type->maxMigratorNumber(module) : 0;
  // The layout and the migrator number must both match exactly. If the latest number is 6, a
  // stored 5 is refused as older and a stored 7 as newer. The older case is tested first, so an
  // old layout with a newer number counts as older. A manifest without a type id is also treated
  // as older.
  if (check.isOlder() || manifest.m_docTypeId.empty() || stored < latest) check.refuseOlder(check.streamers());
  if (check.isNewer() || stored > latest)
    check.refuseNewer(L"The file you are trying to open is from a newer version of the software. It cannot be opened!",
                      check.streamers());
}

void XmlDocumentStreamer::checkVersions(const AssetManifest& manifest, std::uint64_t softwareVersion) {
  constexpr const wchar_t* newer =
      L"The file you are trying to open is from a new version of the software. It cannot be opened!";
  const VersionCheck check(manifest.persistedVersion, softwareVersion);
  // Comes before the type is looked up, so an older layout is refused without naming the asset
  // type.
  if (check.isOlder()) check.refuseOlder(check.streamers(L"File saved in document streamer version: %1%"));
  const AssetType* const type = AssetTypeMgr::get()->assetType(manifest.typeId);
  const VersionDetails name{{L"Asset Type: %1%", type ? type->name() : ToIString(manifest.typeId)}};
  if (check.isNewer()) check.refuseNewer(newer, name + check.streamers());
  // An unregistered type has no latest numbers to compare with, so only the layout is checked.
  if (!type) return;

  // Refuses any difference between the stored and the latest number of one module. If
  // moduleDetails is empty, a newer file is reported with the streamer versions only, without the
  // migrator numbers.
  const auto compare = [&](const std::string& module, const VersionDetails& moduleDetails, const wchar_t* persisted,
                           const wchar_t* current) {
    const unsigned stored = numberOf(manifest.maxMigratorNumbers, module), latest = type->maxMigratorNumber(module);
    const VersionDetails numbers =
        moduleDetails + VersionDetails{{persisted, std::to_wstring(stored)}, {current, std::to_wstring(latest)}};
    if (stored < latest) check.refuseOlder(name + numbers);
    if (stored > latest)
      check.refuseNewer(newer, name + check.streamers() + (moduleDetails.empty() ? VersionDetails() : numbers));
  };
  constexpr const wchar_t *persisted = L"Persisted Max Migrator Number: %1%",
                          *current = L"Current Max Migrator Number: %1%";
  // These two modules are compared by name, so they are checked even if the manifest doesn't list
  // them; the stored number is 0 then.
  compare(AssetMigrationInfo::serverModuleName(), {}, L"Persisted Server Asset Migrator Number: %1%",
          L"Current Max Server Migrator Number: %1%");
  compare(AssetMigrationInfo::appModuleName(), {}, persisted, current);
  // Covers the other modules in the manifest. The two from above may come up again, but they have
  // already passed.
  for (const auto& [module, number] : manifest.maxMigratorNumbers)
    compare(module, {{L"Persisted Max Migrator Number Module: %1%", ToIString(module)}}, persisted, current);
}

// Returns true on errors as well; the status tells whether loading worked. Corrupt or refused
// manifests throw instead.
bool XmlDocumentStreamer::doLoadDocumentManifest(AssetOrder& names, Status& status) {
  XmlDocManifestStream stream(m_pDocument, /*isReading*/ true);
  stream.initialize(status);
  if (status.isError()) return true;
  DocumentManifest manifest;
  manifest.read(stream.rootNode());
  // Must come before anything is applied, because read() stops early at another layout and leaves
  // the record incomplete.
  checkVersions(manifest);
  DocumentManifestLoader::applyHead(m_pDocument, manifest);
  // The links are read straight from the XML tree and aren't part of the record, so the stream
  // must still be open. If they fail, the tail isn't applied and the names aren't returned.
  m_pDocument->impl()->loadLinks(stream.rootNode().child(XmlManifestStream::linksKey()), status);
  if (status.isError()) return true;
  DocumentManifestLoader::applyTail(m_pDocument, manifest);
  // The names are moved out of the record, so this has to follow applyTail().
  names = {std::move(manifest.m_visibleAssetNames), std::move(manifest.m_hiddenAssetNames)};
  stream.terminate(status);
  return true;
}

Asset* XmlDocumentStreamer::doLoadAssetManifest(ZipFolder* folder, Status& status) {
  XmlAssetManifestStream stream(folder);
  stream.initialize(status);
  if (status.isError()) return nullptr;
  AssetManifest manifest;
  manifest.read(stream.rootNode());
  checkVersions(manifest, m_pDocument->lastSavedSoftwareVersion());
  // The XML form doesn't store the base server type, so read() leaves this field unset.
  if (const AssetType* const standIn = AssetType::defaultCommonDataServerAssetType())
    manifest.baseServerTypeId = standIn->identifier();  // this type is used if the asset's type isn't registered
  // The guids from the file are kept. The record is moved from, so it can't be used afterwards.
  Asset* const asset = AssetManifestLoader::load(m_pDocument, std::move(manifest), /*newGuids*/ false, status);
  stream.terminate(status);
  return asset;
}

// Saving
//
// Only documents without open migrations are saved in this form. So the manifests get the migrator numbers of the
// registered types.

void XmlDocumentStreamer::doSaveAssetManifest(Asset* asset, ZipFolder*, Status& status) {
  ensureChangeGuid(asset);
  // The targets need their guids before the record is made, because manifest() copies them into
  // the references. Targets in other documents are left unchanged.
  for (unsigned i = 0; i < asset->refdAssets(); ++i)  // each reference stores this guid of its target
    if (Asset* const target = asset->refdAsset(i); target && target->document() == m_pDocument)
      ensureChangeGuid(target);
  XmlAssetManifestStream stream(asset);
  stream.initialize(status);
  AssetManifest manifest = AssetManifestSaver::manifest(asset, /*context*/ nullptr);
  // Replaces the numbers from manifest(), which can lack modules that the type has, since only
  // listed modules are raised there.
  manifest.maxMigratorNumbers = asset->assetType()->maxMigratorNumbers();
  manifest.write(stream.document());
  stream.terminate(status);
}

void XmlDocumentStreamer::doSaveDocumentManifest(Status& status) {
  XmlDocManifestStream stream(m_pDocument, /*isReading*/ false);
  stream.initialize(status);
  DocumentManifest manifest = DocumentManifestSaver::manifest(m_pDocument);
  const DocumentImpl* const document = m_pDocument->impl();
  // Without a registered type, the document's own numbers from manifest() stay.
  if (document->documentType() && !document->unknownType())
    manifest.m_maxMigratorNumbers = document->documentType()->maxMigratorNumbers();
  // The returned node is the empty Links element inside the finished tree. saveLinks() fills it,
  // and the stream is terminated only if that succeeds.
  const XMLNode links = manifest.write(stream.document());
  if (m_pDocument->impl()->saveLinks(links, status)) stream.terminate(status);
}

// Uses a status of its own, so the caller doesn't learn of errors. The name is empty if the
// manifest can't be opened or has another layout, because read() returns before the name then.
std::wstring XmlDocumentStreamer::storedAssetName(ZipFolder* folder) const {
  Status status;
  XmlAssetManifestStream stream(folder);
  stream.initialize(status);
  AssetManifest manifest;
  if (!status.isError()) manifest.read(stream.rootNode());
  return manifest.name;
}
}
