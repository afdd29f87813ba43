/*
 * Walks the links depth first, with a stack of levels instead of recursion. The build takes one
 * link at a time from the top level, turns it into a relationship and lets addChildNode find or
 * make the target's node, which may put a further level on top. A document counts as in the walk
 * while its level is on the stack, and a link to such a document gets a relationship without a
 * child node. The maps of nodes and documents outlast the walk, so documentOf can still answer
 * afterwards.
 */
#include "DataModel/RelationshipGraph/Impl/GraphBuilder.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/RelationshipGraph/RelationshipGraphLogger.h"
#include "DataModel/RelationshipGraph/RelationshipGraphUtility.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"

namespace Qv {
std::shared_ptr<RelationshipGraph> GraphBuilder::build(Document* document) {
  RelationshipGraphLogger::log(L"** using RG creator for in-memory Document **");
  if (!QV_CHECK(document && DocumentMgr::get()->isValid(document, /*acceptOpening*/ true), "false")) return nullptr;
  const auto graph = RelationshipGraph::make(RelationshipGraphUtility::getDocIDFromDocumentPtr(document),
                                             Utility::getDefaultComposition(), /*resolutionTime*/ {}, document->path());
  enter(document, graph->getRootNode(), "NOW");
  while (!m_levels.empty()) {
    Level& level = m_levels.back();
    if (level.linksToGo.empty()) {
      // From here on another path may reach this document again and share its node, since only a
      // link back into the current path would close a cycle.
      m_documentsInWalk.erase(level.document);
      m_levels.pop_back();
      continue;
    }
    // The link is moved out first, because addChildNode may push onto m_levels, which can move the
    // levels and leave this reference dangling.
    const std::shared_ptr<LinkInfo> link = std::move(level.linksToGo.back());
    level.linksToGo.pop_back();
    const auto relationship = relationshipOf(*link);
    level.node->addRelationship(relationship);
    addChildNode(link, *relationship);
  }
  return graph;
}

Document* GraphBuilder::documentOf(const DocumentNode& node) const {
  const auto found = m_documents.find(&node);
  return found == m_documents.end() ? nullptr : found->second;
}

void GraphBuilder::enter(Document* document, const std::shared_ptr<DocumentNode>& node, const std::string& childTime) {
  // Recorded before the link manager is looked up, so that documentOf also knows a document that
  // has none.
  m_documents[node.get()] = document;
  const LinkMgr* const linkMgr = LinkMgr::find(document);
  if (!linkMgr) return;
  Level level{document, node, childTime, {}};
  for (auto& [name, link] : linkMgr->allLinkInfos())
    if (link->linkType() != LinkInfo::ELinkType::eAuxiliary) level.linksToGo.push_back(std::move(link));
  // The walk takes links from the end, so links A, B, C are stored as C, B, A and A still goes
  // first.
  std::reverse(level.linksToGo.begin(), level.linksToGo.end());
  m_levels.push_back(std::move(level));
  m_documentsInWalk.insert(document);
}

// Sets the node to which the relationship leads. The links of a new node are walked next.
void GraphBuilder::addChildNode(const std::shared_ptr<LinkInfo>& link, GDX::Relationship& relationship) {
  const bool isDerived = link->linkType() == LinkInfo::ELinkType::eDerived;
  if (relationship.isMissingXRef() || (isDerived && !m_bFollowDerived)) return;
  Document* const child = link->toDocument();
  // A target that is not open gets a node only through a derived link, and that node stays a leaf.
  if (child ? m_documentsInWalk.contains(child) : !isDerived) return;
  const std::string id = child ? RelationshipGraphUtility::getDocIDFromDocumentPtr(child)
                               : RelationshipGraphUtility::getTargetDocIDFromLinkInfo(link);
  QV_CHECK(!id.empty(), "!childDocID.empty()");
  const bool isSelfGated = child && child->isGated();
  // A gated document hands its own time down. If A is gated at T1 and uses an ungated B, that B is
  // keyed with T1, while a B used directly by the root is keyed with NOW, so B gets two nodes.
  const std::string time = isSelfGated ? child->resolutionTime() : m_levels.back().childTime;

  std::shared_ptr<DocumentNode>& node = m_nodes[id + '\0' + time];
  if (node) {  // the node may belong to another copy of the document, which is still being walked
    if (!m_documentsInWalk.contains(documentOf(*node))) relationship.docNode(node);
    return;
  }
  const DocumentNode& parent = *m_levels.back().node;
  node = DocumentNode::make(id, parent.composition(), time, relationship.toPath());
  node->xRefFilePath(link->resolvedToPath());
  node->isSelfGated(isSelfGated);
  node->isGatedByParent(parent.isSelfGated() || parent.isGatedByParent());
  relationship.docNode(node);
  if (child) enter(child, node, time);
}

std::shared_ptr<GDX::Relationship> GraphBuilder::relationshipOf(LinkInfo& link) {
  const auto relationship = std::make_shared<GDX::Relationship>();
  relationship->name(link.name());

  const std::wstring fromPath = link.fromPath();
  if (m_fileCache.contains(fromPath))
    relationship->fromPath(fromPath);
  else
    relationship->fromUrn(ToHString(fromPath));

  const std::wstring toPath = link.fullToPath();
  const std::wstring lineageId = link.lineageId();
  // The urn is the version's if there is one, else the path of a target outside the cache, else
  // the lineage id.
  std::wstring toUrn = link.versionUrn();
  if (m_fileCache.contains(toPath))
    relationship->toPath(toPath);
  else if (toUrn.empty())
    toUrn = toPath;
  relationship->toUrn(ToHString(toUrn.empty() ? lineageId : toUrn));
  relationship->lineageId(lineageId);

  relationship->type(static_cast<GDX::Relationship::ERelType>(link.linkType()));
  relationship->status(static_cast<GDX::Relationship::EStatus>(link.status()));
  relationship->resolvedToPath(ToHString(link.resolvedToPath()));
  for (const auto& [key, value] : link.attributes()) relationship->addAttribute(key, value);
  return relationship;
}
}
