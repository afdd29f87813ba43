/*
 * Keeps one level per entered node on an explicit stack, and drops a level once its relationships
 * are used up.
 */
#include "Platform/Graph/GraphWalk.h"

namespace Qv {
GraphWalk::GraphWalk(const std::shared_ptr<const DocumentNode>& start) {
  if (!start) return;
  m_entered.insert(start.get());
  m_levels.push_back({start, start->relationships()});
}

bool GraphWalk::next() {
  // Entering is put off until now so that node() and depth() still describe the current
  // relationship after enterTarget().
  if (std::exchange(m_bEntersTarget, false)) m_levels.push_back({m_target, m_target->relationships()});
  while (!m_levels.empty() && m_levels.back().next == m_levels.back().relationships.size()) m_levels.pop_back();
  if (m_levels.empty()) return false;
  Level& level = m_levels.back();
  m_relationship = std::move(level.relationships[level.next++]);
  m_target = m_relationship->docNode();
  return true;
}

bool GraphWalk::enterTarget() {
  if (!m_target || !m_entered.insert(m_target.get()).second) return false;
  m_bEntersTarget = true;
  return true;
}
}
