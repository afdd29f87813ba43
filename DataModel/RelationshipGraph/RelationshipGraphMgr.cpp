/*
 * Turns a document id and its parameters into a graph from DocDataPlugins, and keeps weak
 * references to the announced graphs so that searches can find them. create() completes the
 * parameters, asks the service, then lists the graph before it fires the ready event. When a
 * document closes, RelationshipGraphUtility searches the list for its graph, which leads back into
 * getRelationshipGraphs(). The mutex is therefore taken only inside the methods that touch the
 * list, and not across calls to other classes.
 */
#include "DataModel/RelationshipGraph/RelationshipGraphMgr.h"

#include "DataModel/Links/LinkUtility.h"
#include "DataModel/RelationshipGraph/RelationshipGraphEventSource.h"
#include "DataModel/RelationshipGraph/RelationshipGraphLogger.h"
#include "DataModel/RelationshipGraph/RelationshipGraphUtility.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "Platform/Base/Analytics.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Graph/GraphServices.h"

namespace Qv {
namespace {
Analytics::RelationshipGraphTracker startTracking(const std::string& documentId,
                                                  const RelationshipGraphParams& params) {
  Analytics::RelationshipGraphTracker tracker(ToIString(documentId));
  tracker.startWorkflow();
  tracker.setWorkflowID(params.workflowId());
  tracker.setDownloadFiles(params.downloadFiles());
  tracker.setResolutionTime(params.resolutionTime());
  tracker.setComposition(ToHString(GDXUtility::getCompositionStr(params.composition())));
  if (Utility::isTallowbrookOptInEnabledHub()) tracker.setHistoricalOpen(!params.resolutionTime().empty());
  return tracker;
}
}

RelationshipGraphMgr* RelationshipGraphMgr::get() {
  // The first call constructs the manager, and with it begins the subscription to document events.
  static RelationshipGraphMgr manager;
  return &manager;
}

RelationshipGraphMgr::RelationshipGraphMgr() { DocumentEventSource::get()->subscribe(this); }
RelationshipGraphMgr::~RelationshipGraphMgr() { DocumentEventSource::get()->unsubscribe(this); }

std::pair<std::shared_ptr<RelationshipGraph>, OperationResponseInfo> RelationshipGraphMgr::create(
    const std::string& documentId, RelationshipGraphParams& params) {
  // The tracker reads the parameters as the caller gave them, before the steps below complete
  // them.
  Analytics::RelationshipGraphTracker tracker = startTracking(documentId, params);
  if (!params.composition()) params.composition(Utility::getDefaultComposition());
  if (params.resolutionTime() == "NOW") params.resolutionTime({});
  // The service is asked by lineage. A version id is reduced to its lineage here, and the exact
  // version travels in the parameters instead.
  std::string lineage = documentId;
  if (LinkUtility::isVersionURI(documentId)) {
    lineage = LinkUtility::versionURItoLineageURI(documentId);
    params.versionUrn(documentId);
  }

  auto [graph, response] = DocDataPlugins::get()->createRG(lineage, params);
  if (!graph && response.downloadStatus() == eDownloadStatus::eSuccess) response.downloadStatus(eDownloadStatus::eNone);
  if (graph && RelationshipGraphLogger::isVerboseLoggingEnabled()) RelationshipGraphLogger::log(graph->toString());
  if (graph && !params.noReadyEvent()) {
    // Listing comes first, so a handler of the event can already find the graph. add() has
    // released the mutex by then, so the handler may call the manager.
    add(graph);
    RelationshipGraphEvent event(graph, params.workflowId());
    RelationshipGraphEventSource::get()->fireRelationshipGraphReadyEvent(&event);
  }
  tracker.completeWorkflow(graph != nullptr);
  return {graph, response};
}

std::shared_ptr<RelationshipGraph> RelationshipGraphMgr::create(Document* document, bool followDerived, bool) {
  return RelationshipGraphUtility::createRG(document, followDerived);
}

std::vector<std::shared_ptr<RelationshipGraph>> RelationshipGraphMgr::getRelationshipGraphs() {
  std::vector<std::shared_ptr<RelationshipGraph>> graphs;
  const std::lock_guard lock(m_mutex);
  // lock() gives strong references, so no graph in the result can disappear while the caller uses
  // it. Writing them back drops the expired entries.
  for (const auto& entry : m_graphs)
    if (auto graph = entry.lock()) graphs.push_back(std::move(graph));
  m_graphs.assign(graphs.begin(), graphs.end());
  return graphs;
}

void RelationshipGraphMgr::add(const std::shared_ptr<RelationshipGraph>& graph) {
  const std::lock_guard lock(m_mutex);
  // Purging here keeps the list from growing with dead entries. A graph that is already listed
  // keeps its place, which preserves the order by age.
  std::erase_if(m_graphs, [](const auto& entry) { return entry.expired(); });
  for (const auto& entry : m_graphs)
    if (entry.lock() == graph) return;
  m_graphs.push_back(graph);
}

void RelationshipGraphMgr::remove(const std::shared_ptr<RelationshipGraph>& graph) {
  const std::lock_guard lock(m_mutex);
  std::erase_if(m_graphs, [&](const auto& entry) { return entry.lock() == graph; });
}

void RelationshipGraphMgr::documentClosed(DocumentEvent* event) {
  if (!event->document()) return;
  // findGraph() locks and releases the mutex before remove() locks it again. Holding it across
  // both would deadlock, since std::mutex isn't recursive.
  if (const auto graph = RelationshipGraphUtility::findGraph(event->document())) remove(graph);
}
}
