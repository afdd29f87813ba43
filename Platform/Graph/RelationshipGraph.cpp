// Walks through whole graphs: hashes, comparisons and texts. Each visits a node once.
#include "Platform/Base/Text.h"
#include "Platform/Graph/Graph.h"

#include <algorithm>
#include <map>
#include <unordered_map>
#include <unordered_set>

namespace Qv {
// ---- hashes ----

// FNV-1a, 64 bits, over the id, a zero byte, the resolution time (none for the newest version), a zero byte and the
// hashes of the targets in ascending order, low bytes first. A target still being hashed counts as 0.
class NodeHashes {
public:
  std::uint64_t of(const DocumentNode& node) {
    const auto [known, isNew] = m_hashes.emplace(&node, 0);
    if (!isNew || node.uniqueId().empty()) return known->second;
    std::vector<std::uint64_t> targets;
    for (const auto& target : node.targets()) targets.push_back(of(*target));
    std::sort(targets.begin(), targets.end());

    std::uint64_t hash = 0xcbf29ce484222325;
    const auto add = [&hash](unsigned char byte) { hash = (hash ^ byte) * 0x100000001b3; };
    for (const std::string& text : {node.uniqueId(), node.isTip() ? std::string() : node.resolutionTime()}) {
      for (char c : text) add(static_cast<unsigned char>(c));
      add(0);
    }
    for (std::uint64_t target : targets)
      for (int shift = 0; shift < 64; shift += 8) add(static_cast<unsigned char>(target >> shift));
    return m_hashes[&node] = hash ? hash : 1;
  }

private:
  std::unordered_map<const DocumentNode*, std::uint64_t> m_hashes;
};

std::uint64_t DocumentNode::hash() const { return NodeHashes().of(*this); }

// ---- comparisons ----

class NodeComparison {
public:
  explicit NodeComparison(bool deep) : m_deep(deep) {}

  bool same(const DocumentNode& a, const DocumentNode& b) {
    if (a.uniqueId() != b.uniqueId() && !isLineageOf(a, b) && !isLineageOf(b, a)) return false;
    if (!m_deep) return true;
    const auto [known, isNew] = m_same.emplace(std::pair(&a, &b), true);  // true for a cycle that comes back here
    if (isNew) known->second = sameChildren(a, b);
    return known->second;
  }

  // Equal ids pair up first: a lineage goes with any of its versions.
  bool sameChildren(const DocumentNode& a, const DocumentNode& b) {
    auto ours = a.targets(), theirs = b.targets();
    if (ours.size() != theirs.size()) return false;
    for (bool equalIds : {true, false})
      std::erase_if(ours, [&](const auto& our) {
        const auto partner = std::find_if(theirs.begin(), theirs.end(), [&](const auto& their) {
          return (!equalIds || our->uniqueId() == their->uniqueId()) && same(*our, *their);
        });
        if (partner == theirs.end()) return false;
        theirs.erase(partner);
        return true;
      });
    return ours.empty();
  }

private:
  static bool isLineageOf(const DocumentNode& lineage, const DocumentNode& version) {
    return lineage.isTip() && lineage.uniqueId() == GDXUtility::lineageOf(version.uniqueId());
  }
  const bool m_deep;
  std::map<std::pair<const DocumentNode*, const DocumentNode*>, bool> m_same;
};

bool DocumentNode::isSame(const std::shared_ptr<DocumentNode>& other, bool deep) const {
  return other && NodeComparison(deep).same(*this, *other);
}
bool DocumentNode::hasSameChildren(const std::shared_ptr<DocumentNode>& other, bool deep) const {
  return other && NodeComparison(deep).sameChildren(*this, *other);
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

namespace {
void append(std::wstring& text, const DocumentNode& node, const std::wstring& head,
            std::unordered_set<const DocumentNode*>& visited, std::size_t indent) {
  text += head + formatText(L"%1% %2% %3% %4%\r\n", node.uniqueId(), GDXUtility::getCompositionStr(node.composition()),
                            node.resolutionTime(), node.filePath());
  if (!visited.insert(&node).second) return;
  for (const auto& relationship : node.relationships()) {
    const auto target = relationship->docNode();
    const std::wstring edge = std::wstring(indent, L' ') + formatText(L"%1% %2% %3% ", relationship->name(),
                                                                      relationship->type(), relationship->status());
    if (target)
      append(text, *target, edge, visited, indent + 2);
    else
      text += edge + L"\r\n";
  }
}
}

std::wstring RelationshipGraph::toString() const {
  std::wstring text;
  std::unordered_set<const DocumentNode*> visited;
  append(text, *m_root, {}, visited, 2);
  return text;
}
}
