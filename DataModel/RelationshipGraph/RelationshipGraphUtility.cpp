/*
 * Makes and finds graphs, converts links to relationships and back, and works out ids for
 * documents, nodes and links. An open document's graph is built by GraphBuilder, while a graph by
 * id is requested through RelationshipGraphMgr. The searches scan the manager's list, so a graph
 * that was built but not listed isn't found. They match on the root's uniqueId(), which is why the
 * choice of id for a document matters to them. The conversions and the id getters answer null
 * input with null or an empty string.
 */
#include "DataModel/RelationshipGraph/RelationshipGraphUtility.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/TopLevelDocumentBeingOpened.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/RelationshipGraph/Impl/FileCacheFolder.h"
#include "DataModel/RelationshipGraph/Impl/GraphBuilder.h"
#include "DataModel/RelationshipGraph/RelationshipGraphMgr.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"

namespace Qv {
// Making and finding graphs

std::shared_ptr<RelationshipGraph> RelationshipGraphUtility::createRG(Document* document, bool followDerived) {
  return GraphBuilder(followDerived).build(document);
}

std::shared_ptr<RelationshipGraph> RelationshipGraphUtility::createRelationshipGraph(
    const std::string& documentId, eComposition composition, const std::string& resolutionTime) {
  RelationshipGraphParams params;
  params.composition(composition);
  params.resolutionTime(resolutionTime);
  // The response is dropped, so a caller who gets null can't learn the reason here. Those who need
  // the download status must call the manager.
  return RelationshipGraphMgr::get()->create(documentId, params).first;
}

std::shared_ptr<RelationshipGraph> RelationshipGraphUtility::findGraph(const std::string& documentId,
                                                                       eComposition composition) {
  // The id is compared as text, so a version id doesn't find a graph whose root has the lineage as
  // its id.
  for (const Graph& graph : RelationshipGraphMgr::get()->getRelationshipGraphs())
    if (const Node root = graph->getRootNode(); root->uniqueId() == documentId && root->composition() == composition)
      return graph;
  return nullptr;
}

std::shared_ptr<RelationshipGraph> RelationshipGraphUtility::findGraph(const Document* document) {
  const std::vector<Graph> graphs = RelationshipGraphMgr::get()->getRelationshipGraphs();
  if (graphs.empty()) return nullptr;  // returns early, since every close calls this
  const std::string documentId = getDocIDFromDocumentPtr(document);
  // The composition isn't compared, so among several graphs of one document the oldest is
  // returned.
  for (const Graph& graph : graphs)
    if (graph->getRootNode()->uniqueId() == documentId) return graph;
  return nullptr;
}

std::shared_ptr<RelationshipGraph> RelationshipGraphUtility::getRelGraphForTopLevelDocumentBeingOpened() {
  const std::set<Document*> documents = TopLevelDocumentBeingOpened::topLevelDocuments();
  // Without a document the result is null; with more than one, the first in the set is used.
  QV_CHECK(documents.size() == 1, "topLevelDocsBeingOpened.size() == 1");
  return documents.empty() ? nullptr : findGraph(*documents.begin());
}

// ---- Links and relationships ----

std::shared_ptr<GDX::Relationship> RelationshipGraphUtility::getRelationshipFromLink(std::shared_ptr<LinkInfo> link) {
  return link ? GraphBuilder(/*followDerived*/ false).relationshipOf(*link) : nullptr;
}

std::shared_ptr<LinkInfo> RelationshipGraphUtility::getLinkInfoFromRelationship(Relationship relationship) {
  if (!relationship) return nullptr;
  const std::wstring toUrn = ToIString(relationship->toUrn());
  // The casts of type and status rely on both enums giving the same numbers to the same meanings.
  // Renumbering one of them would silently change the links.
  const auto link = std::make_shared<LinkInfo>(relationship->name(), ToIString(relationship->fromUrn()), toUrn,
                                               static_cast<LinkInfo::ELinkType>(relationship->type()),
                                               /*nonVelkornDocLink*/ false, /*regionId*/ std::string());
  const auto status = static_cast<LinkInfo::ELinkStatus>(relationship->status());
  const bool isUnresolved = status == LinkInfo::ELinkStatus::eUnresolved;
  FileCacheFolder fileCache;
  // The text may also be a lineage or a path.
  if (LinkUtility::isVersionURI(relationship->toUrn())) link->versionUrn(toUrn);
  // A resolved relationship passes on its toPath just when it lies in the file cache, while an
  // unresolved one keeps it wherever it points. The fromPath has no such exception.
  if (isUnresolved || fileCache.contains(relationship->toPath())) link->toPath(relationship->toPath());
  if (fileCache.contains(relationship->fromPath())) link->fromPath(relationship->fromPath());
  // Must precede the status below, since setting a resolved path changes the status. An unresolved
  // relationship with an old path thus ends as eUnresolved, while another one with a path ends as
  // fully resolved.
  link->resolvedToPath(ToIString(relationship->resolvedToPath()));
  // A resolved path makes a link fully resolved. But an unresolved relationship may still have the path from the time
  // when it was resolved, so it keeps its own status.
  if (isUnresolved || relationship->resolvedToPath().empty()) link->status(status);
  link->lineageId(relationship->lineageId());
  for (const auto& [key, value] : relationship->attributes()) link->addAttribute(key, value);
  return link;
}

std::shared_ptr<LinkInfo> RelationshipGraphUtility::getLinkInfo(std::wstring path, Document* document) {
  for (const auto& [name, link] : LinkMgr::get(document)->allLinkInfos()) {
    // The comparison depends on the order of the enum: eAuxiliary and the types before it are
    // skipped.
    if (link->linkType() <= LinkInfo::ELinkType::eAuxiliary || !link->isPersistent()) continue;
    // The text may be a design file path, a full path or a lineage id, and the first link that
    // fits any of them is returned.
    if (link->designFilePath() == path || link->fullToPath() == path || link->lineageId() == path) return link;
  }
  return nullptr;
}

// ---- Identifiers ----

std::string RelationshipGraphUtility::getDocIDFromDocumentPtr(const Document* document) {
  if (!document) return {};
  // The URL is preferred, and lineageId() stands in for a document without one. If both are empty,
  // the check reports it and the empty id is returned.
  std::string documentId = ToHString(document->url());
  if (documentId.empty()) documentId = ToHString(document->lineageId());
  QV_CHECK(!documentId.empty());
  return documentId;
}

std::string RelationshipGraphUtility::getLineageIdFromDocumentPtr(const Document* document) {
  if (!document) return {};
  std::string lineageId = ToHString(document->lineageUrl());
  if (lineageId.empty()) lineageId = ToHString(document->lineageId());
  QV_CHECK(!lineageId.empty());
  return lineageId;
}

std::string RelationshipGraphUtility::getLineageIdFromDocumentNodePtr(const Node& node) {
  if (!node) return {};
  const std::string& id = node->uniqueId();
  // An id that isn't a version, such as a lineage or a path, is returned unchanged.
  return LinkUtility::isVersionURI(id) ? LinkUtility::versionURItoLineageURI(id) : id;
}

std::string RelationshipGraphUtility::getTargetDocIDFromLinkInfo(std::shared_ptr<LinkInfo> link) {
  if (!link) return {};
  // Goes from the most exact source to the least: version, lineage, then path. A path in the file
  // cache is refused as an id, so a link with nothing else gives an empty one.
  std::wstring documentId = link->versionUrn();
  if (documentId.empty()) documentId = link->lineageId();
  if (documentId.empty() && !FileCacheFolder().contains(link->fullToPath())) documentId = link->fullToPath();
  QV_CHECK(!documentId.empty());
  return ToHString(documentId);
}

std::string RelationshipGraphUtility::getTargetDocIDFromRelationship(Relationship relationship) {
  if (!relationship) return {};
  // The lineage stands in when the relationship names no target id. Callers must still expect an
  // empty result.
  std::string documentId = relationship->toUrn();
  if (documentId.empty()) documentId = ToHString(relationship->lineageId());
  QV_CHECK(!documentId.empty());
  return documentId;
}
}
