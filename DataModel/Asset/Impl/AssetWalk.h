#pragma once
// Depth-first walk over assets. It needs no stack of calls: a file may chain as many assets as it likes.
#include <cstddef>
#include <unordered_set>
#include <vector>

namespace Qv {
class Asset;

// Appends the asset and all that it leads to, each after what it leads to itself; visited ones are passed over.
// below(asset) lists those that one leads to directly.
template <class Below>
void walkAssets(Asset* from, std::unordered_set<const Asset*>& visited, std::vector<Asset*>& done, Below below) {
  if (!visited.insert(from).second) return;
  struct Step {
    Asset* asset;
    std::vector<Asset*> below;
    std::size_t next = 0;
  };
  std::vector<Step> path{{from, below(from)}};
  while (!path.empty()) {
    Step& step = path.back();
    if (step.next == step.below.size()) {
      done.push_back(step.asset);
      path.pop_back();
    } else if (Asset* const next = step.below[step.next++]; visited.insert(next).second) {
      path.push_back({next, below(next)});
    }
  }
}
}
