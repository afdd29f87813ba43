#pragma once
// Builds relationship graphs and answers questions about them. A graph has a node for each document that its root
// document references, and a relationship for each link that is not auxiliary.
//
// A document that is reached twice is one node, and graphs of a service may have cycles. Whatever looks below a node
// goes depth first in the order of the relationships, and looks at each node once. Nothing here keeps any state.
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

  // Making and finding graphs

  // The graph of an open document, from its links. A relationship has no target when its document is missing or not
  // open, or when it would close a cycle. A derived link that is followed gets one even if its document is not open.
  // Only documents in the file cache give their nodes a file path.
  static Graph createRG(Document*, bool followDerived);
  // Asks the application's service, through the graph manager. Empty when the service has no graph.
  static Graph createRelationshipGraph(const std::string& documentId, eComposition, const std::string& resolutionTime);
  // Reads a description; empty when it has no root with an id. A "filePath" is taken to lie in the file cache, and one
  // that would leave it is dropped. An "xRefFilePath" may name any file, and that file is opened with the graph: pass
  // only descriptions that the application trusts.
  static Graph createRGFromJSON(const JSONNode& description);
  // One graph through a chain of lineages, each of which references the next; all but the first are taken at their
  // latest. The response is the service's last one that was no success. When one of the lineages has no graph, none is
  // made, and the status is eInvalidVersionUrn. Throws when a computed copy cannot be made.
  static std::pair<Graph, OperationResponseInfo> createRGForChainUpdate(const std::queue<std::string>& lineages,
                                                                        bool downloadFiles);
  // The first of the graph manager's graphs with such a root; empty when there is none.
  static Graph findGraph(const std::string& documentId, eComposition);
  static Graph findGraph(const Document*);
  static Graph getRelGraphForTopLevelDocumentBeingOpened();
  // A command calls it with two graphs that differ. It does nothing, but a developer can compare them here.
  static void dumpRelationshipGraphs(Graph, Graph) {}

  // Links and relationships. A relationship has paths only into the file cache. Any other path of a link takes the
  // place of a URN that the link lacks.

  static Relationship getRelationshipFromLink(std::shared_ptr<LinkInfo>);      // It has no target yet.
  static std::shared_ptr<LinkInfo> getLinkInfoFromRelationship(Relationship);  // It belongs to no manager.
  // The document's persistent link that has this stored path or this lineage id; auxiliary links don't count.
  static std::shared_ptr<LinkInfo> getLinkInfo(std::wstring path, Document*);

  // Identifiers: the cloud's where there is one, else the lineage id. Each is empty for a null argument.

  static std::string getDocIDFromDocumentPtr(const Document*);
  static std::string getLineageIdFromDocumentPtr(const Document*);
  static std::string getLineageIdFromDocumentNodePtr(const Node&);
  static std::string getTargetDocIDFromLinkInfo(std::shared_ptr<LinkInfo>);  // Failing both, a path outside the cache.
  static std::string getTargetDocIDFromRelationship(Relationship);

  // Searches (RelationshipGraphQueries.cpp). Unless it says otherwise, each finds nothing in an empty node.

  static Node findDirectChildNode(Node, const std::string& lineageId);
  static Node findDocumentNodeFromXRefFolder(const std::string& documentId, const std::string& resolutionTime,
                                             eComposition, const Graph&);
  static bool doesContainNodeWithLineageId(Node, const std::string& lineageUrn);  // In any version, also the node.
  static bool hasRelations(Node, GDX::Relationship::ERelType);                    // Only the node's own ones count.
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

  // Being out of date (RelationshipGraphStatus.cpp). A node must not be empty unless a second node or a document is
  // given with it.

  // Whether the version service knows a later version of the node, and says that it is not the latest milestone.
  static bool isNodeOOD(const Node&);
  static bool isDocNodeOutOfDate(Node, const std::wstring& versionUrn);  // Whether it stands for another version.
  // A document below that is out of date wins over the node's own state. The first form asks the version service, and
  // throws when the metadata manager's version of a local file is no number. The second compares with another graph.
  static XRefStatus getDocumentOoDStatus(const Node&);
  static XRefStatus getDocumentOoDStatus(const Node&, const Node& other);
  // How many nodes are out of date among this one and those that derived relationships alone lead to.
  static std::uint64_t getDocumentOoDDeriveCount(const Node&);
  // The open documents that differ from the cloud's graph, and all that reference them; referenced ones come first.
  static std::vector<const Document*> getOODxRefs(Document*, const Node& cloudRoot);
  static bool hasOODxRefs(Document*, const Node& cloudRoot);
  // ISO 8601 times that are less than five seconds apart count as the same.
  static bool isResolutionTimeSame(const std::string& resolutionTime1, const std::string& resolutionTime2);
  static bool isTime1AfterTime2(const std::string& time1, const std::string& time2);
  static bool isTime1BeforeTime2(const std::string& time1, const std::string& time2);

  // Copies to open (RelationshipGraphPaths.cpp). A referenced document is opened from its node's x-ref file path. That
  // is a plain copy, or a computed one that can take the results of a bottom-up (BU) compute. One thread at a time may
  // change a node's paths. The two operations that make copies throw when a computed one cannot be made.

  // Whether a relationship anywhere below the node is marked as needing a compute.
  static bool isBUComputeNeededForOAL(const Node&);
  static bool isBUComputeNeededForRelationship(const Node& parent, const Node& child);
  // Gives each node below this one its copy: a computed one when it needs a compute or the compute cache has results
  // for it. Derived documents and nodes without a file get none. The relationships get the matching paths.
  static void repairFilePaths(Node);
  // Does so for one node, without asking the compute cache, and answers the copy's path.
  static std::wstring redirectForReference(const Node&);
  // Gives the node's children the paths of the links that have their relationships' names. The links don't change.
  static void replaceLinksFrom(const LinkMgr*, Node);
  // The hash in the path of a computed copy; no value for any other path.
  static std::optional<std::wstring> getRGHashFromFilePath(std::wstring path);

private:
  static constexpr double m_timeComparisonTolerance = 5.0;
};
}
