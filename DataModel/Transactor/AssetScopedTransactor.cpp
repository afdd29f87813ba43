/*
 * Records which transactors belong to which asset and destroys those of an asset once it has
 * closed. Transactors enter and leave the record through addTransactor() and removeTransactor(),
 * while the close event takes out a whole list at once. One mutex guards the map in all three.
 */
#include "DataModel/Transactor/AssetScopedTransactor.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Transactions/ITransactor.h"

#include <algorithm>

namespace Qv {
AssetScopedTransactor::AssetScopedTransactor() { AssetEventSource::get()->subscribe(this); }
AssetScopedTransactor::~AssetScopedTransactor() { AssetEventSource::get()->unsubscribe(this); }

AssetScopedTransactor* AssetScopedTransactor::get() {
  static AssetScopedTransactor transactors;
  return &transactors;
}

void AssetScopedTransactor::addTransactor(Asset* asset, ITransactor* transactor) {
  std::lock_guard lock(m_mutex);
  m_transactors[asset].push_back(transactor);
}

// An unknown asset or transactor is ignored. That is the normal case while assetClosing() destroys
// a list, because the asset's entry is already gone when the destructors call this.
void AssetScopedTransactor::removeTransactor(Asset* asset, ITransactor* transactor) {
  std::lock_guard lock(m_mutex);
  const auto ofAsset = m_transactors.find(asset);
  if (ofAsset == m_transactors.end()) return;
  std::vector<ITransactor*>& list = ofAsset->second;
  if (const auto it = std::find(list.begin(), list.end(), transactor); it != list.end()) list.erase(it);
  // The map keeps no entry for an asset whose last transactor has left.
  if (list.empty()) m_transactors.erase(ofAsset);
}

void AssetScopedTransactor::assetClosing(AssetEvent* event) {
  Asset* asset = event->asset();
  // The transactors of a deleted asset are destroyed with its changes, by TransactionMgr::handleAssetDelete.
  if (!asset || asset->isMarkedForDelete() || event->timing() != Event::eAfter) return;
  std::vector<ITransactor*> closing;
  {
    std::lock_guard lock(m_mutex);
    const auto ofAsset = m_transactors.find(asset);
    if (ofAsset == m_transactors.end()) return;
    closing = std::move(ofAsset->second);
    m_transactors.erase(ofAsset);
  }
  // The lock isn't held here, since the destructors call removeTransactor().
  for (ITransactor* transactor : closing) transactor->destroy();
}
}
