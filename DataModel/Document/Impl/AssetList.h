#pragma once
#include "DataModel/Asset/AssetHandle.h"

#include <algorithm>
#include <memory>
#include <span>
#include <vector>

namespace Qv {
// The assets of a document in their order, as its history records them. Each step has such lists, and most add one
// asset, take that back or do neither. So they share a growing vector, of which each list is a beginning.
class AssetList {
public:
  explicit AssetList(const std::vector<Asset*>& assets);
  friend bool operator==(const AssetList& a, const AssetList& b) {
    return a.m_size == b.m_size && (a.m_handles == b.m_handles || std::ranges::equal(a.handles(), b.handles()));
  }
  std::span<const AssetHandle> handles() const { return {m_handles->data(), m_size}; }
  std::vector<Asset*> open() const;  // those that haven't been closed
  void append(const AssetHandle& asset);
  void removeLast() { --m_size; }
  // Appends what each list has between the beginning and the end that both have in common.
  static void appendDifference(const AssetList& a, const AssetList& b, std::vector<AssetHandle>& onlyA,
                               std::vector<AssetHandle>& onlyB);

private:
  std::shared_ptr<std::vector<AssetHandle>> m_handles;
  std::size_t m_size;
};
}
