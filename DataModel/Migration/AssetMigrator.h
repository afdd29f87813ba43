#pragma once
// A migrator that runs once over an asset, after the migrators of its segments. Different assets may be migrated on
// several threads at once.
#include "DataModel/Migration/ObjectMigrator.h"

namespace Qv {
class Asset;

class AssetMigrator : public ObjectMigrator {
public:
  // Registers a class under the name that its default constructor gives it, before any document is opened.
  template <class T>
  static void registerClass() {
    registerAssetMigrator(
        T().name(), *+[]() -> AssetMigrator* { return new T; });
  }

  explicit AssetMigrator(std::string name);
  Asset* asset() const { return m_pAsset; }

  // run() calls these before and after migrate(). They notify the asset's adapter, and onPostMigrate also deletes the
  // helpers of the values.
  void onPreMigrate();
  void onPostMigrate();

protected:
  void asset(Asset* asset) { m_pAsset = asset; }
  // A name that is registered twice keeps its first factory.
  static void registerAssetMigrator(const std::string& name, AssetMigrator* (&factory)());

private:
  friend class AssetMigrators;
  static AssetMigrator* createRegisteredMigrator(const std::string& name, Asset* asset);  // null for an unknown name
  void run() override;

  Asset* m_pAsset = nullptr;
};
}
