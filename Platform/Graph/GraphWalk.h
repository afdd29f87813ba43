#pragma once
#include "Platform/Graph/Graph.h"

#include <unordered_set>

namespace Qv {
// Steps through relationships, depth first and in their order. The caller says which targets to enter. No node is
// entered twice, so a walk ends on any graph, and it needs no stack space however deep it goes.
//
//   for (GraphWalk walk(root); walk.next();)
//     if (isWanted(walk.relationship())) walk.enterTarget();
class GraphWalk {
public:
  explicit GraphWalk(const std::shared_ptr<const DocumentNode>& start);  // an empty node has no relationships

  bool next();  // moves on to the next relationship; false at the end
  const DocumentNode& node() const { return *m_levels.back().node; }
  const std::shared_ptr<GDX::Relationship>& relationship() const { return m_relationship; }
  const std::shared_ptr<DocumentNode>& target() const { return m_target; }  // may be empty
  std::size_t depth() const { return m_levels.size(); }                     // 1 at the start's own relationships

  // Makes the walk go on with the relationships of the target. False when there is no target, or when the walk has
  // entered it before.
  bool enterTarget();

private:
  struct Level {
    std::shared_ptr<const DocumentNode> node;
    std::vector<std::shared_ptr<GDX::Relationship>> relationships;
    std::size_t next = 0;
  };

  std::vector<Level> m_levels;
  std::unordered_set<const DocumentNode*> m_entered;
  std::shared_ptr<GDX::Relationship> m_relationship;
  std::shared_ptr<DocumentNode> m_target;
  bool m_bEntersTarget = false;
};
}
