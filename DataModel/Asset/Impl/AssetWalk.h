#pragma once
// Depth-first walk over assets. It needs no stack of calls: a file may chain as many assets as it likes.
#include <cstddef>
#include <optional>
#include <unordered_set>
#include <utility>
#include <vector>

namespace Qv {
class Asset;

// Appends the asset and all that it leads to, each after what it leads to itself; visited ones are passed over.
// next(asset, n) is the n-th asset that one leads to: null for none, nothing after the last.
template <class Next>
void walkAssets(Asset* from, std::unordered_set<const Asset*>& visited, std::vector<Asset*>& done, Next next) {
  if (!visited.insert(from).second) return;
  std::vector<std::pair<Asset*, std::size_t>> path{{from, 0}};
  while (!path.empty()) {
    auto& [asset, index] = path.back();
    const std::optional<Asset*> target = next(asset, index++);
    if (!target) {
      done.push_back(asset);
      path.pop_back();
    } else if (*target && visited.insert(*target).second) {
      path.emplace_back(*target, 0);
    }
  }
}
}
