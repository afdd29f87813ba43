#pragma once
#include "DataModel/RelationshipGraph/RelationshipGraphUtility.h"

#include <unordered_map>

namespace Qv {
// Finds the same children as findDirectChildNode, but quickly, for callers that ask a node once for each of its links.
class ChildrenByLineage {
public:
  explicit ChildrenByLineage(const DocumentNode& node) {
    for (const auto& relationship : node.relationships())
      if (const auto child = relationship->docNode())
        m_children.try_emplace(RelationshipGraphUtility::getLineageIdFromDocumentNodePtr(child), child);
  }

  std::shared_ptr<DocumentNode> find(const std::string& lineageId) const {
    const auto found = m_children.find(lineageId);
    return found == m_children.end() ? nullptr : found->second;
  }
  std::shared_ptr<DocumentNode> counterpartOf(const std::shared_ptr<DocumentNode>& ofAnotherGraph) const {
    return find(RelationshipGraphUtility::getLineageIdFromDocumentNodePtr(ofAnotherGraph));
  }

private:
  std::unordered_map<std::string, std::shared_ptr<DocumentNode>> m_children;
};
}
