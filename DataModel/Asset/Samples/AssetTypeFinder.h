#pragma once
// The asset type that a text command names; for no name the only one there is. "VelkornAsset" is made when it is
// missing.
#include "DataModel/Asset/AssetType.h"

#include <string>

namespace Qv {
class TextCommandParameters;

class AssetTypeFinder {
public:
  AssetTypeFinder(const TextCommandParameters& parameters, unsigned int index);
  void getAssetType(const std::string& name);
  AssetType* assetType() const { return m_pAssetType; }  // null for an unknown name

private:
  AssetType* m_pAssetType = nullptr;
};
}
