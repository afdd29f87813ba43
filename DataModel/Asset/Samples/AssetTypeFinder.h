#pragma once
// Finds the asset type that a text command names. Without a name it takes the only type that exists. The type
// "VelkornAsset" is made when it is missing.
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
