#pragma once
// A kind of asset. The application and its add-ins make the types. A type must outlive all assets of its kind.
#include "DataModel/Migration/MigrationInfo.h"
#include "DataModel/Segment/SegmentType.h"
#include "Platform/Objects/Locks.h"
#include "Platform/Objects/SerializableObject.h"

#include <cstdint>
#include <initializer_list>
#include <string>
#include <utility>
#include <vector>

namespace Qv {
class ImageSetResource;

class AssetType : public SerializableObject {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  AssetType(const std::wstring& name, const std::string& identifier, const std::string& baseServerIdentifier,
            const std::string& addIn, const std::string& defaultDocType,
            std::initializer_list<SegmentType::EVelkornType> segmentTypesInOrder, bool hidden = false,
            ImageSetResource* icon = nullptr, bool builtIn = false);
  ~AssetType() override;
  AssetType(const AssetType&) = delete;
  AssetType& operator=(const AssetType&) = delete;

  // Each is null when no add-in provides such a type.
  static AssetType* defaultCommonDataServerAssetType();
  static AssetType* defaultComponentServerAssetType();
  static AssetType* unitTestAssetType();

  const std::wstring& name() const { return m_name; }
  const std::string& identifier() const { return m_identifier; }  // identifies the type in the registry and in files
  // Where this type isn't registered, the type with this identifier replaces it.
  const std::string& baseServerIdentifier() const { return m_baseServerIdentifier; }
  const std::string& addIn() const { return m_addIn; }
  const std::string& defaultDocType() const { return m_defaultDocType; }
  bool isHidden() const { return m_bHidden; }
  ImageSetResource* icon() const { return m_pIcon; }  // the type doesn't own the icon
  bool isBuiltIn() const { return m_bBuiltIn; }
  const std::vector<SegmentType::EVelkornType>& segmentTypesInOrder() const { return m_segmentTypesInOrder; }
  std::wstring toString() const;

  // Declarations of migrators. An empty module name means the application.
  void appendAssetMigrator(const std::string& name, unsigned number, const std::string& author,
                           const std::string& description, const std::string& module);
  void appendDelayedAssetMigrator(const std::string& name, unsigned number, const std::string& author,
                                  const std::string& description, const std::string& module);
  void insertAssetMigrator(const std::string& name, unsigned number, const std::string& author,
                           const std::string& description, const std::string& anchor, bool after,
                           const std::string& module);
  void insertDelayedAssetMigrator(const std::string& name, unsigned number, const std::string& author,
                                  const std::string& description, const std::string& anchor, bool after,
                                  const std::string& module);
  void eraseAssetMigrator(const std::string& name, bool delayed);

  // Data of these software versions is not migrated. A release (x.y.0) stands for all of its builds.
  void disallowMigration(const std::string& version);
  void disallowMigration(const std::string& from, const std::string& to);
  bool migrationDisallowed(const std::string& version) const;

protected:
  friend class AssetImpl;
  friend class AssetManifestLoader;
  friend class AssetManifestSaver;
  friend class AssetMigrators;
  friend class MaxMigratorStateValidator;
  friend class MigrationDebugHelper;
  friend class MigrationUnitTestContext;
  friend class TextCmdAssetMgtallowMigration;
  friend class TextCmdMetaTypesDumpData;
  friend class XmlDocumentStreamer;
  const std::vector<AssetMigrationInfo>& assetMigrationInfos() const { return m_assetMigrationInfos; }
  const std::vector<AssetMigrationInfo>& delayedAssetMigrationInfos() const { return m_delayedAssetMigrationInfos; }
  const MaxMigratorNumbers& maxMigratorNumbers() const { return m_maxMigratorNumbers; }
  unsigned maxMigratorNumber(const std::string& module) const { return m_maxMigratorNumbers.of(module); }
  void maxMigratorNumber(const std::string& module, unsigned number) { m_maxMigratorNumbers[module] = number; }
  unsigned maxServerMigratorNumber() const { return maxMigratorNumber(AssetMigrationInfo::serverModuleName()); }
  void maxServerMigratorNumber(unsigned number) { maxMigratorNumber(AssetMigrationInfo::serverModuleName(), number); }
  void appendServerAssetMigrator(const std::string& name, unsigned number, const std::string& author,
                                 const std::string& description);
  void appendServerAssetMigrators();
  void allowMigration(const std::string& version);
  SerializableObjectFactory* onGetSerializableFactory() const override;

private:
  std::wstring m_name;
  std::string m_identifier;
  std::string m_baseServerIdentifier;
  std::string m_addIn;
  std::string m_defaultDocType;
  bool m_bHidden;
  ImageSetResource* m_pIcon;
  bool m_bBuiltIn;
  std::vector<AssetMigrationInfo> m_assetMigrationInfos;
  std::vector<AssetMigrationInfo> m_delayedAssetMigrationInfos;
  MaxMigratorNumbers m_maxMigratorNumbers;
  // First and last version of each range, packed into numbers.
  std::vector<std::pair<std::uint64_t, std::uint64_t>> m_migrationDisallowedVersions;
  std::vector<SegmentType::EVelkornType> m_segmentTypesInOrder;
};

// Any thread may use it, since documents that open in parallel look up types, and may make a built-in one.
class AssetTypeMgr {
public:
  static AssetTypeMgr* get();
  AssetType* assetType(const std::string& identifier) const;
  AssetType* assetType(unsigned index) const;
  unsigned assetTypes() const;
  AssetType* bestAssetType(const std::string& startOfIdentifier) const;  // null when several types match

private:
  friend class AssetType;
  AssetTypeMgr() = default;
  void registerType(AssetType*);
  void unregisterType(AssetType*);

  mutable LockWord m_lock;
  std::vector<AssetType*> m_types;
};

class AssetTypeSerializableObjectFactory : public SerializableObjectFactory {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  static AssetTypeSerializableObjectFactory* singleton();
  static const UniqueString* getFactoryName();
  std::wstring onSerialize(const SerializableObject*) const override;  // returns the type's identifier
  void onPreDelete(SerializableObject*) override {}
  SerializableObject* onDeserialize(const std::wstring&) const override;

private:
  AssetTypeSerializableObjectFactory();
};

namespace AssetSDK {
AssetType* assetType(const std::string& identifier);
const std::string& assetTypeIdentifier(const AssetType*);
AssetType* bestAssetType(const std::string& startOfIdentifier);
}
}
