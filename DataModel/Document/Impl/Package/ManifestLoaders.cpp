#include "DataModel/Document/Impl/Package/ManifestLoaders.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetSubType.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Asset/Impl/AssetMigrators.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Document/Impl/DocumentMigrators.h"
#include "DataModel/Document/Impl/Package/AssetManifest.h"
#include "DataModel/Document/Impl/Package/DocumentManifest.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkPersistence.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/SoftwareVersion.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Streams/StreamEnd.h"

#include <set>

namespace Qv {
namespace {
[[noreturn]] void throwNewer(unsigned version, std::uint64_t softwareVersion) {
  ErrorCodeDefMgr::get()->setErrorCode(ErrorCodeDefMgr::DATA_MODEL_UNSUPPORTED_NEW_SCHEMA);
  const std::string savedBy = SoftwareVersion::versionString(softwareVersion);
  throw Exception(
      formatText(L"The file you are trying to open is from a newer version of the software. It cannot be opened!\r\n"
                 L"\r\nFile saved in document streamer version: %1%\r\nCurrent document streamer version: %2%\r\n"
                 L"Persisted Software version: %3%\r\nCurrent Software version: %4%",
                 version, Document::latestPersistedVersion(), savedBy, SoftwareVersion::currentSoftwareVersion()),
      Utility::forwardCompatibilityPrefix + savedBy);
}

// Removes the version from the name of an old cloud document, such as "Wheel v12".
std::wstring withoutVersion(const std::wstring& name) {
  const auto digits = name.find_last_not_of(L"0123456789");
  if (digits == std::wstring::npos || digits + 1 == name.size() || digits < 2) return name;
  return name.compare(digits - 1, 2, L" v") == 0 ? name.substr(0, digits - 1) : name;
}
}

// ---- Documents ----

void DocumentManifestLoader::load(Status& status) {
  DocumentManifest manifest;
  DocumentImpl* const document = m_pDocument->impl();
  const bool isWhole = manifest.read(m_pStream, [&] {
    applyHead(m_pDocument, manifest);
    document->loadLinks(m_pStream, manifest.m_nPersistedVersion, status);
    return !status.isError();
  });
  if (manifest.m_nPersistedVersion > Document::latestPersistedVersion()) {
    document->persistedVersion(manifest.m_nPersistedVersion);
    throwNewer(manifest.m_nPersistedVersion, manifest.m_softwareVersion);
  }
  if (!isWhole) return;
  applyTail(m_pDocument, manifest);
  m_visibleAssetNames = std::move(manifest.m_visibleAssetNames);
  m_hiddenAssetNames = std::move(manifest.m_hiddenAssetNames);
}

void DocumentManifestLoader::applyHead(Document* to, const DocumentManifest& manifest) {
  DocumentImpl* const document = to->impl();
  document->geLibVersion(manifest.m_geLibVersion);
  DocumentType* type = manifest.m_docTypeId.empty() ? nullptr : DocumentMgr::get()->documentType(manifest.m_docTypeId);
  const bool isUnknown = !type && !manifest.m_docTypeId.empty();
  document->documentType(isUnknown ? DocumentType::defaultDocumentType() : type);
  if (isUnknown)
    document->unknownType(
        {manifest.m_docTypeId, manifest.m_docTypeName, manifest.m_docTypeExtension, manifest.m_docTypeDescription});
  document->identifier(manifest.m_docIdentifier, /*updateRegistry*/ false);
  document->currentVersion(manifest.m_versionGuid);
  document->persistedVersion(manifest.m_nPersistedVersion);
  document->lastSavedSoftwareVersion(manifest.m_softwareVersion);
  auto& versions = document->previouslySavedVersions();
  versions.insert(versions.end(), manifest.m_previousVersions.begin(), manifest.m_previousVersions.end());

  QV_CHECK(manifest.m_maxMigratorNumbers.count(DocumentMigrationInfo::appModuleName()) != 0);
  bool isOutdated = !document->documentType();
  for (const auto& [module, number] : manifest.m_maxMigratorNumbers) {
    document->migrators().maxNumbers()[module] = number;
    if (type && number < type->maxMigratorNumber(module)) isOutdated = true;
  }
  if (isOutdated || manifest.m_nPersistedVersion < Document::latestPersistedVersion())
    document->markUpdatedFromOlderVersion();
  if (manifest.m_nPersistedVersion < 8) {
    document->migrators().concernAllAssets();
    document->migrators().require();
  }
}

void DocumentManifestLoader::applyTail(Document* to, const DocumentManifest& manifest) {
  DocumentImpl* const document = to->impl();
  document->activeAssetGuid(manifest.m_activeAssetGuid);
  if (manifest.m_nPersistedVersion > 2 && !manifest.m_bNameFollowsFile) {
    const bool hadVersion = manifest.m_nPersistedVersion < 14 && document->isCloud();
    document->setDocumentNameSilently(hadVersion ? withoutVersion(manifest.m_documentName) : manifest.m_documentName);
  }
  document->takeRedirectedIdentity();
  if (!manifest.m_lineageSnapshot.empty()) DocumentMgr::get()->impl()->setDocumentTag(to, manifest.m_lineageSnapshot);
}

// ---- Records ----

bool DocumentManifestLoader::load(const IBinaryReadStream* stream, DocumentManifest& manifest) {
  if (!QV_CHECK(stream)) return false;
  return manifest.read(stream, [&] {
    if (manifest.m_nPersistedVersion < 6) return false;
    stream->read(manifest.m_bHasLinks);
    unsigned count = 0;
    if (manifest.m_bHasLinks) stream->read(count);
    for (; count > 0; --count) {
      const std::shared_ptr<LinkInfo> link = Link::load(stream, manifest.m_docTypeId, manifest.m_nPersistedVersion);
      manifest.m_links.push_back({link, link->useCount()});
    }
    return true;
  });
}

bool DocumentManifestLoader::writeUpdatedLinkInfos(DocumentManifest& manifest, IBinaryWriteStream* stream) {
  QV_CHECK(manifest.m_nPersistedVersion >= 6, "docManifest.m_nPersistedVersion >= 6");
  return manifest.write(stream, [&] {
    stream->write(manifest.m_bHasLinks);
    if (manifest.m_bHasLinks) stream->write(static_cast<unsigned>(manifest.m_links.size()));
    if (manifest.m_bHasLinks)
      for (const auto& [link, useCount] : manifest.m_links)
        Link::save(link, useCount, stream, manifest.m_nPersistedVersion);
    return true;
  });
}

// ---- Assets ----

const AssetType* AssetManifestLoader::assetType(const AssetManifest& manifest) {
  QV_CHECK(!manifest.typeId.empty(), "!assetTypeId.empty()");
  if (const AssetType* const type = AssetTypeMgr::get()->assetType(manifest.typeId)) return type;
  const AssetType* const component = AssetType::defaultComponentServerAssetType();
  if (component && component->identifier() == manifest.baseServerTypeId) return component;
  const AssetType* const assetType = AssetType::defaultCommonDataServerAssetType();
  QV_CHECK(assetType && assetType->identifier() == manifest.baseServerTypeId,
           "pAssetType != NULL && pAssetType->identifier() == baseServerAssetTypeId");
  return assetType;
}

namespace {
void loadSegments(Asset* asset, const AssetManifest& manifest, Status& status) {
  for (const AssetManifest::StoredSegment& stored : manifest.segments) {
    const bool isShort = manifest.persistedVersion <= 17 && stored.typeId != "BrowserSegment";
    const std::string typeId =
        isShort ? legacySegmentTypeId(asset->assetTypeIdentifier(), stored.typeId) : stored.typeId;
    SegmentType* const type = SegmentTypeMgr::get()->segmentType(typeId);
    Segment* const segment = Segment::create(asset, stored.id, stored.name,
                                             QV_CHECK(type) ? type : SegmentTypeMgr::get()->getUnknownSegmentType());
    if (!type) segment->impl()->unknownType({typeId, {}});
    segment->loadMeta(status);
  }
}

// References name segments by their ids. So no two segments may have the same id, and no later segment may get one that
// is already in use.
void settleSegmentIds(Asset* asset, unsigned storedNextId) {
  constexpr unsigned limit = 1u << 31;  // this leaves enough numbers for new segments
  if (storedNextId >= limit) throwCorrupt("next segment id");
  std::set<unsigned> ids;
  for (unsigned i = 0; i < asset->segments(); ++i)
    if (const unsigned id = asset->segment(i)->id(); id >= limit || !ids.insert(id).second) throwCorrupt("segment id");
  if (!ids.empty() && *ids.rbegin() >= asset->impl()->nextAvailableSegmentId(/*increment*/ false))
    asset->impl()->nextAvailableSegmentId(*ids.rbegin() + 1);
}
}

Asset* AssetManifestLoader::load(Status& status) {
  AssetManifest manifest;
  if (!manifest.read(m_pStream)) throwNewer(manifest.persistedVersion, m_pDocument->lastSavedSoftwareVersion());
  return load(m_pDocument, std::move(manifest), m_bNewGuids, status);
}

Asset* AssetManifestLoader::load(Document* document, AssetManifest manifest, bool newGuids, Status& status) {
  const AssetType* const type = assetType(manifest);
  if (!type) throw Exception(formatText(L"The asset type %1% is unknown", manifest.typeId));
  const auto subType = manifest.persistedVersion > 11 ? AssetSubTypeMgr::get().registerSubType(
                                                            type, ToIString(manifest.subTypeId), manifest.subTypeId, "")
                                                      : AssetSubTypeMgr::get().defaultSubType();
  Asset* const asset = Asset::load(document, manifest.name, type, subType,
                                   newGuids ? UuidGenerator::generateRandomUuid() : manifest.guid, manifest.isHidden);
  AssetImpl* const impl = asset->impl();
  impl->persistedVersion(manifest.persistedVersion);
  bool isOutdated = document->impl()->migrators().concernsAllAssets();
  for (const std::string& module : {AssetMigrationInfo::serverModuleName(), AssetMigrationInfo::appModuleName()})
    if (const auto number = manifest.maxMigratorNumbers.find(module);
        QV_CHECK(number != manifest.maxMigratorNumbers.end()))
      isOutdated |= number->second < type->maxMigratorNumber(module);
  for (const auto& [module, number] : manifest.maxMigratorNumbers) impl->migrators().maxNumbers()[module] = number;
  if (isOutdated) asset->markMigrating();
  if (manifest.guid == document->impl()->activeAssetGuid()) document->activeAsset(asset);
  if (manifest.isHidden) impl->parentAssetGuid(fromUuid(manifest.parentGuid));
  impl->revisionGuid(manifest.revisionGuid);
  if (!manifest.properties.empty()) manifest.properties.try_emplace("physicalChangeGuid", fromUuid({}));
  impl->properties({manifest.properties.begin(), manifest.properties.end()});
  for (AssetManifest::Reference& ref : manifest.references)
    document->impl()->addPersistedXAssetRefInfo({ref.physicalChange, LinkMgmtType::ELinkType(ref.linkType),
                                                 ref.useCount, ref.targetRevision, ref.targetAsset,
                                                 std::move(ref.linkName), asset});
  impl->nextAvailableSegmentId(manifest.nextSegmentId);
  loadSegments(asset, manifest, status);
  if (!status.isError()) settleSegmentIds(asset, manifest.nextSegmentId);
  return asset;
}

bool AssetManifestLoader::getAssetTypeId(ZipPart* manifest, std::string& typeId) {
  if (!QV_CHECK(manifest, "pManifestPart")) return false;
  const IBinaryReadStream* const stream = manifest;
  std::wstring dropped;
  stream->seek(0);
  for (int i = 0; i < 3; ++i) read(stream, dropped);  // these are the asset's name and guids
  read(stream, typeId);
  QV_CHECK(!typeId.empty(), "!strAssetTypeId.empty()");
  QV_CHECK(AssetTypeMgr::get()->assetType(typeId), "AssetTypeMgr::get()->assetType(strAssetTypeId)");
  return !typeId.empty();
}
}
