// Walks through whole graphs, for hashes, comparisons and texts. Each walk visits a node only once.
#include "Platform/Base/Text.h"
#include "Platform/Graph/Graph.h"
#include "Platform/Graph/GraphWalk.h"

#include <algorithm>
#include <map>
#include <unordered_map>

namespace Qv {
// ---- hashes ----

// FNV-1a, 64 bits, over the id, a zero byte, the resolution time (none for the newest version), a zero byte and the
// hashes of the targets in ascending order, low bytes first. A target still being hashed counts as 0.
// A hash that met such a cycle depends on where the walk began, so its node doesn't keep it.
class NodeHashes {
public:
  std::uint64_t of(const DocumentNode& root) {
    if (const std::uint64_t kept = keptHash(root); kept != 0 || root.uniqueId().empty()) return kept;
    std::vector<Level> levels;
    enter(root, levels);
    while (!levels.empty()) {
      Level& level = levels.back();
      if (level.hashes.size() == level.targets.size()) {
        finish(level);
        levels.pop_back();
        continue;
      }
      const DocumentNode& target = *level.targets[level.hashes.size()];
      if (const std::uint64_t kept = keptHash(target); kept != 0 || target.uniqueId().empty()) {
        level.hashes.push_back(kept);
      } else if (const auto met = m_met.find(&target); met != m_met.end()) {
        level.hashes.push_back(met->second);
        level.mayBeKept = false;
      } else {
        enter(target, levels);
      }
    }
    return m_met[&root];
  }

private:
  struct Level {
    const DocumentNode* node;
    std::vector<std::shared_ptr<DocumentNode>> targets;
    std::vector<std::uint64_t> hashes;  // the hashes of the targets that are done
    bool mayBeKept = true;
  };

  std::uint64_t keptHash(const DocumentNode& node) const {
    const std::lock_guard lock(node.m_mutex);
    return node.m_hashShape == m_shape ? node.m_hash : 0;
  }

  void enter(const DocumentNode& node, std::vector<Level>& levels) {
    m_met[&node] = 0;
    levels.push_back({&node, node.targets(), {}});
  }

  void finish(Level& level) {
    const DocumentNode& node = *level.node;
    std::uint64_t hash = 0xcbf29ce484222325;
    const auto add = [&hash](unsigned char byte) { hash = (hash ^ byte) * 0x100000001b3; };
    for (const std::string& text : {node.uniqueId(), node.isTip() ? std::string() : node.resolutionTime()}) {
      for (char c : text) add(static_cast<unsigned char>(c));
      add(0);
    }
    std::sort(level.hashes.begin(), level.hashes.end());
    for (std::uint64_t target : level.hashes)
      for (int shift = 0; shift < 64; shift += 8) add(static_cast<unsigned char>(target >> shift));
    if (hash == 0) hash = 1;

    m_met[&node] = hash;
    if (!level.mayBeKept) return;
    const std::lock_guard lock(node.m_mutex);
    node.m_hash = hash;
    node.m_hashShape = m_shape;
  }

  const std::uint64_t m_shape = DocumentNode::s_shape;
  std::unordered_map<const DocumentNode*, std::uint64_t> m_met;  // the nodes that this walk has visited
};

std::uint64_t DocumentNode::hash() const { return NodeHashes().of(*this); }

// ---- comparisons ----

class NodeComparison {
public:
  static bool isSameDocument(const DocumentNode& a, const DocumentNode& b) {
    return a.uniqueId() == b.uniqueId() || isLineageOf(a, b) || isLineageOf(b, a);
  }

  // When a cycle leads back to a pair of nodes that is still being compared, the pair counts as the same.
  static bool haveSameChildren(const DocumentNode& a, const DocumentNode& b, bool deep) {
    std::map<NodePair, bool> answers{{{&a, &b}, true}};
    std::vector<Pairing> levels{Pairing(a, b)};
    while (!levels.empty()) {
      Pairing& level = levels.back();
      const std::optional<NodePair> children = level.nextCandidates();
      if (!children) {
        answers[level.parents()] = level.isComplete();
        levels.pop_back();
      } else if (const bool isSame = isSameDocument(*children->first, *children->second); !isSame || !deep) {
        level.settle(isSame);
      } else if (const auto [answer, isNew] = answers.try_emplace(*children, true); !isNew) {
        level.settle(answer->second);
      } else {
        levels.emplace_back(*children->first, *children->second);
      }
    }
    return answers[{&a, &b}];
  }

private:
  using NodePair = std::pair<const DocumentNode*, const DocumentNode*>;

  // Pairs the children of two nodes up. Equal ids are paired first, since a lineage matches any of its versions.
  class Pairing {
  public:
    Pairing(const DocumentNode& a, const DocumentNode& b)
        : m_parents(&a, &b), m_ours(a.targets()), m_theirs(b.targets()) {}
    const NodePair& parents() const { return m_parents; }
    bool isComplete() const { return m_ours.empty() && m_theirs.empty(); }

    // Returns the same two children again and again until they are settled.
    std::optional<NodePair> nextCandidates() {
      if (m_ours.size() != m_theirs.size()) return std::nullopt;
      for (;;) {
        if (m_our == m_ours.size()) {
          if (!std::exchange(m_bEqualIdsOnly, false)) return std::nullopt;
          m_our = 0;
        } else if (m_their == m_theirs.size()) {
          ++m_our;
          m_their = 0;
        } else if (m_bEqualIdsOnly && m_ours[m_our]->uniqueId() != m_theirs[m_their]->uniqueId()) {
          ++m_their;
        } else {
          return NodePair(m_ours[m_our].get(), m_theirs[m_their].get());
        }
      }
    }

    void settle(bool areSame) {
      if (areSame) {
        m_ours.erase(m_ours.begin() + m_our);
        m_theirs.erase(m_theirs.begin() + m_their);
      }
      m_their = areSame ? 0 : m_their + 1;
    }

  private:
    NodePair m_parents;
    std::vector<std::shared_ptr<DocumentNode>> m_ours, m_theirs;  // the children without a partner so far
    std::size_t m_our = 0, m_their = 0;
    bool m_bEqualIdsOnly = true;
  };

  static bool isLineageOf(const DocumentNode& lineage, const DocumentNode& version) {
    return lineage.isTip() && lineage.uniqueId() == GDXUtility::lineageOf(version.uniqueId());
  }
};

bool DocumentNode::isSame(const std::shared_ptr<DocumentNode>& other, bool deep) const {
  return other && NodeComparison::isSameDocument(*this, *other) && (!deep || hasSameChildren(other, deep));
}

bool DocumentNode::hasSameChildren(const std::shared_ptr<DocumentNode>& other, bool deep) const {
  return other && NodeComparison::haveSameChildren(*this, *other, deep);
}

// ---- graphs ----

std::shared_ptr<RelationshipGraph> RelationshipGraph::make(const std::string& id, eComposition composition,
                                                           const std::string& resolutionTime,
                                                           const std::wstring& filePath) {
  const auto root = DocumentNode::make(id, composition, resolutionTime, filePath);
  root->isTopNode(true);
  return std::shared_ptr<RelationshipGraph>(new RelationshipGraph(root));
}

bool RelationshipGraph::isSame(const std::shared_ptr<RelationshipGraph>& other, bool deep) const {
  return other && m_root->isSame(other->m_root, deep);
}

std::wstring RelationshipGraph::toString() const {
  const auto describe = [](const DocumentNode& node) {
    return formatText(L"%1% %2% %3% %4%", node.uniqueId(), GDXUtility::getCompositionStr(node.composition()),
                      node.resolutionTime(), node.filePath());
  };
  std::wstring text = describe(*m_root) + L"\r\n";
  for (GraphWalk walk(m_root); walk.next(); walk.enterTarget()) {
    const GDX::Relationship& relationship = *walk.relationship();
    text.append(2 * walk.depth(), L' ');
    text += formatText(L"%1% %2% %3% ", relationship.name(), relationship.type(), relationship.status());
    if (walk.target()) text += describe(*walk.target());
    text += L"\r\n";
  }
  return text;
}
}
