#pragma once
// Builds relationship graphs and answers questions about them. A graph has a node for each document that its root
// document references, and a relationship for each link that is not auxiliary.
//
// A document that is reached twice is one node, and graphs of a service may have cycles. All functions that look below
// a node go depth first, in the order of the relationships, and look at each node once. The class keeps no state.
#include "DataModel/Utility/ConfigGeneration.h"
#include "Platform/Graph/Graph.h"

#include <map>
#include <memory>
#include <optional>
#include <queue>
#include <stack>
#include <string>
#include <vector>

namespace Qv {
class Document;
class JSONNode;
class LinkInfo;
class LinkMgr;

class RelationshipGraphUtility {
public:
  using Graph = std::shared_ptr<RelationshipGraph>;
  using Node = std::shared_ptr<DocumentNode>;
  using Relationship = std::shared_ptr<GDX::Relationship>;

  // ---- Making and finding graphs ----

  // The graph of an open document, from its links. A relationship has no target when its document is missing or not
  // open, or when it would close a cycle. A derived link that is followed gets one even if its document is not open.
  // Only documents in the file cache give their nodes a file path.
  static Graph createRG(Document*, bool followDerived);
  // Asks the application's service, through the graph manager. Empty when the service has no graph.
  static Graph createRelationshipGraph(const std::string& documentId, eComposition, const std::string& resolutionTime);
  // Reads a description; empty when it has no root with an id. A "filePath" has to lie in the file cache, and is
  // dropped if it leads out of it. An "xRefFilePath" may name any file, and that file is opened with the graph: so pass
  // only descriptions that the application trusts.
  static Graph createRGFromJSON(const JSONNode& description);
  // Makes one graph through a chain of lineages, each of which references the next. All lineages but the first are
  // taken at their latest version. The response is the last one of the service that reported no success. When one of
  // the lineages has no graph, the result is empty, and the response says eInvalidVersionUrn. Throws when a computed
  // copy cannot be made.
  static std::pair<Graph, OperationResponseInfo> createRGForChainUpdate(const std::queue<std::string>& lineages,
                                                                        bool downloadFiles);
  // The first graph in the graph manager's list whose root is this document; empty when there is none.
  static Graph findGraph(const std::string& documentId, eComposition);
  static Graph findGraph(const Document*);
  static Graph getRelGraphForTopLevelDocumentBeingOpened();
  // A command calls it with two graphs that differ. It does nothing, but a developer can compare them here.
  static void dumpRelationshipGraphs(Graph, Graph) {}

  // Links and relationships. A relationship keeps only paths into the file cache. When a link has another path and
  // lacks the URN, the path takes the URN's place.

  static Relationship getRelationshipFromLink(std::shared_ptr<LinkInfo>);      // it has no target yet
  static std::shared_ptr<LinkInfo> getLinkInfoFromRelationship(Relationship);  // it belongs to no manager
  // The document's persistent link that has this stored path or this lineage id; auxiliary links don't count.
  static std::shared_ptr<LinkInfo> getLinkInfo(std::wstring path, Document*);

  // Identifiers. Each is the identifier in the cloud, or else the lineage id. For a null argument it is empty.

  static std::string getDocIDFromDocumentPtr(const Document*);
  static std::string getLineageIdFromDocumentPtr(const Document*);
  static std::string getLineageIdFromDocumentNodePtr(const Node&);
  // If the link has neither identifier, its path is returned, provided that it leads out of the file cache.
  static std::string getTargetDocIDFromLinkInfo(std::shared_ptr<LinkInfo>);
  static std::string getTargetDocIDFromRelationship(Relationship);

  // Searches (RelationshipGraphQueries.cpp). In an empty node each search finds nothing, unless its comment says
  // otherwise.

  static Node findDirectChildNode(Node, const std::string& lineageId);
  static Node findDocumentNodeFromXRefFolder(const std::string& documentId, const std::string& resolutionTime,
                                             eComposition, const Graph&);
  // Searches for any version, and includes the node itself.
  static bool doesContainNodeWithLineageId(Node, const std::string& lineageUrn);
  static bool hasRelations(Node, GDX::Relationship::ERelType);  // only the node's own relationships count
  static bool hasDeriveDocumentNode(Node);
  static bool hasMissingXRefs(Node);
  static bool isAnyNodeGatedIn(Node);
  // The root and every target of a derived relationship, by lineage id.
  static std::map<std::string, Node> getDerivedDocumentNodes(Graph);
  // Appends the id of a top node, and the target id of each relationship that is not auxiliary. Ids may repeat.
  static void getListOfDocNodeIDsFromRG(Node, std::vector<std::string>& ids);
  // Appends a context for each node whose configuration has to be generated, and doesn't look below such a node.
  static void getNodesForConfigGenerations(Node, std::vector<ConfigGenerationContext>& contexts);
  // The resolution time of the topmost self-gated node; empty when there is none.
  static std::string effectiveGatingTime(std::stack<Node> path);
  static std::string strA2LDirtyFlag() { return "needToDirtyForA2L"; }
  static std::string strA2LOpenRWFlag() { return "needToOpenDocumentForRW_A2L"; }

  // Questions about what is out of date (RelationshipGraphStatus.cpp). A node may be empty only where a second node or
  // a document is given with it.

  // Whether the version service knows a later version of the node, and also says that the node is not the latest
  // milestone.
  static bool isNodeOOD(const Node&);
  static bool isDocNodeOutOfDate(Node, const std::wstring& versionUrn);  // whether the node stands for another version
  // When a document below the node is out of date, the result tells that, and not the node's own state. The first form
  // asks the version service, and throws when the metadata manager's version of a local file is no number. The second
  // compares with another graph.
  static XRefStatus getDocumentOoDStatus(const Node&);
  static XRefStatus getDocumentOoDStatus(const Node&, const Node& other);
  // Counts the nodes that are out of date: this node, and those to which only derived relationships lead.
  static std::uint64_t getDocumentOoDDeriveCount(const Node&);
  // The open documents that differ from the cloud's graph, and all documents that reference them. Referenced documents
  // come first.
  static std::vector<const Document*> getOODxRefs(Document*, const Node& cloudRoot);
  static bool hasOODxRefs(Document*, const Node& cloudRoot);
  // ISO 8601 times that are less than five seconds apart count as the same.
  static bool isResolutionTimeSame(const std::string& resolutionTime1, const std::string& resolutionTime2);
  static bool isTime1AfterTime2(const std::string& time1, const std::string& time2);
  static bool isTime1BeforeTime2(const std::string& time1, const std::string& time2);

  // Copies to open (RelationshipGraphPaths.cpp). A referenced document is opened from the x-ref file path of its node.
  // There lies a plain copy, or a computed copy, which can take the results of a bottom-up (BU) compute. Only one
  // thread at a time may change a node's paths. The two operations that make copies throw when a computed copy can't be
  // made.

  // Whether a relationship anywhere below the node is marked as needing a compute.
  static bool isBUComputeNeededForOAL(const Node&);
  static bool isBUComputeNeededForRelationship(const Node& parent, const Node& child);
  // Gives each node below this one its copy. The copy is a computed one when the node needs a compute, or when the
  // compute cache has results for it. Derived documents and nodes without a file get none. The relationships get the
  // matching paths.
  static void repairFilePaths(Node);
  // Does the same for one node, and returns the path of the copy. Here the compute cache isn't asked.
  static std::wstring redirectForReference(const Node&);
  // Gives the node's children the paths of links: each link has the name of the child's relationship. The links don't
  // change.
  static void replaceLinksFrom(const LinkMgr*, Node);
  // The hash in the path of a computed copy; no value for any other path.
  static std::optional<std::wstring> getRGHashFromFilePath(std::wstring path);

private:
  static constexpr double m_timeComparisonTolerance = 5.0;
};
}
