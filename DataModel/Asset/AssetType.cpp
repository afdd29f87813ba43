#include "DataModel/Asset/AssetType.h"

#include "DataModel/Asset/AssetEventSource.h"
#include "DataModel/Document/DocumentType.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/SoftwareVersion.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/Delivery.h"
#include "Platform/Objects/AddIn.h"
#include "Platform/Objects/Operations.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(AssetType, "Qv::AssetType", SerializableObject)
QV_IMPLEMENT_INTERFACE(AssetTypeSerializableObjectFactory, "AssetTypeSerializableObjectFactory",
                       SerializableObjectFactory)

namespace {
// A built-in type with its segment types. It is hidden, and no event announces its registration.
struct BuiltInType {
  BuiltInType(const std::wstring& name, const std::string& identifier, const std::string& addIn,
              const std::string& defaultDocType)
      : type(name, identifier, "", addIn, defaultDocType,
             {SegmentType::eBrowser, SegmentType::eDesign, SegmentType::eZOR}, /*hidden*/ true, nullptr,
             /*builtIn*/ true) {}
  explicit BuiltInType(const AddIn* addIn)
      : BuiltInType(addIn->assetTypeName(), addIn->assetTypeId(), addIn->assetTypeAddinId(), addIn->defaultDocType()) {}

  AssetType type;
  SegmentType design{&type, SegmentType::eDesign, true};
  SegmentType browser{&type, SegmentType::eBrowser, true};
  SegmentType zor{&type, SegmentType::eZOR, true};
};

struct ServerMigrator {
  unsigned number;
  const char* name;
  const char* description;
};
constexpr ServerMigrator serverMigrators[] = {
    {1, "MigrateSketchesHighWaterMark", "Establish m_creationIndex in Sketch and m_highWaterMark in Sketches"},
    {2, "MigrateJointOccurrenceDimensions",
     "Create dimensions in JointOccurrence that were previously treated like scene data"},
    {3, "MigrateComponentWorkGeometries", "Combine work geometries in a single WorkGeometries container"},
    {4, "FixOverridesToBelongToRootComponent", "Fix Overrides so they belong to the Root Component"},
    {5, "MigrateMotionStudyOperandJointDOFPointer", "Replace MotionStudyOperand pointer member to JointDOF with enum"},
    {6, "MigrateJointDOFRelationshipJointOccurrences", "Replace JointDOFRelationship refs to two JointOccurrences"},
    {7, "MigrateBodyFaceColors",
     "Replace the entity ids of faces by attributes of the geometric modelling kernel when face colours are defined"},
    {8, "MigrateTrackedOccurrence", "Demote the scope from trackedOccurrence to occurrenceRecipe"},
    {9, "ComponentInstanceAssertMigrator",
     "Migrate transform in ComponentInstance to make sure the root component instance has identity transform"},
    {10, "RegisterPhysicalMaterialOnAssetCopy",
     "Register Physical Material with KalmoraAssetManager when copying Assets"},
    {11, "RegisterPhysicalMaterialOverridesMaterial",
     "Register Visual Material inside a Physical Material Override with KalmoraAssetManager when loading older files"},
    {12, "RegisterVisualMaterialOverridesMaterial",
     "Register Visual Material inside a Visual Material Override with KalmoraAssetManager when loading older files"},
    {13, "RegisterBodyMaterial", "Register Material inside a Body with KalmoraAssetManager when loading older files"},
    {14, "RegisterComponentBaseMaterial",
     "Register Material inside a ComponentBase with KalmoraAssetManager when loading older files"},
    {20, "RemoveInvalidOverrides", "Remove invalid overrides that point to a null component instance"},
    {23, "Line3DAssetMigrator", "Initialize line's direction"},
    {25, "FixDuplicateCompPersistentId",
     "Fix those legacy kestrune translated documents which contain duplicate Component Persisted Id, the migrator will "
     "generate a new one with its entity Id"},
    {26, "RecalculateMaterialUseCounts",
     "Recalculate the ref counts of all materials in this Asset - fixes ref count issues with face colors and others"},
    {27, "MigrateBodyTextureMapping", "Create the texture mapping on the body"},
    {28, "MigrateSubDSurfaceTextureMapping", "Create the texture mapping on the sub-division surface"},
    {29, "MigrateJointOriginImplicit",
     "Remove implicit joint origins -- now they are REALLY implicit for xref support"},
    {30, "MigrateParameterTableForSearchHelper",
     "Create parameter search helper and subscribe parameters for old data."},
    {31, "MigrateUnitSystemAddedPercent", "Added new base unit - %"},
    {33, "MigrateSnapshots", "Updating snapshot"},
    {34, "MigrateUnitSystemAddedPieces", "Added new base unit - pcs"},
    {35, "MigrateZORRef", "Set up ZORRef in migrating files"},
};
}

AssetType::AssetType(const std::wstring& name, const std::string& identifier, const std::string& baseServerIdentifier,
                     const std::string& addIn, const std::string& defaultDocType,
                     std::initializer_list<SegmentType::EVelkornType> segmentTypesInOrder, bool hidden,
                     ImageSetResource* icon, bool builtIn)
    : m_name(name),
      m_identifier(identifier),
      m_baseServerIdentifier(baseServerIdentifier),
      m_addIn(addIn),
      m_defaultDocType(defaultDocType),
      m_bHidden(hidden),
      m_pIcon(icon),
      m_bBuiltIn(builtIn),
      m_maxMigratorNumbers{{AssetMigrationInfo::serverModuleName(), 1}, {AssetMigrationInfo::appModuleName(), 1}},
      m_segmentTypesInOrder(segmentTypesInOrder) {
  AssetTypeMgr::get()->registerType(this);
  appendServerAssetMigrators();
}

AssetType::~AssetType() {
  if (!OperationContext::isOperationActive(OperationContext::eShutdown)) AssetTypeMgr::get()->unregisterType(this);
}

AssetType* AssetType::unitTestAssetType() {
  static BuiltInType type(L"UnitTestAssetType", "UnitTestAssetTypeId", "",
                          DocumentType::unitTestDocumentType()->identifier());
  return &type.type;
}

AssetType* AssetType::defaultCommonDataServerAssetType() {
  const AddIn* const addIn = AddInMgr::defaultCommonDataServerAddIn();
  if (!addIn) return nullptr;
  DocumentType::defaultDocumentType();  // the default document type must exist before the asset type
  static BuiltInType type(addIn);
  return &type.type;
}

AssetType* AssetType::defaultComponentServerAssetType() {
  const AddIn* const addIn = AddInMgr::defaultComponentServerAddIn();
  if (!addIn) return nullptr;
  static BuiltInType type(addIn);
  return &type.type;
}

std::wstring AssetType::toString() const {
  return formatText(L"AssetType Name: %1% Identifier: %2%, Add-in: %3% Default Doc Type: %4%", m_name, m_identifier,
                    m_addIn, m_defaultDocType);
}

SerializableObjectFactory* AssetType::onGetSerializableFactory() const {
  return AssetTypeSerializableObjectFactory::singleton();
}

// ---- Migrators ----

void AssetType::appendAssetMigrator(const std::string& name, unsigned number, const std::string& author,
                                    const std::string& description, const std::string& module) {
  m_maxMigratorNumbers.append(m_assetMigrationInfos, {name, number, author, description, false, module, nullptr});
}

void AssetType::appendDelayedAssetMigrator(const std::string& name, unsigned number, const std::string& author,
                                           const std::string& description, const std::string& module) {
  m_maxMigratorNumbers.append(m_delayedAssetMigrationInfos,
                              {name, number, author, description, false, module, nullptr});
}

void AssetType::insertAssetMigrator(const std::string& name, unsigned number, const std::string& author,
                                    const std::string& description, const std::string& anchor, bool after,
                                    const std::string& module) {
  m_maxMigratorNumbers.insert(m_assetMigrationInfos, {name, number, author, description, false, module, nullptr},
                              anchor, after);
}

void AssetType::insertDelayedAssetMigrator(const std::string& name, unsigned number, const std::string& author,
                                           const std::string& description, const std::string& anchor, bool after,
                                           const std::string& module) {
  m_maxMigratorNumbers.insert(m_delayedAssetMigrationInfos, {name, number, author, description, false, module, nullptr},
                              anchor, after);
}

void AssetType::eraseAssetMigrator(const std::string& name, bool delayed) {
  m_maxMigratorNumbers.erase(delayed ? m_delayedAssetMigrationInfos : m_assetMigrationInfos, name,
                             delayed ? m_assetMigrationInfos : m_delayedAssetMigrationInfos);
}

void AssetType::appendServerAssetMigrator(const std::string& name, unsigned number, const std::string& author,
                                          const std::string& description) {
  m_maxMigratorNumbers.append(m_assetMigrationInfos, {name, number, author, description, true, "", nullptr});
}

void AssetType::appendServerAssetMigrators() {
  for (const ServerMigrator& migrator : serverMigrators)
    appendServerAssetMigrator(migrator.name, migrator.number, "", migrator.description);
}

void AssetType::disallowMigration(const std::string& version) { disallowMigration(version, version); }

void AssetType::disallowMigration(const std::string& from, const std::string& to) {
  const auto first = SoftwareVersion::versionInfo(from).versionNumber();
  const auto last = SoftwareVersion::versionInfo(to).versionNumber();
  if (first <= last) m_migrationDisallowedVersions.emplace_back(first, last);
}

void AssetType::allowMigration(const std::string& text) {
  const auto version = SoftwareVersion::versionInfo(text).versionNumber();
  std::vector<std::pair<std::uint64_t, std::uint64_t>> left;
  for (const auto& [first, last] : m_migrationDisallowedVersions) {
    if (version < first || version > last) {
      left.emplace_back(first, last);
      continue;
    }
    if (first < version) left.emplace_back(first, version - 1);
    if (version < last) left.emplace_back(version + 1, last);
  }
  m_migrationDisallowedVersions = std::move(left);
}

bool AssetType::migrationDisallowed(const std::string& text) const {
  if (m_migrationDisallowedVersions.empty()) return false;
  const auto version = SoftwareVersion::versionInfo(text);
  const auto own = version.versionNumber();
  const auto release = SoftwareVersion::VersionInfo(version.majorNumber(), version.minorNumber(), 0).versionNumber();
  return std::any_of(
      m_migrationDisallowedVersions.begin(), m_migrationDisallowedVersions.end(), [&](const auto& range) {
        return (range.first <= release && release <= range.second) || (range.first <= own && own <= range.second);
      });
}

// ---- Registry ----

AssetTypeMgr* AssetTypeMgr::get() {
  static AssetTypeMgr mgr;
  return &mgr;
}

AssetType* AssetTypeMgr::assetType(unsigned index) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  return m_types[index];
}

unsigned AssetTypeMgr::assetTypes() const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  return static_cast<unsigned>(m_types.size());
}

AssetType* AssetTypeMgr::assetType(const std::string& identifier) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  for (AssetType* const type : m_types)
    if (type->identifier() == identifier) return type;
  return nullptr;
}

AssetType* AssetTypeMgr::bestAssetType(const std::string& startOfIdentifier) const {
  ScopedLock lock(m_lock, ScopedLock::eReader);
  AssetType* best = nullptr;
  for (AssetType* const type : m_types) {
    if (!startsWithIgnoreCase(type->identifier(), startOfIdentifier)) continue;
    if (best) return nullptr;
    best = type;
  }
  return best;
}

void AssetTypeMgr::registerType(AssetType* type) {
  {
    ScopedLock lock(m_lock, ScopedLock::eWriter);
    m_types.push_back(type);
  }
  if (type->isBuiltIn()) return;
  const Irrevocable irrevocable;
  AssetTypeEvent event(type, Event::eAfter);
  AssetEventSource::get()->fireAssetTypeRegistered(&event);
}

void AssetTypeMgr::unregisterType(AssetType* type) {
  {
    ScopedLock lock(m_lock, ScopedLock::eWriter);
    const auto found = std::find(m_types.begin(), m_types.end(), type);
    if (found != m_types.end()) m_types.erase(found);
  }
  if (type->isBuiltIn()) return;
  const Irrevocable irrevocable;
  AssetTypeEvent event(type, Event::eAfter);
  AssetEventSource::get()->fireAssetTypeUnregistered(&event);
}

namespace AssetSDK {
AssetType* assetType(const std::string& identifier) { return AssetTypeMgr::get()->assetType(identifier); }
const std::string& assetTypeIdentifier(const AssetType* type) { return type->identifier(); }
AssetType* bestAssetType(const std::string& start) { return AssetTypeMgr::get()->bestAssetType(start); }
}

// ---- Types as texts ----

AssetTypeSerializableObjectFactory::AssetTypeSerializableObjectFactory()
    : SerializableObjectFactory(getFactoryName()) {}

AssetTypeSerializableObjectFactory* AssetTypeSerializableObjectFactory::singleton() {
  static AssetTypeSerializableObjectFactory factory;
  return &factory;
}

const UniqueString* AssetTypeSerializableObjectFactory::getFactoryName() {
  static const UniqueString* const name = UniqueString::find("AssetTypeSerializableObjectFactory", true);
  return name;
}

std::wstring AssetTypeSerializableObjectFactory::onSerialize(const SerializableObject* object) const {
  const void* const type = object ? object->isSameOrDerivedFrom(AssetType::interfaceId()) : nullptr;
  if (!type) return L"AssetTypeSerializableObjectFactory::onSerialize failed";
  return ToIString(static_cast<const AssetType*>(type)->identifier());
}

SerializableObject* AssetTypeSerializableObjectFactory::onDeserialize(const std::wstring& text) const {
  return AssetTypeMgr::get()->assetType(ToHString(text));
}
}
