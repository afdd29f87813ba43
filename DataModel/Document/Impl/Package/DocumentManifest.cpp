// manifest = geLibVersion str, typeId str, [typeId: name wstr, extension wstr, description wstr],
//            identifier uuid, currentVersion uuid, legacy u32 (1234; V <= 16: the software version), V u32,
//            [V > 16: software version u64],
//            V >= 6: n u32, (module str, number u32){n}; V 1 to 5: number u32 of "Application"; V 0: nothing, it is 1
//            n u32, earlier version uuid{n}, hasLinks bool, [hasLinks: links],
//            active asset uuid, n u32, visible asset wstr{n}, n u32, hidden asset wstr{n},
//            [V > 2: name follows file bool, [not so: name wstr]], [V > 19: lineage URL wstr]
#include "DataModel/Document/Impl/Package/DocumentManifest.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/Package/ManifestFields.h"
#include "DataModel/Migration/MigrationInfo.h"
#include "Platform/Base/SoftwareVersion.h"

namespace Qv {
namespace {
template <class Fields>
void softwareVersion(Fields& field, DocumentManifest& m) {
  unsigned legacy = m.m_nPersistedVersion > 16 ? 1234 : SoftwareVersion::convert(m.m_softwareVersion);
  field(legacy);
  field(m.m_nPersistedVersion);
  if (m.m_nPersistedVersion > 16)
    field(m.m_softwareVersion);
  else if (Fields::reads)
    m.m_softwareVersion = SoftwareVersion::versionInfo(legacy).versionNumber();
}

template <class Fields>
void migratorNumbers(Fields& field, DocumentManifest& m) {
  if (m.m_nPersistedVersion >= 6) return field.map(m.m_maxMigratorNumbers);
  unsigned& number = m.m_maxMigratorNumbers.try_emplace(DocumentMigrationInfo::appModuleName(), 1).first->second;
  if (m.m_nPersistedVersion > 0) field(number);
}

template <class Fields>
bool allFields(Fields& field, DocumentManifest& m, const DocumentManifest::Links& links) {
  field(m.m_geLibVersion);
  field(m.m_docTypeId);
  if (!m.m_docTypeId.empty()) {
    field(m.m_docTypeName);
    field(m.m_docTypeExtension);
    field(m.m_docTypeDescription);
  }
  field(m.m_docIdentifier);
  field(m.m_versionGuid);
  softwareVersion(field, m);
  if (Fields::reads && m.m_nPersistedVersion > Document::latestPersistedVersion()) return false;
  migratorNumbers(field, m);
  field.list(m.m_previousVersions, field);
  if (!links()) return false;
  field(m.m_activeAssetGuid);
  field.list(m.m_visibleAssetNames, field);
  field.list(m.m_hiddenAssetNames, field);
  if (m.m_nPersistedVersion > 2) field(m.m_bNameFollowsFile);
  if (m.m_nPersistedVersion > 2 && !m.m_bNameFollowsFile) field(m.m_documentName);
  if (m.m_nPersistedVersion > 19) field(m.m_lineageSnapshot);
  return true;
}
}

bool DocumentManifest::read(const IBinaryReadStream* stream, const Links& links) {
  ManifestReader fields(stream);
  return allFields(fields, *this, links);
}

bool DocumentManifest::write(IBinaryWriteStream* stream, const Links& links) {
  ManifestWriter fields(stream);
  return allFields(fields, *this, links);
}
}
