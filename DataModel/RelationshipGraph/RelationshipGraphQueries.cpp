// The searches of RelationshipGraphUtility.
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/RelationshipGraph/RelationshipGraphUtility.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Graph/GraphWalk.h"

namespace Qv {
namespace {
// The start is tested separately, because the walk yields the targets of relationships and not the
// node it begins with. enterTarget() must be asked before the target is dereferenced.
template <class Test>
bool anyNodeFrom(const std::shared_ptr<DocumentNode>& start, Test test) {
  if (start && test(*start)) return true;
  for (GraphWalk walk(start); walk.next();)
    if (walk.enterTarget() && test(*walk.target())) return true;
  return false;
}
}

std::shared_ptr<DocumentNode> RelationshipGraphUtility::findDirectChildNode(Node node, const std::string& lineageId) {
  // Without enterTarget() the walk stays on direct children. Their ids are reduced to lineages but
  // the argument isn't, so a version id finds nothing.
  for (GraphWalk walk(node); walk.next();)
    if (walk.target() && getLineageIdFromDocumentNodePtr(walk.target()) == lineageId) return walk.target();
  return nullptr;
}

std::shared_ptr<DocumentNode> RelationshipGraphUtility::findDocumentNodeFromXRefFolder(
    const std::string& documentId, const std::string& resolutionTime, eComposition composition, const Graph& graph) {
  return graph ? graph->getRootNode()->findNodeByDocId(documentId, composition, resolutionTime) : nullptr;
}

bool RelationshipGraphUtility::doesContainNodeWithLineageId(Node node, const std::string& lineageUrn) {
  // Both sides are reduced to lineages, so any version of the document matches.
  const std::string lineage = LinkUtility::versionURItoLineageURI(lineageUrn);
  return anyNodeFrom(node, [&](const DocumentNode& candidate) {
    return LinkUtility::versionURItoLineageURI(candidate.uniqueId()) == lineage;
  });
}

bool RelationshipGraphUtility::hasRelations(Node node, GDX::Relationship::ERelType type) {
  // Looks at the node's own relationships alone, since no target is entered.
  for (GraphWalk walk(node); walk.next();)
    if (walk.relationship()->type() == type) return true;
  return false;
}

bool RelationshipGraphUtility::hasDeriveDocumentNode(Node node) {
  // The derived type isn't enough. The parent must also treat the target as derived, which depends
  // on its first relationship to that target.
  for (GraphWalk walk(node); walk.next(); walk.enterTarget())
    if (walk.relationship()->type() == GDX::Relationship::ERelType::eDerived &&
        walk.node().isDeriveDocNode(walk.target()))
      return true;
  return false;
}

bool RelationshipGraphUtility::hasMissingXRefs(Node node) {
  for (GraphWalk walk(node); walk.next(); walk.enterTarget())
    if (walk.relationship()->isMissingXRef()) return true;
  return false;
}

bool RelationshipGraphUtility::isAnyNodeGatedIn(Node node) {
  return anyNodeFrom(node, [](const DocumentNode& candidate) { return candidate.isSelfGated(); });
}

std::map<std::string, std::shared_ptr<DocumentNode>> RelationshipGraphUtility::getDerivedDocumentNodes(Graph graph) {
  std::map<std::string, Node> nodes;
  if (!graph) return nodes;
  // Nodes are keyed by lineage, so a later one replaces an earlier one of the same lineage.
  const auto addDerivedChildren = [&nodes](const Node& parent) {
    for (const Relationship& relationship : parent->relationships())
      if (relationship->type() == GDX::Relationship::ERelType::eDerived)
        if (const Node child = relationship->docNode()) nodes[getLineageIdFromDocumentNodePtr(child)] = child;
  };
  const Node root = graph->getRootNode();
  addDerivedChildren(root);
  // Targets are entered whatever the type of relationship, so derived children below ordinary
  // references are found too.
  for (GraphWalk walk(root); walk.next();)
    if (walk.enterTarget()) addDerivedChildren(walk.target());
  // Written last, so the root wins over a derived node of its own lineage.
  nodes[getLineageIdFromDocumentNodePtr(root)] = root;
  return nodes;
}

void RelationshipGraphUtility::getListOfDocNodeIDsFromRG(Node node, std::vector<std::string>& ids) {
  if (node && node->isTopNode()) ids.push_back(node->uniqueId());
  for (GraphWalk walk(node); walk.next();) {
    if (walk.relationship()->type() == GDX::Relationship::ERelType::eAuxiliary) continue;
    // The id comes from the relationship, so a target without a node is listed as well. A document
    // referenced from two places appears twice, as nothing removes duplicates.
    std::string id = getTargetDocIDFromRelationship(walk.relationship());
    if (QV_CHECK(!id.empty(), "false")) ids.push_back(std::move(id));
    if (walk.enterTarget() && walk.target()->isTopNode()) ids.push_back(walk.target()->uniqueId());
  }
}

void RelationshipGraphUtility::getNodesForConfigGenerations(Node node, std::vector<ConfigGenerationContext>& contexts) {
  std::unordered_set<const DocumentNode*> collected;
  // The result is true for a repeated node too. That tells the walk below not to enter it, so
  // nothing beneath a config generation is collected by that route.
  const auto collect = [&](const Node& candidate) {
    if (!candidate || !candidate->isConfigGeneration() || candidate->configNode().empty()) return false;
    if (collected.insert(candidate.get()).second) contexts.emplace_back(ToIString(candidate->uniqueId()), nullptr);
    return true;
  };
  if (collect(node)) return;
  for (GraphWalk walk(node); walk.next();)
    if (!collect(walk.target())) walk.enterTarget();
}

// The stack is a copy, so popping leaves the caller's path intact. The gated node nearest the top
// wins: if the bottom and middle nodes are gated and the top isn't, the middle one's time is
// returned. Without a gated node the result is empty.
std::string RelationshipGraphUtility::effectiveGatingTime(std::stack<Node> path) {
  for (; !path.empty(); path.pop())
    if (path.top()->isSelfGated()) return path.top()->resolutionTime();
  return {};
}
}
