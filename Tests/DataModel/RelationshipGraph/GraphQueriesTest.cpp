// Queries about graphs that need no document.
#include "DataModel/RelationshipGraph/RelationshipGraphUtility.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Json.h"
#include "Tests/CloudFolder.h"

#include <gtest/gtest.h>

namespace Qv {
namespace {
using Graphs = RelationshipGraphUtility;

// Feeds small described graphs to the query functions and compares the answers as text, so one
// table row states all that should and should not be found.
class GraphQueriesTest : public testing::Test {
protected:
  // The cloud has version 2 of "old", while a design has version 1 unless stated otherwise. A
  // plain "old" in a test is therefore out of date.
  GraphQueriesTest() { cloud.publish({"old", {}, 2}); }

  static Graphs::Node rootOf(const Design& design) { return CloudFolder::graphOf(design)->getRootNode(); }
  static void link(const Graphs::Node& from, const Graphs::Node& to) {
    // Calling this twice for the same pair gives two relationships to one node, which is how the
    // long chain below gets its diamonds.
    const auto relationship = std::make_shared<GDX::Relationship>();
    relationship->toUrn(to->uniqueId());
    relationship->docNode(to);
    from->addRelationship(relationship);
  }

  // The names of the queries that find something.
  static std::string findings(const Graphs::Node& node) {
    // The number of ids is always written; the other queries add a word just when they find
    // something, so a missing word in an expected text is a check too.
    std::vector<std::string> ids;
    Graphs::getListOfDocNodeIDsFromRG(node, ids);
    std::vector<ConfigGenerationContext> contexts;
    Graphs::getNodesForConfigGenerations(node, contexts);
    std::string text = formatText("ids:%1%", ids.size());
    for (const ConfigGenerationContext& context : contexts) text += " " + ToHString(*context.memberId);
    if (Graphs::findDirectChildNode(node, CloudFolder::lineageUrn("old"))) text += " child";
    // Version 7 was never published. The query must go by the lineage and disregard the version.
    if (Graphs::doesContainNodeWithLineageId(node, CloudFolder::versionUrn("old", 7))) text += " contains";
    if (Graphs::hasRelations(node, GDX::Relationship::ERelType::eDerived)) text += " derives";
    if (Graphs::hasDeriveDocumentNode(node)) text += " derived";
    if (Graphs::hasMissingXRefs(node)) text += " missing";
    if (Graphs::isAnyNodeGatedIn(node)) text += " gated";
    if (Graphs::isBUComputeNeededForOAL(node)) text += " compute";
    if (const XRefStatus status = Graphs::getDocumentOoDStatus(node); status != XRefStatus::eXRefUpToDate)
      text += formatText(" status:%1%", status);
    if (const auto count = Graphs::getDocumentOoDDeriveCount(node)) text += formatText(" oldDerives:%1%", count);
    return text;
  }

  CloudFolder cloud;
};
}

TEST_F(GraphQueriesTest, ReadsDescriptions) {
  const auto read = [](const std::string& root) {
    return Graphs::createRGFromJSON(JSONNode(R"({"RootNode":)" + root + "}"));
  };
  // A root without contents, one that is no object, text that can't be parsed and an empty node
  // must each give no graph.
  EXPECT_FALSE(read("{}") || read("[1]") || read("broken") || Graphs::createRGFromJSON(JSONNode()));
  // The values are mixed on purpose: a boolean in quotes, a path that climbs out of the folder, a
  // status with and without a blank, an unknown type and an empty child.
  const auto root = read(R"({"docIdentifier":"a", "filePath":"x/a.ovx", "eComposition":"LATEST", "resolutionTime":"T",
      "fileName":"Zoë", "fileType":"ovx", "isTopNode":true, "isSelfGated":"true", "isGatedByParent":true,
      "eDownloadStatus":"Success", "Relationships":[
        {"Name":"b", "FromUrn":"f", "ToPath":"../b", "FromPath":"a", "Type":"eAssociative", "Status":"Fully Resolved",
         "ResolvedToPath":"r", "Attributes":[{"Value":"v"}],
         "ChildNode":{"docIdentifier":"b", "filePath":"x/../../b.ovx", "xRefFilePath":"/b", "eDownloadStatus":"RateLimit"}},
        {"Name":"c", "Type":"other", "Status":"FullyResolved", "ChildNode":{}}]})");
  // The relative path of "a" is completed with the cloud folder, while that of "b" leads outside
  // and is dropped. For "c", the unknown type and the status without a blank both become 0, and
  // the empty child gives no node.
  EXPECT_EQ(root->toString(), L"a LATEST T " + CloudFolder::file("x/a") + L"\r\n  b 2 1 b AS_SAVED  \r\n  c 0 0 \r\n");
  const Graphs::Node a = root->getRootNode();
  const auto toB = a->relationships().front();
  const Graphs::Node b = toB->docNode();
  // The digits 001 are the three flags: "isTopNode" is not taken from the description, the quoted
  // "true" doesn't count, and the real boolean does.
  EXPECT_EQ(formatText("%1% %2% %3%%4%%5% %6% %7% %8%", a->docName(), a->fileType(), a->isTopNode(), a->isSelfGated(),
                       a->isGatedByParent(), a->downloadError(), b->downloadError(), b->xRefFilePath()),
            "Zoë ovx 001 9 4 /b");
  EXPECT_EQ(formatText("%1% %2% %3% %4% %5%", toB->fromUrn(), toB->fromPath(), toB->toPath(), toB->resolvedToPath(),
                       toB->attributeValue("")),
            "f a ../b r v");
}

TEST_F(GraphQueriesTest, LookAtAllThatIsBelow) {
  // The second text is a fragment of JSON that is put into the description of a node, hence its
  // trailing comma.
  const std::string mark = "BUComputeNeeded_OAL", generated = R"("configNode":"row","CNA":"true",)";
  // Some rows differ by one detail. An auxiliary "old" is still found as a child, but isn't
  // counted, compared or computed. An outdated node below gives status 4 even if the root is
  // outdated too. "oldDerives" grows just along unbroken derivations: "b" must itself be derived
  // for "old" below it to count. Of two nested generated nodes the upper one is reported.
  const std::pair<Design, std::string> cases[] = {
      {{"a", {{"b", {{"c"}}}, {"c"}}}, "ids:4"},
      {{"old"}, "ids:1 contains status:5 oldDerives:1"},
      {{"old", {{"old"}}}, "ids:2 child contains status:4 oldDerives:1"},
      {{"a", {{"old", {}, 2}}}, "ids:2 child contains"},
      {{"a", {{"old", {}, 1, "eAuxiliary", mark}}}, "ids:1 child contains"},
      {{"a", {{"b", {{"old", {}, 1, "eDerived"}}}}}, "ids:3 contains derived status:4"},
      {{"a", {{"b", {{"old", {}, 1, "eDerived"}}, 1, "eDerived"}}},
       "ids:3 contains derives derived status:4 oldDerives:1"},
      {{"a", {{"b", {{.name = "c", .attribute = mark}}}}}, "ids:3 compute"},
      {{"a", {{"b", {{.name = "c", .attribute = "UnresolvedLinkReasonAndDetails"}}}}}, "ids:3 missing"},
      {{"a", {{"b", {{.name = "c", .members = R"("isSelfGated":true,)"}}}}}, "ids:3 gated"},
      {{"a", {{.name = "b", .references = {{.name = "c", .members = generated}}, .members = generated}}},
       "ids:3 " + CloudFolder::versionUrn("b")}};
  for (const auto& [design, expected] : cases) EXPECT_EQ(findings(rootOf(design)), expected);

  const auto graph = CloudFolder::graphOf({"a", {{"b", {{"c", {}, 1, "eDerived"}}, 1, "eRequired", mark}, {"d"}}});
  const auto derived = Graphs::getDerivedDocumentNodes(graph);
  // The set holds the target of the derivation and also the root, though nothing derives from "a".
  EXPECT_TRUE(derived.size() == 2 && derived.contains(CloudFolder::lineageUrn("a")) &&
              derived.contains(CloudFolder::lineageUrn("c")));
  const auto find = [&](const char* name) {
    return Graphs::findDocumentNodeFromXRefFolder(CloudFolder::versionUrn(name), "", eComposition::eAsSaved, graph);
  };
  // The mark belongs to the relationship that leads to "b", so its neighbour "d" is not affected.
  EXPECT_TRUE(Graphs::isBUComputeNeededForRelationship(find("a"), find("b")));
  EXPECT_FALSE(Graphs::isBUComputeNeededForRelationship(find("a"), find("d")));
}

TEST_F(GraphQueriesTest, CompareTwoGraphs) {
  const Graphs::Node ours = rootOf({"a", {{"b", {{"c"}}}, {"d", {}, 1, "eAuxiliary"}}});
  // A new version of the auxiliary "d", the absence of "c" and another order all leave the state
  // up to date. A newer "c" two levels down makes a child outdated; a newer root makes the root
  // itself so.
  const std::pair<Design, XRefStatus> cases[] = {{{"a", {{"d", {}, 2}, {"b"}}}, XRefStatus::eXRefUpToDate},
                                                 {{"a", {{"b", {{"c", {}, 2}}}}}, XRefStatus::eXRefChildOutOfDate},
                                                 {{"a", {{"b", {}, 2}}, 2}, XRefStatus::eXRefOutOfDate}};
  for (const auto& [theirs, status] : cases) EXPECT_EQ(Graphs::getDocumentOoDStatus(ours, rootOf(theirs)), status);
}

TEST_F(GraphQueriesTest, EndOnCyclesDiamondsAndLongChains) {
  for (const bool cyclic : {false, true}) {
    const Graphs::Node root = rootOf({"root"});
    Graphs::Node last = root;
    // With two relationships per level the number of paths doubles each time, up to 2 to the power
    // of 30000. A query ends in time just if it enters a node once, and the depth would exhaust
    // the stack of a recursive one.
    for (int level = 0; level < 30000; ++level) {
      const Graphs::Node next = DocumentNode::make(std::to_string(level), eComposition::eAsSaved, "", L"");
      link(last, next);
      link(last, next);
      last = next;
    }
    // Taken before the last link. That link must change the hash of the root through all levels,
    // and turning it auxiliary below must restore the old value.
    const std::uint64_t hash = root->hash();
    link(last, cyclic ? root : rootOf({"leaf"}));
    EXPECT_NE(root->hash(), hash);
    // The count follows the relationships, about two per level, and not the paths.
    EXPECT_EQ(findings(root), cyclic ? "ids:60002" : "ids:60003");
    EXPECT_EQ(Graphs::getDocumentOoDStatus(root, root), XRefStatus::eXRefUpToDate);
    EXPECT_TRUE(root->isSame(root, /*deep*/ true));
    if (!cyclic) Graphs::repairFilePaths(root);
    last->relationships().front()->type(GDX::Relationship::ERelType::eAuxiliary);
    EXPECT_EQ(root->hash(), hash);
    // In the cyclic case the last node owns the root, so without this the shared pointers would
    // keep the whole chain alive.
    last->relationships().front()->docNode(nullptr);
  }
}

TEST_F(GraphQueriesTest, Times) {
  const std::string start = "2024-01-01T00:00:00Z", soon = "2024-01-01T00:00:04.9Z", later = "2024-01-01T00:00:05Z";
  // Times less than five seconds apart count as equal: 4.9 seconds is the same time, 5 seconds is
  // not. The comparison for "after" has the same tolerance.
  EXPECT_TRUE(Graphs::isResolutionTimeSame(start, soon) && !Graphs::isResolutionTimeSame(start, later));
  EXPECT_TRUE(Graphs::isTime1AfterTime2(later, start) && !Graphs::isTime1AfterTime2(soon, start));
  EXPECT_TRUE(Graphs::isTime1BeforeTime2(start, later) && !Graphs::isTime1BeforeTime2(later, start));
  std::stack<Graphs::Node> path;
  for (const std::string& time : {start, later, std::string()}) {
    path.push(DocumentNode::make("id", eComposition::eAsSaved, time, L""));
    path.top()->isSelfGated(!time.empty());
  }
  // The node on top has no gate of its own, so the time comes from the gated node right beneath it
  // and not from the deeper one.
  EXPECT_EQ(Graphs::effectiveGatingTime(path), later);
}
}
