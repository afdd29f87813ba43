#pragma once
#include "DataModel/RelationshipGraph/Impl/FileCacheFolder.h"
#include "Platform/Graph/Graph.h"

#include <unordered_map>
#include <unordered_set>

namespace Qv {
class Document;
class LinkInfo;

// Builds one graph from the links of open documents. The graph has no cycle, since a cycle could never be freed, and
// would make the hashes depend on the order of the links.
class GraphBuilder {
public:
  explicit GraphBuilder(bool followDerived) : m_bFollowDerived(followDerived) {}
  std::shared_ptr<RelationshipGraph> build(Document*);
  Document* documentOf(const DocumentNode&) const;  // null when it is not open
  std::shared_ptr<GDX::Relationship> relationshipOf(LinkInfo&);

private:
  struct Level {  // a document whose links are being walked
    Document* document;
    std::shared_ptr<DocumentNode> node;
    std::string childTime;
    // The links that are still to be walked; the next one is at the end.
    std::vector<std::shared_ptr<LinkInfo>> linksToGo;
  };

  void enter(Document*, const std::shared_ptr<DocumentNode>&, const std::string& childTime);
  void addChildNode(const std::shared_ptr<LinkInfo>&, GDX::Relationship&);

  const bool m_bFollowDerived;
  FileCacheFolder m_fileCache;
  std::vector<Level> m_levels;
  std::unordered_set<const Document*> m_documentsInWalk;
  std::unordered_map<std::string, std::shared_ptr<DocumentNode>> m_nodes;  // the keys are the ids and resolution times
  std::unordered_map<const DocumentNode*, Document*> m_documents;
};
}
