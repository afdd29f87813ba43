#include "DataModel/Asset/AssetVelkorn.h"

#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/MultiThread/AssetDataLoader.h"

namespace Qv {
bool AssetVelkorn::isLoadingCopiedAsset(const Asset* asset) { return asset->isLoadingCopiedAsset(); }
Asset* AssetVelkorn::sourceAsset(const Asset* asset) { return asset->impl()->sourceAsset(); }

void AssetVelkorn::loadAllPersistedSegments(Asset* asset, Status& status) {
  AssetDataLoader loader(asset);
  loader.load(status);
  loader.finishLoad(status);
}
void AssetVelkorn::loadAllPersistedSegments(Document* document, Status& status) {
  AssetDataLoader loader(document);
  loader.load(status);
  loader.finishLoad(status);
}
}
