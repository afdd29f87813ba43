#include "DataModel/Asset/AssetHandle.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetUtil.h"

namespace Qv {
AssetHandle::AssetHandle(Asset* asset) : m_pAsset(asset), m_sessionWideID(asset ? asset->sessionWideID() : 0) {}

Asset* AssetHandle::get() const {
  const bool isOpen = AssetUtil::isValidAsset(m_pAsset, /*inUseOnly*/ false) &&
                      m_pAsset->sessionWideID() == m_sessionWideID && !m_pAsset->isLeaked();
  return isOpen ? m_pAsset : nullptr;
}
}
