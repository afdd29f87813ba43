#include "DataModel/Asset/Samples/AssetTypeFinder.h"

#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"

namespace Qv {
AssetTypeFinder::AssetTypeFinder(const TextCommandParameters& parameters, unsigned int index) {
  getAssetType(ToHString(parameters.parameter(index)));
}

void AssetTypeFinder::getAssetType(const std::string& name) {
  AssetTypeMgr* const manager = AssetTypeMgr::get();
  if (!name.empty())
    m_pAssetType = manager->assetType(name);
  else if (manager->assetTypes() == 1)
    m_pAssetType = manager->assetType(0u);
  if (m_pAssetType || !(name.empty() || name == "VelkornAsset")) return;
  // This type is never destroyed, since the assets that are made with it may live as long as the process.
  static AssetType testing(L"VelkornAssetTesting", "VelkornAssetTesting", "", "VeBase", "VelkornDocumentTesting", {},
                           /*hidden*/ false, nullptr, /*builtIn*/ false);
  m_pAssetType = &testing;
}
}
