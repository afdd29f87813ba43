#include "DataModel/MultiThread/AssetDataLoader.h"

#include "DataModel/Asset/Impl/AssetImpl.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "DataModel/MultiThread/SegmentDataLoader.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/Status.h"
#include "Platform/Events/OptionGroups.h"

#include <algorithm>

namespace Qv {
AssetDataLoader::AssetDataLoader(Document* document) : AssetDataLoader(std::vector<Document*>{document}) {}

AssetDataLoader::AssetDataLoader(const std::vector<Document*>& documents) {
  for (const Document* const document : documents) {
    const std::vector<Asset*> assets = document->impl()->collectAllAssets();
    m_assets.insert(m_assets.end(), assets.begin(), assets.end());
    m_bBinary = m_bBinary && document->isBinary();
  }
}

AssetDataLoader::AssetDataLoader(Asset* asset) : m_assets{asset} {}
AssetDataLoader::AssetDataLoader(const std::vector<Asset*>& assets) : m_assets(assets) {}

AssetDataLoader::AssetDataLoader(const std::unordered_map<Asset*, std::vector<SegmentType*>>& types)
    : m_assetSegmentTypes(types) {
  for (const auto& [asset, _] : types) m_assets.push_back(asset);
}

std::vector<Segment*> AssetDataLoader::segments() const {
  std::vector<Segment*> segments;
  for (Asset* const asset : m_assets) {
    const auto wanted = m_assetSegmentTypes.find(asset);
    for (unsigned i = 0; i < asset->segments(); ++i) {
      Segment* const segment = asset->segment(i);
      const auto isWanted = [&] {
        const auto& types = wanted->second;
        return std::find(types.begin(), types.end(), segment->segmentType()) != types.end();
      };
      if (wanted == m_assetSegmentTypes.end() || isWanted()) segments.push_back(segment);
    }
  }
  return segments;
}

void AssetDataLoader::load(Status& status) {
  ScopedStatusMerger loading(status);
  SegmentDataLoader(segments(), m_bBinary && MultiThreadOptionGroup::multiThreadLoad()).load(loading);
  if (loading.isError()) return;
  for (Asset* const asset : m_assets) asset->impl()->segmentsLoaded(true);
}
}
