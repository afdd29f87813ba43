#include "DataModel/Migration/AssetMigrator.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetAdapter.h"
#include "DataModel/Migration/Impl/MigratorImpl.h"
#include "DataModel/Migration/Impl/MigratorRegistry.h"

#include <utility>

namespace Qv {
AssetMigrator::AssetMigrator(std::string name) : ObjectMigrator(std::move(name)) {}

void AssetMigrator::registerAssetMigrator(const std::string& name, AssetMigrator* (&factory)()) {
  MigratorRegistry<AssetMigrator>::add(name, factory);
}

AssetMigrator* AssetMigrator::createRegisteredMigrator(const std::string& name, Asset* asset) {
  AssetMigrator* const migrator = MigratorRegistry<AssetMigrator>::create(name);
  if (migrator) migrator->asset(asset);
  return migrator;
}

void AssetMigrator::onPreMigrate() {
  if (m_pAsset && m_pAsset->adapter()) m_pAsset->adapter()->onPreMigrate(name());
}

void AssetMigrator::onPostMigrate() {
  if (m_pAsset && m_pAsset->adapter()) m_pAsset->adapter()->onPostMigrate(name());
  impl()->deleteValueHelpers();
}

void AssetMigrator::run() {
  onPreMigrate();
  migrate();
  onPostMigrate();
}
}
