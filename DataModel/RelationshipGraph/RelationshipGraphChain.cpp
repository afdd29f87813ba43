// How RelationshipGraphUtility makes a graph through a chain of documents, down to a document that is edited in place.
// Each lineage of the chain gets a graph of its own. The root of that graph then replaces the lineage's node in the
// graph before it.
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/RelationshipGraph/Impl/NodeCopy.h"
#include "DataModel/RelationshipGraph/RelationshipGraphMgr.h"
#include "DataModel/RelationshipGraph/RelationshipGraphUtility.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/FeatureFlags.h"

namespace Qv {
namespace {
std::vector<Document*> openDocumentsOf(const std::string& lineage) {
  std::vector<Document*> documents;
  DocumentMgr::get()->documentsByLineage(ToIString(lineage), &documents, /*includeOpening*/ false,
                                         /*skipOpenedForReference*/ false);
  return documents;
}

// Gets the graph of the lineage. The response is replaced only when the service doesn't report success.
std::shared_ptr<RelationshipGraph> graphOfLineage(const std::string& lineage, bool downloadFiles,
                                                  OperationResponseInfo& response) {
  const std::vector<Document*> documents = openDocumentsOf(lineage);
  for (auto document = documents.rbegin(); document != documents.rend(); ++document)
    if (!(*document)->isCloud() || (*document)->path().empty())  // the service doesn't have the document
      return RelationshipGraphUtility::createRG(*document, /*followDerived*/ true);

  RelationshipGraphParams params;
  params.workflowId("editInPlace");
  params.composition(Utility::getDefaultComposition());
  params.downloadFiles(downloadFiles);
  params.openAsLatest(Utility::openAsLatestEnabled());
  const auto [graph, answer] = RelationshipGraphMgr::get()->create(lineage, params);
  if (answer.downloadStatus() != eDownloadStatus::eSuccess) response = answer;
  return graph;
}

// Takes the first graph of the lineage out of the list, so that no graph is put below itself.
std::shared_ptr<RelationshipGraph> takeGraph(std::vector<std::shared_ptr<RelationshipGraph>>& graphs,
                                             const std::string& lineage) {
  for (std::shared_ptr<RelationshipGraph>& graph : graphs)
    if (graph && RelationshipGraphUtility::getLineageIdFromDocumentNodePtr(graph->getRootNode()) == lineage)
      return std::move(graph);
  return nullptr;
}

// Finds the relationship in the graph, or makes one from the open documents: the user may have made the link since the
// parent was saved.
std::shared_ptr<GDX::Relationship> relationshipToLineage(const std::shared_ptr<DocumentNode>& parent,
                                                         const std::string& lineage) {
  if (const auto child = RelationshipGraphUtility::findDirectChildNode(parent, lineage))
    return parent->getRelationshipTo(child);
  for (const Document* const source :
       openDocumentsOf(RelationshipGraphUtility::getLineageIdFromDocumentNodePtr(parent)))
    if (const LinkMgr* const linkMgr = LinkMgr::find(source))
      for (const Document* const target : openDocumentsOf(lineage))
        if (const auto link = linkMgr->linkInfo(target)) return RelationshipGraphUtility::getRelationshipFromLink(link);
  return nullptr;
}

// Replaces the nodes from the lower end of the chain upwards, since the hash of a node, and so its computed copy,
// depends on the nodes below.
void buildCustomisedRelationshipGraph(std::vector<std::shared_ptr<RelationshipGraph>>& graphs,
                                      std::queue<std::string>& chain, const std::shared_ptr<DocumentNode>& parent) {
  if (chain.empty()) return;
  const auto relationship = relationshipToLineage(parent, chain.front());
  if (!QV_CHECK(relationship, "No relationship found between parent and child document nodes in EIP lineage chain"))
    return;
  const auto graph = takeGraph(graphs, chain.front());
  if (!graph) return;
  const std::shared_ptr<DocumentNode> child = graph->getRootNode();
  chain.pop();
  buildCustomisedRelationshipGraph(graphs, chain, child);

  child->isTopNode(false);
  child->composition(eComposition::eLatest);
  giveNodeItsCopy(child, RelationshipGraphUtility::isBUComputeNeededForOAL(child));
  parent->removeRelationship(relationship);
  parent->addRelationship(relationship->clone(child));
}
}

std::pair<std::shared_ptr<RelationshipGraph>, OperationResponseInfo> RelationshipGraphUtility::createRGForChainUpdate(
    const std::queue<std::string>& lineages, bool downloadFiles) {
  OperationResponseInfo failure;
  failure.downloadStatus(eDownloadStatus::eInvalidVersionUrn);
  OperationResponseInfo response;
  std::vector<Graph> graphs;
  for (std::queue<std::string> chain = lineages; !chain.empty(); chain.pop()) {
    if (!QV_CHECK(!chain.front().empty(),
                  "Relationship Graph creation failed due to empty lineage urn in lineage chain"))
      return {nullptr, failure};
    graphs.push_back(graphOfLineage(chain.front(), downloadFiles, response));
    if (!QV_CHECK(graphs.back(), "Relationship Graph creation failed for lineage urn in lineage chain"))
      return {nullptr, failure};
  }

  const Graph top = lineages.empty() ? nullptr : takeGraph(graphs, lineages.front());
  if (!top) return {nullptr, failure};
  std::queue<std::string> rest = lineages;
  rest.pop();
  buildCustomisedRelationshipGraph(graphs, rest, top->getRootNode());
  return {top, response};
}
}
