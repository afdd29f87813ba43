#include "DataModel/RelationshipGraph/Impl/LastChanges.h"

#include "Platform/Base/Text.h"
#include "Platform/Graph/GraphWalk.h"

#include <algorithm>
#include <vector>

namespace Qv {
LastChanges::Time LastChanges::atOrBelow(const DocumentNode& node) {
  if (m_times.empty()) readTimes();
  const auto found = m_times.find(&node);
  return found == m_times.end() ? Time::min() : found->second;
}

// Goes from the newest file to the oldest. Each gives its time to all nodes that use it, so the first time that reaches
// a node is the right one.
void LastChanges::readTimes() {
  std::unordered_map<const DocumentNode*, std::vector<const DocumentNode*>> parents{{m_pRoot.get(), {}}};
  for (GraphWalk walk(m_pRoot); walk.next(); walk.enterTarget())
    if (walk.target() && walk.relationship()->type() != GDX::Relationship::ERelType::eAuxiliary)
      parents[walk.target().get()].push_back(&walk.node());
  std::vector<std::pair<Time, const DocumentNode*>> files;
  for (const auto& [node, users] : parents) {
    std::error_code error;  // a missing file has the earliest time
    files.emplace_back(std::filesystem::last_write_time(ToHString(node->filePath()), error), node);
  }
  std::sort(files.rbegin(), files.rend());
  for (const auto& [time, file] : files)
    for (std::vector<const DocumentNode*> reached{file}; !reached.empty();) {
      const DocumentNode* const node = reached.back();
      reached.pop_back();
      if (!m_times.emplace(node, time).second) continue;
      const std::vector<const DocumentNode*>& users = parents[node];
      reached.insert(reached.end(), users.begin(), users.end());
    }
}
}
