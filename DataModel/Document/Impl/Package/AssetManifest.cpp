// manifest  = name wstr, guid uuid, revision uuid, typeId str, V u32,
//             V > 4: n u32, (module str, number u32){n}; else: u32, number u32 of both "Server" and "Application"
//             baseServerTypeId str, hidden bool, [hidden: parent uuid], [V > 11: subTypeId str],
//             [V > 14: n u32, (key str, value wstr){n}], n u32, reference{n}, nextSegmentId u32, n u32, segment{n}
// reference = link name wstr, target asset uuid, its revision uuid, useCount u32, [V > 12: linkType u32],
//             [V > 14: physical change uuid]
// segment   = id u32, name str, typeId str; V <= 17: short type ids
#include "DataModel/Document/Impl/Package/AssetManifest.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/Package/ManifestFields.h"
#include "DataModel/Document/Impl/Package/ManifestStreamCreators.h"
#include "DataModel/Migration/MigrationInfo.h"
#include "DataModel/Stream/XmlManifestStream.h"
#include "Platform/Streams/ZipFolder.h"

namespace Qv {
namespace {
template <class Fields>
void migratorNumbers(Fields& field, AssetManifest& m) {
  if (m.persistedVersion > 4) return field.map(m.maxMigratorNumbers);
  unsigned unused = 0;
  field(unused);
  unsigned& number = m.maxMigratorNumbers[AssetMigrationInfo::appModuleName()];
  field(number);
  m.maxMigratorNumbers[AssetMigrationInfo::serverModuleName()] = number;
}

template <class Fields>
bool allFields(Fields& field, AssetManifest& m) {
  field(m.name);
  field(m.guid);
  field(m.revisionGuid);
  field(m.typeId);
  field(m.persistedVersion);
  const unsigned version = m.persistedVersion;
  if (Fields::reads && version > Document::latestPersistedVersion()) return false;
  migratorNumbers(field, m);
  field(m.baseServerTypeId);
  field(m.isHidden);
  if (m.isHidden) field(m.parentGuid);
  if (version > 11) field(m.subTypeId);
  if (version > 14) field.map(m.properties);
  field.list(m.references, [&](AssetManifest::Reference& reference) {
    field(reference.linkName);
    field(reference.targetAsset);
    field(reference.targetRevision);
    field(reference.useCount);
    if (version > 12) field(reference.linkType);
    if (version > 14) field(reference.physicalChange);
  });
  field(m.nextSegmentId);
  field.list(m.segments, [&](AssetManifest::StoredSegment& segment) {
    field(segment.id);
    field(segment.name);
    field(segment.typeId);
  });
  return true;
}
}

std::optional<AssetManifest> AssetManifest::storedIn(ZipFolder& folder) {
  AssetManifest stored;
  XMLDocument document(false);
  if (const IBinaryReadStream* const stream = AssetManifestStreamCreator(&folder).openManifestStream())
    stored.read(stream);
  else if (folder.extractPartToXmlDoc(document, XmlManifestStream::manifestFileName()))
    stored.read(document.root());
  else
    return std::nullopt;
  return stored;
}

bool AssetManifest::read(const IBinaryReadStream* stream) {
  ManifestReader fields(stream);
  return allFields(fields, *this);
}

void AssetManifest::write(IBinaryWriteStream* stream) {
  ManifestWriter fields(stream);
  allFields(fields, *this);
}
}
