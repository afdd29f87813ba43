#pragma once
// The entity that holds an asset's settings: a root of one of its segments. Derived classes add the settings.
#include "DataModel/entity/ConcreteEntityMetaType.h"

namespace Qv {
class AssetSettings : public Entity {
  QV_ENTITY_CLASS(AssetSettings)

public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  static MemberSet* memberSet() { return s_metaType()->memberSet(); }
  static StrongRef<AssetSettings> find(Segment*);  // null when the segment has no settings
  static const std::string& segmentRootId();       // always "AssetSettings"
  // The class has no older versions, so these three have no effect, and the helper is always null.
  void createMigrationHelper() {}
  bool deleteMigrationHelper() { return false; }
  MigrationHelper*& migrationHelper() { return m_pMigrationHelper; }

protected:
  explicit AssetSettings(Segment*);  // makes the new entity the segment's settings root
  AssetSettings(Segment*, uint64 id);
  std::wstring onToString() override;
  void version(std::uint32_t version) { migratingVersion(s_metaType(), version); }

private:
  MigrationHelper* m_pMigrationHelper = nullptr;
};
using AssetSettingsMetaType = ConcreteEntityMetaType<AssetSettings>;
}
