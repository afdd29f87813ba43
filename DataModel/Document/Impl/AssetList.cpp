/*
 * Keeps many versions of an asset list in few vectors. A list sees only the first m_size handles,
 * so appending to a shared vector doesn't change the other lists. A list moves to its own vector
 * only when its next place is taken by a different asset.
 */
#include "DataModel/Document/Impl/AssetList.h"

#include <iterator>

namespace Qv {
AssetList::AssetList(const std::vector<Asset*>& assets)
    : m_handles(std::make_shared<std::vector<AssetHandle>>(assets.begin(), assets.end())), m_size(assets.size()) {}

std::vector<Asset*> AssetList::open() const {
  std::vector<Asset*> open;
  for (const AssetHandle& handle : handles())
    if (Asset* const asset = handle.get()) open.push_back(asset);
  return open;
}

void AssetList::append(const AssetHandle& asset) {
  // If the vector already has this asset at the place, the asset has come back. Otherwise this list needs a vector of
  // its own.
  if (m_size < m_handles->size() && (*m_handles)[m_size] != asset)
    m_handles = std::make_shared<std::vector<AssetHandle>>(handles().begin(), handles().end());
  // With the vector A, B, C and the size 2, appending C just raises the size to 3. Appending D
  // first copies A, B and then adds D. Growing may move the elements, so spans from handles() must
  // not be kept across this call.
  if (m_size == m_handles->size()) m_handles->push_back(asset);
  ++m_size;
}

void AssetList::appendDifference(const AssetList& a, const AssetList& b, std::vector<AssetHandle>& onlyA,
                                 std::vector<AssetHandle>& onlyB) {
  // Lists on the same vector are equal up to the shorter size, so that part needs no comparison.
  const std::size_t shared = a.m_handles == b.m_handles ? std::min(a.m_size, b.m_size) : 0;
  const std::span<const AssetHandle> allA = a.handles().subspan(shared), allB = b.handles().subspan(shared);
  const auto [firstA, firstB] = std::ranges::mismatch(allA, allB);
  // Stopping at the first mismatch keeps a handle from counting for both the beginning and the
  // end. For A, B, C against A, C, the beginning is A and the end is C, so only B goes to onlyA.
  auto lastA = allA.end(), lastB = allB.end();
  while (lastA != firstA && lastB != firstB && *std::prev(lastA) == *std::prev(lastB)) --lastA, --lastB;
  onlyA.insert(onlyA.end(), firstA, lastA);
  onlyB.insert(onlyB.end(), firstB, lastB);
}
}
