#include "DataModel/Asset/Samples/AssetTypeFinder.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"

namespace Qv {
AssetTypeFinder::AssetTypeFinder(const TextCommandParameters& parameters, unsigned int index) {
  getAssetType(ToHString(parameters.parameter(index)));
}

void AssetTypeFinder::getAssetType(const std::string& name) {
  AssetTypeMgr* const pMgr = AssetTypeMgr::get();
  if (!name.empty())
    m_pAssetType = pMgr->assetType(name);
  else if (pMgr->assetTypes() == 1)
    m_pAssetType = pMgr->assetType(0u);
  if (m_pAssetType || !(name.empty() || name == "VelkornAsset")) return;
  m_pOwned = std::make_unique<AssetType>(L"VelkornAssetTesting", "VelkornAssetTesting", "", "VeBase",
                                         "VelkornDocumentTesting", std::initializer_list<SegmentType::EVelkornType>{},
                                         false, nullptr, false);
  m_pAssetType = m_pOwned.get();
}
}
