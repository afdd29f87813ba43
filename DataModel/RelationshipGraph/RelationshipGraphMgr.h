#pragma once
#include "DataModel/Document/Events/DocumentEventSource.h"
#include "Platform/Graph/Graph.h"

#include <mutex>

namespace Qv {
// Gets graphs from the application's service, DocDataPlugins. The manager lists each graph until its document closes,
// but keeps none alive. Any thread may use it.
class RelationshipGraphMgr : public DocumentEventSite {
public:
  static RelationshipGraphMgr* get();
  ~RelationshipGraphMgr() override;

  // Asks the service for a graph. The id is a lineage's or a version's. The parameters are completed in place: they get
  // the default composition if they have none, and the version if the id names one. The graph is listed and announced
  // unless the parameters say noReadyEvent. When the service has no graph, the result is empty, and the response never
  // says success.
  std::pair<std::shared_ptr<RelationshipGraph>, OperationResponseInfo> create(const std::string& documentId,
                                                                              RelationshipGraphParams&);
  // The graph of an open document, from its links; it is neither listed nor announced. The last flag has no effect.
  std::shared_ptr<RelationshipGraph> create(Document*, bool followDerived, bool);

  // The graphs that still exist, the oldest first.
  std::vector<std::shared_ptr<RelationshipGraph>> getRelationshipGraphs();

private:
  RelationshipGraphMgr();
  void documentClosed(DocumentEvent*) override;
  void add(const std::shared_ptr<RelationshipGraph>&);
  void remove(const std::shared_ptr<RelationshipGraph>&);

  std::mutex m_mutex;  // guards the graphs
  std::vector<std::weak_ptr<RelationshipGraph>> m_graphs;
};
}
