/*
 * Builds the types of segments, gives them their migrators and finds them again by identifier. A
 * type made for an asset type derives its identifier from that asset type and its kind, and a
 * lookup by asset type derives the same text, so both must go through identifierFor(). A
 * constructor that registers its type sets the identifier first, because the registry uses it as
 * the key. Registered types made by kind also take the server migrators of that kind from a fixed
 * table.
 */
#include "DataModel/Segment/SegmentType.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetType.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/Operations.h"

namespace Qv {
namespace {
struct ServerMigrator {
  SegmentType::EVelkornType type;
  unsigned number;
  const char* name;
  const char* description;
};
// Gives null for the unknown, transient and add-in kinds. identifierFor() and the lookup by asset
// type use that null as their test for a kind without a short name.
const char* nativeName(SegmentType::EVelkornType type) {
  switch (type) {
    case SegmentType::eDesign: return "Design";
    case SegmentType::eZOR: return "ZOR";
    case SegmentType::eBrowser: return "Browser";
    default: return nullptr;
  }
}

// A kind without a short name takes the asset type's own identifier. For "OrvidaAssetType",
// eBrowser gives "OrvidaBrowserSegmentType" and eAddIn gives "OrvidaAssetType".
std::string identifierFor(const AssetType* assetType, SegmentType::EVelkornType type) {
  const char* const name = nativeName(type);
  return name ? legacySegmentTypeId(assetType->identifier(), name) : assetType->identifier();
}

// The numbers start again at 1 for each kind, and a type gets its rows in the order of this table.
// Being constexpr, the table is ready even for types made during static initialization.
constexpr ServerMigrator serverMigrators[] = {
    {SegmentType::eDesign, 1, "CommonDataAssetSettingsMigrator", "Migrate drawing standard to PMI Settings"},
    {SegmentType::eDesign, 2, "ZORRefSegmentMigrator", "Migrate ZORRef referenced entity"},
    {SegmentType::eDesign, 3, "WireframeAnnotationSegmentMigrator",
     "Migrate geometry from WireframeAnnotation to parent class PMIAnnotation"},
    {SegmentType::eDesign, 4, "DCFACTMigratorToCI", "Migrate ZOR Instance to CI in Source Occurrence Filter"},
    {SegmentType::eDesign, 5, "DCFACTMigratorToCorrectInstance", "Migrate SOF's ZORRef so it points at ZOR structures"},
    {SegmentType::eDesign, 6, "OrvidaComponentZORIdentifier",
     "Migrate ZORIdentifier from OrvidaComponent to ZORComponent"},
    {SegmentType::eBrowser, 1, "PersistBrowserRootMigrator", "Migrate legacy string entries"},
};
}

// The library itself calls nativeName(), since types are made before this global map.
const std::map<int, std::string> segmentTypeNames = {{SegmentType::eDesign, nativeName(SegmentType::eDesign)},
                                                     {SegmentType::eZOR, nativeName(SegmentType::eZOR)},
                                                     {SegmentType::eBrowser, nativeName(SegmentType::eBrowser)}};

// For example, "OrvidaAssetType" and "Design" give "OrvidaDesignSegmentType".
std::string legacySegmentTypeId(const std::string& assetTypeIdentifier, const std::string& shortName) {
  constexpr std::string_view part = "AssetType", newPart = "SegmentType";
  // find() gives npos when the part is missing, and min() turns that into the length, so the whole
  // identifier stays in front. "Foo" and "ZOR" then give "FooZORSegmentType".
  const auto at = std::min(assetTypeIdentifier.find(part), assetTypeIdentifier.size());
  std::string identifier;
  identifier.reserve(assetTypeIdentifier.size() + shortName.size() + newPart.size());
  identifier.append(assetTypeIdentifier, 0, at).append(shortName).append(newPart);
  // Text behind the part is kept: with "OrvidaAssetTypeX" and "Design", at is 6 and copying
  // resumes at 6 + 9 = 15, which gives "OrvidaDesignSegmentTypeX". Without the check, a missing
  // part would start the copy past the end and append() would throw.
  if (at != assetTypeIdentifier.size()) identifier.append(assetTypeIdentifier, at + part.size());
  return identifier;
}

SegmentType::SegmentType(const std::string& identifier, const std::string& addIn, bool transacting)
    : m_identifier(identifier), m_addIn(addIn), m_velkornType(eAddIn), m_bTransacting(transacting) {
  m_maxMigratorNumbers = {{SegmentMigrationInfo::appModuleName(), 1}, {SegmentMigrationInfo::serverModuleName(), 1}};
  SegmentTypeMgr::get()->registerType(this);
}

SegmentType::SegmentType(const std::string& identifier, EVelkornType type, bool transacting)
    : m_identifier(identifier),
      m_velkornType(type),
      m_bTransacting(transacting),
      m_bTransient(type == eTransient || type == eTransientTransacted) {
  m_maxMigratorNumbers = {{SegmentMigrationInfo::appModuleName(), 1}, {SegmentMigrationInfo::serverModuleName(), 1}};
  SegmentTypeMgr::get()->registerType(this);
  appendServerSegmentMigrators();
}

// Makes a type of a temporary kind. It belongs to no asset type, so the manager doesn't know it.
SegmentType::SegmentType(const AssetType* assetType, EVelkornType type, bool transacting)
    : m_addIn(assetType ? assetType->addIn() : std::string()), m_velkornType(type), m_bTransacting(transacting) {
  // Without an asset type, or for a temporary kind, the identifier stays empty and the type gets
  // neither a place in the registry nor migrators.
  if (!assetType || isTempSegmentType(type)) return;
  m_identifier = identifierFor(assetType, type);
  const auto& listed = assetType->segmentTypesInOrder();
  if (std::find(listed.begin(), listed.end(), type) == listed.end())
    QV_ALERT(formatText(std::wstring(L"EVelkornType of SegmentType [%1%] is not present in AssetType [%2%]. "
                                     L"Please include it in segmentTypeOrder, where the AssetType object is "
                                     L"created."),
                        m_identifier, assetType->identifier()));
  m_maxMigratorNumbers = {{SegmentMigrationInfo::appModuleName(), 1}, {SegmentMigrationInfo::serverModuleName(), 1}};
  SegmentTypeMgr::get()->registerType(this);
  appendServerSegmentMigrators();
}

SegmentType::~SegmentType() {
  // During a shutdown the entry stays in the registry, so pointers from there must not be followed
  // once their types are being destroyed.
  if (!OperationContext::isOperationActive(OperationContext::eShutdown)) SegmentTypeMgr::get()->unregisterType(this);
}

std::wstring SegmentType::toString() const {
  return formatText(std::wstring(L"SegmentType Identifier: %1%, Type: %2%, Add-in: %3%"), m_identifier, m_velkornType,
                    m_addIn);
}

void SegmentType::appendSegmentMigrator(const std::string& name, unsigned number, const std::string& author,
                                        const std::string& description, const std::string& module) {
  m_maxMigratorNumbers.append(m_segmentMigrationInfos,
                              SegmentMigrationInfo(name, number, author, description, /*server*/ false, module));
}

void SegmentType::insertSegmentMigrator(const std::string& name, unsigned number, const std::string& author,
                                        const std::string& description, const std::string& anchor, bool after,
                                        const std::string& module) {
  m_maxMigratorNumbers.insert(m_segmentMigrationInfos,
                              SegmentMigrationInfo(name, number, author, description, /*server*/ false, module), anchor,
                              after);
}

void SegmentType::eraseSegmentMigrator(const std::string& name) {
  m_maxMigratorNumbers.erase(m_segmentMigrationInfos, name);
}

void SegmentType::appendServerSegmentMigrator(const std::string& name, unsigned number, const std::string& author,
                                              const std::string& description) {
  m_maxMigratorNumbers.append(m_segmentMigrationInfos,
                              SegmentMigrationInfo(name, number, author, description, /*server*/ true, {}));
}

// Picks the rows whose kind matches: a design type gets six, a browser type one and a ZOR type
// none. Call it once for a type, since a second call would append the same rows again.
void SegmentType::appendServerSegmentMigrators() {
  for (const ServerMigrator& migrator : serverMigrators)
    if (migrator.type == m_velkornType)
      appendServerSegmentMigrator(migrator.name, migrator.number, "Data model", migrator.description);
}

// ---- the registry ----

SegmentTypeMgr* SegmentTypeMgr::get() {
  // The manager is made at the first call and is never destroyed. So types that are static objects
  // can register before main() and unregister at exit, whatever the order in which static objects
  // come and go.
  static auto& mgr = *new SegmentTypeMgr;
  return &mgr;
}

void SegmentTypeMgr::registerType(SegmentType* type) { m_types.emplace(type->identifier(), type); }

void SegmentTypeMgr::unregisterType(SegmentType* type) { m_types.erase(type->identifier()); }

SegmentType* SegmentTypeMgr::segmentType(const std::string& identifier) const {
  const auto found = m_types.find(identifier);
  return found == m_types.end() ? nullptr : found->second;
}

SegmentType* SegmentTypeMgr::segmentType(const AssetType* assetType, SegmentType::EVelkornType type) const {
  // Without the test for a short name, a transient or add-in kind would be looked up under the
  // asset type's own identifier.
  return assetType && nativeName(type) ? segmentType(identifierFor(assetType, type)) : nullptr;
}

SegmentType* SegmentTypeMgr::segmentType(const Asset* asset, SegmentType::EVelkornType type) const {
  // The asset must not be null. Its asset type may be, and then the result is null.
  return segmentType(asset->assetType(), type);
}

SegmentType* SegmentTypeMgr::getUnknownSegmentType() const { return segmentType("Unknown"); }
SegmentType* SegmentTypeMgr::getTransientSegmentType() const { return segmentType("Transient"); }
SegmentType* SegmentTypeMgr::getTransientTransactedSegmentType() const { return segmentType("TransientTransacted"); }

void SegmentTypeMgr::types(std::vector<SegmentType*>& types) const {
  if (types.capacity() < m_types.size()) types.reserve(m_types.size());
  for (const auto& [identifier, type] : m_types) types.push_back(type);
}
}
