#pragma once
#include "DataModel/Asset/AssetHandle.h"

#include <algorithm>
#include <memory>
#include <span>
#include <vector>

namespace Qv {
// The assets of a document in their order, as its history records them. Each step of the history has two such lists,
// for visible and hidden assets. Most steps add one asset, remove the last one, or change nothing. So the lists share
// one vector, and each list is the first part of it.
class AssetList {
public:
  explicit AssetList(const std::vector<Asset*>& assets);
  friend bool operator==(const AssetList& a, const AssetList& b) {
    return a.m_size == b.m_size && (a.m_handles == b.m_handles || std::ranges::equal(a.handles(), b.handles()));
  }
  std::span<const AssetHandle> handles() const { return {m_handles->data(), m_size}; }
  std::vector<Asset*> open() const;  // only the assets that haven't been closed
  void append(const AssetHandle& asset);
  void removeLast() { --m_size; }
  // Removes the common beginning and the common end of both lists. The remaining assets are added to `onlyA` and
  // `onlyB`.
  static void appendDifference(const AssetList& a, const AssetList& b, std::vector<AssetHandle>& onlyA,
                               std::vector<AssetHandle>& onlyB);

private:
  std::shared_ptr<std::vector<AssetHandle>> m_handles;
  std::size_t m_size;
};
}
