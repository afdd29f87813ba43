// Graphs that are built from open documents, or compared with them.
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/RelationshipGraph/RelationshipGraphUtility.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/FeatureFlags.h"
#include "Platform/Graph/GraphWalk.h"
#include "Tests/CloudFolder.h"
#include "Tests/DataModel/Documents.h"
#include "Tests/TemporaryFolder.h"

namespace Qv {
namespace {
// Builds relationship graphs from saved, linked documents and checks their shape, and matches open
// documents against graphs that a simulated cloud describes. Tests create designs from the bottom
// up with design(), add special links with link(), and turn the resulting graph into one line of
// text with outline(). Published graphs supply the other side, so a test can make the cloud
// disagree with what is open. Documents stay open unless a test closes them, which decides whether
// a link finds its target.
class GraphOfDocumentsTest : public DocumentsTest {
protected:
  using Graphs = RelationshipGraphUtility;
  using ELinkType = LinkInfo::ELinkType;

  // Makes and saves a design, after those that it references.
  Document* design(const std::string& name, const std::vector<Document*>& references = {}) {
    Document* const document = CloudFolder::create(assetType(), name);
    for (Document* const target : references) CloudFolder::reference(document, target);
    save(document);
    return document;
  }
  static void save(Document* document) {
    Status status;
    EXPECT_TRUE(document->save(status, nullptr)) << status.toString().c_str();
  }
  static std::shared_ptr<LinkInfo> link(Document* source, const wchar_t* name, Document* target, ELinkType type) {
    return LinkMgr::get(source)->createLink(name, target, type, LinkInfo::EPathType::eCloudFileItem, true, true);
  }

  // Lists the relationships by their depths and names. "!" marks a relationship without a target, "=" one whose node
  // was met before.
  static std::string outline(const Graphs::Graph& graph) {
    std::string text;
    // enterTarget() both asks and acts: it leads the walk below the target and returns false for a
    // node met before, whose relationships are then not listed again. It must be called once per
    // relationship, and not without a target.
    for (GraphWalk walk(graph->getRootNode()); walk.next();)
      text += formatText("%1%%2%%3% ", walk.depth(), walk.relationship()->name(),
                         !walk.target()       ? "!"
                         : walk.enterTarget() ? ""
                                              : "=");
    return text;
  }
  static Graphs::Node child(const Graphs::Node& node, const char* name) {
    return Graphs::findDirectChildNode(node, CloudFolder::lineageUrn(name));
  }

  CloudFolder cloud;
};
}

TEST_F(GraphOfDocumentsTest, ASharedPartIsOneNodeAndACycleEnds) {
  Document* const leaf = design("leaf");
  Document* const shared = design("shared", {leaf});
  Document* const sub = design("sub", {design("left", {shared}), design("right", {shared})});
  Document* const top = design("top", {sub});
  // These links close two cycles, from "leaf" back to "sub" and to "top".
  link(leaf, L"toTop", top, ELinkType::eAssociative);
  link(leaf, L"toSub", sub, ELinkType::eAssociative);
  link(top, L"auxiliary", design("other"), ELinkType::eAuxiliary);

  auto graph = Graphs::createRG(top, true);
  // Links back to a document further up become relationships without a target. "shared" is listed
  // a second time below "right" but not entered, and the auxiliary link is left out. "toSub"
  // precedes "toTop" although it was linked later, so creation order doesn't count.
  EXPECT_EQ(outline(graph), "1sub 2left 3shared 4leaf 5toSub! 5toTop! 2right 3shared= ");
  const std::weak_ptr<DocumentNode> node = child(graph->getRootNode(), "sub");
  EXPECT_EQ(node.lock()->filePath(), CloudFolder::file("sub"));
  EXPECT_EQ(node.lock()->resolutionTime(), "NOW");
  graph.reset();
  // If a relationship owned a node further up, the shared pointers would keep each other alive and
  // the node would outlive its graph.
  EXPECT_TRUE(node.expired());
}

TEST_F(GraphOfDocumentsTest, LinksWithoutAnOpenTarget) {
  Document* const top = design("top");
  Document *const derived = design("derived"), *const closed = design("closed");
  link(top, L"derived", derived, ELinkType::eDerived);
  link(top, L"closed", closed, ELinkType::eAssociative);
  // This target stays open; the attribute alone makes the link count as unresolved.
  link(top, L"missing", design("missing"), ELinkType::eAssociative)
      ->addAttribute("UnresolvedLinkReasonAndDetails", L"{}");
  derived->close();
  closed->close();
  // The second argument makes the difference for the closed source of a derivation: with true it
  // gets a node, made from what the link knows. A closed target of another type has none either
  // way.
  EXPECT_EQ(outline(Graphs::createRG(top, false)), "1closed! 1derived! 1missing! ");
  const auto graph = Graphs::createRG(top, true);
  EXPECT_EQ(outline(graph), "1closed! 1derived 1missing! ");
  EXPECT_EQ(child(graph->getRootNode(), "derived")->uniqueId(), CloudFolder::versionUrn("derived"));
}

TEST_F(GraphOfDocumentsTest, AGatedDocumentHandsItsTimeDown) {
  Document* const part = design("part");
  Document* const gated = design("gated", {part});
  Document* const top = design("top", {gated, part});
  gated->setGated(true);
  gated->setResolutionTime("2024-01-01T00:00:00Z");
  const auto graph = Graphs::createRG(top, true);
  // "part" appears twice without "=", so it has two nodes: one below "gated" with the handed-down
  // time, and one directly below "top". Sharing a node would give both the same time.
  EXPECT_EQ(outline(graph), "1gated 2part 1part ");
  const Graphs::Node below = child(child(graph->getRootNode(), "gated"), "part");
  EXPECT_TRUE(below->isGatedByParent() && !below->isSelfGated());
  EXPECT_EQ(below->resolutionTime(), gated->resolutionTime());
}

TEST_F(GraphOfDocumentsTest, LinksBecomeRelationshipsAndBack) {
  Document* const top = design("top");
  const auto link = CloudFolder::reference(top, design("part"));
  link->addAttribute("colour", L"red");
  const auto relationship = Graphs::getRelationshipFromLink(link);
  // The graph has the full path, though the link is relative.
  EXPECT_EQ(relationship->toPath(), CloudFolder::file("part"));
  EXPECT_EQ(relationship->fromPath(), CloudFolder::file("top"));
  const auto describe = [](LinkInfo& described) {
    return formatText("%1% %2% %3% %4% %5% %6% %7% %8%", described.name(), described.fromPath(), described.fullToPath(),
                      described.resolvedToPath(), described.linkType(), described.status(), described.lineageId(),
                      described.attributeValue("colour"));
  };
  // Going to a relationship and back must lose none of the eight listed properties, including the
  // added attribute.
  EXPECT_EQ(describe(*Graphs::getLinkInfoFromRelationship(relationship)), describe(*link));
  // The link is found by the path of its target or by its lineage, but the document's own path is
  // no link.
  EXPECT_EQ(Graphs::getLinkInfo(CloudFolder::file("part"), top), link);
  EXPECT_EQ(Graphs::getLinkInfo(ToIString(CloudFolder::lineageUrn("part")), top), link);
  EXPECT_EQ(Graphs::getLinkInfo(CloudFolder::file("top"), top), nullptr);
}

TEST_F(GraphOfDocumentsTest, EveryParentOfAChangedDocumentIsOutOfDate) {
  Document* const shared = design("shared");
  Document *const left = design("left", {shared}), *const right = design("right", {shared});
  Document* const top = design("top", {left, right, design("same")});
  const auto cloudRoot = [](int version) {
    const auto root =
        CloudFolder::graphOf({"top", {{"same"}, {"right", {{"shared"}}}, {"left", {{"shared", {}, version}}}}})
            ->getRootNode();
    // graphOf() makes a separate "shared" for each mention, and the one below "right" has version
    // 1. Replacing it lets both parents hold the node of the requested version, as in a real
    // graph.
    child(root, "right")->relationships().front()->docNode(child(child(root, "left"), "shared"));
    return root;
  };
  EXPECT_TRUE(Graphs::getOODxRefs(top, cloudRoot(1)).empty());
  EXPECT_FALSE(Graphs::hasOODxRefs(top, cloudRoot(1)));
  // The changed document comes first and its parents follow, each once, with "top" last and "same"
  // absent. "left" precedes "right" as in the documents, although the cloud lists them the other
  // way round.
  EXPECT_EQ(Graphs::getOODxRefs(top, cloudRoot(2)), (std::vector<const Document*>{shared, left, right, top}));
  EXPECT_TRUE(Graphs::hasOODxRefs(top, cloudRoot(2)));
}

TEST_F(GraphOfDocumentsTest, AnOpenDocumentIsFoundByItsGraph) {
  Document* const top = design("top", {design("part")});
  const auto graph = CloudFolder::graphOf({"top", {{"part"}}});
  EXPECT_EQ(DocumentMgr::get()->document(graph->getRootNode()), std::vector{top});
  // The root is the same, but a newer "part" below it is enough for the open document not to
  // match.
  EXPECT_TRUE(DocumentMgr::get()->document(CloudFolder::graphOf({"top", {{"part", {}, 2}}})->getRootNode()).empty());

  FlagsManager::get()->setFeatureValue("openAsLatestEnabled", true);
  FlagsManager::get()->setFeatureValue("openAtTimeEnabled", false);
  // No document was saved at this path, so the open can succeed just by recognising the document
  // that is already open.
  graph->getRootNode()->filePath(CloudFolder::file("elsewhere"));
  Status status;
  EXPECT_EQ(DocumentMgr::get()->open(L"", status, graph), top);
  // The flags are shared by the whole process and would otherwise change the behaviour of later
  // tests.
  for (const char* const flag : {"openAsLatestEnabled", "openAtTimeEnabled"})
    FlagsManager::get()->resetFeatureValue(flag);
}

TEST_F(GraphOfDocumentsTest, AChainRunsThroughCloudAndLocalDocuments) {
  const TemporaryFolder outsideTheCloud;
  Document* const local = createDocument();
  local->path((outsideTheCloud.path() / "local.design").wstring());
  CloudFolder::reference(local, design("edited"));
  save(local);
  design("top", {local});
  cloud.publish({"top", {{"other"}}});  // the cloud doesn't know of the local document
  cloud.publish({"edited", {{.name = "part", .attribute = "BUComputeNeeded_OAL"}}});
  int questions = 0;
  // The first question reports a rate limit and later ones don't. The response at the end must
  // still carry the early failure.
  cloud.onQuestion = [&](const RelationshipGraphParams&, OperationResponseInfo& response) {
    if (++questions == 1) response.downloadStatus(eDownloadStatus::eRateLimit);
  };
  const auto chain = [](std::deque<std::string> lineages) {
    return Graphs::createRGForChainUpdate(std::queue(lineages), false);
  };

  const std::string localId = ToHString(local->lineageId());
  const auto [graph, response] = chain({CloudFolder::lineageUrn("top"), localId, CloudFolder::lineageUrn("edited")});
  // Three sources are joined: the cloud knows "other" below "top", the open document adds "local",
  // and a further question to the cloud supplies "part" below "edited".
  EXPECT_EQ(outline(graph), "1other 1local 2edited 3part ");
  EXPECT_EQ(response.downloadStatus(), eDownloadStatus::eRateLimit);
  const Graphs::Node edited = child(Graphs::findDirectChildNode(graph->getRootNode(), localId), "edited");
  // "edited" was the root of its own answer and must lose that role when it is put below "local".
  // Its path contains its hash because "part" is marked as needing a computation.
  EXPECT_TRUE(!edited->isTopNode() && edited->composition() == eComposition::eLatest);
  EXPECT_EQ(Graphs::getRGHashFromFilePath(edited->xRefFilePath()), std::to_wstring(edited->hash()));

  Alerts alerts;
  // "top" is not referenced by "edited", so the chain stops there and the graph of "edited" is
  // returned as it is.
  EXPECT_EQ(outline(chain({CloudFolder::lineageUrn("edited"), CloudFolder::lineageUrn("top")}).first), "1part ");
  for (const auto& [none, failure] : {chain({}), chain({""}), chain({localId, "unknown"})})
    EXPECT_TRUE(!none && failure.downloadStatus() == eDownloadStatus::eInvalidVersionUrn);
  EXPECT_EQ(alerts.take().size(), 3u);
}
}
