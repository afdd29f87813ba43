/*
 * Builds relationship graphs from open documents and holds on to those that are reported ready.
 * Two of the classes put themselves in place with replace(this) when they are built and withdraw
 * with replace(nullptr) when they are destroyed. So registerGraphServices has only to create one
 * static object of each class, and these serve until the program ends.
 */
#include "Host/GraphServices.h"

#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/RelationshipGraph/RelationshipGraphUtility.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"
#include "Platform/Graph/GraphServices.h"

namespace Host {
namespace {
using namespace Qv;

class MetaDataMgr : public DocumentMetaDataMgr {
public:
  std::wstring fileCacheDirectory() const override { return PathInfo::cloudCacheDirectory().wstring(); }
};

class GraphsOfOpenDocuments : public DocDataPlugins {
public:
  GraphsOfOpenDocuments() { replace(this); }
  ~GraphsOfOpenDocuments() override { replace(nullptr); }

  std::pair<std::shared_ptr<RelationshipGraph>, OperationResponseInfo> createRG(
      const std::string& lineageId, const RelationshipGraphParams& params) override {
    std::vector<Document*> documents;
    DocumentMgr::get()->documentsByLineage(ToIString(lineageId), &documents, /*includeOpening*/ false,
                                           /*skipOpenedForReference*/ false);
    // Without an open document of this lineage the base class answers, so its result also decides
    // what the caller is told.
    if (documents.empty()) return DocDataPlugins::createRG(lineageId, params);
    OperationResponseInfo response;
    response.downloadStatus(eDownloadStatus::eSuccess);
    // Several open documents may share a lineage; the first in the list stands for them.
    return {RelationshipGraphUtility::createRG(documents.front(), /*followDerived*/ true), response};
  }
};

// Keeps the newest graph of each document alive, since the graph manager lists only graphs that somebody holds.
class NewestGraphs : public DocEventListener {
public:
  NewestGraphs() { replace(this); }
  ~NewestGraphs() override { replace(nullptr); }

  void relationshipGraphReady(std::shared_ptr<RelationshipGraph> graph) override {
    // A later graph with the same root id takes the place of the earlier one, whose reference is
    // released here.
    m_graphs[graph->getRootNode()->uniqueId()] = graph;
  }

private:
  std::map<std::string, std::shared_ptr<RelationshipGraph>> m_graphs;  // the keys are the ids of the roots
};
}

void registerGraphServices() {
  static MetaDataMgr metaData;
  static GraphsOfOpenDocuments service;
  static NewestGraphs listener;
}
}
