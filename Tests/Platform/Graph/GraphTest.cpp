/*
 * Covers the version lookup, the graph of documents that reference each other, and the matrices of
 * nested objects. The graph helpers build nodes and link them from the referencing document to the
 * referenced one. Comparison, hash and text output then walk those links, and must end on a cycle
 * and not depend on the order of siblings.
 */
#include "Platform/Graph/Geometry.h"
#include "Platform/Graph/GraphServices.h"

#include <gtest/gtest.h>

using namespace Qv;
namespace {
TEST(VersionPluginsService, OnlyKnownNewerVersionsMakeADocumentOld) {
  VersionPluginsService versions;
  // The older version arrives last and must not replace the newer one, so 4 stays the latest
  // known. It is stored for the lineage and found for file versions with the same X.
  versions.updateCacheMap("urn:a:dm.lineage:X", 4, 0);
  versions.updateCacheMap("urn:a:dm.lineage:X", 3, 0);
  using enum EOutOfDateType;
  // Version 3 is old because 4 is known. A missing version, "3a" or an unknown file can't be
  // judged, and what is unknown counts as the tip.
  for (const auto& [urn, state, isTip] :
       {std::tuple("urn:a:fs.file:vf.X?version=3", eOutOfDate, false),
        std::tuple("urn:a:fs.file:vf.X?version=4", eUpToDate, true), std::tuple("urn:a:fs.file:vf.X", eUnknown, true),
        std::tuple("urn:a:fs.file:vf.X?version=3a", eUnknown, true),
        std::tuple("urn:a:fs.file:vf.Y?version=1", eUnknown, true), std::tuple("", eUnknown, true)}) {
    EXPECT_EQ(versions.isOutOfDate(urn), state) << urn;
    EXPECT_EQ(versions.isCloudTip(urn), isTip) << urn;
  }
}

using Node = std::shared_ptr<DocumentNode>;
using ERelType = GDX::Relationship::ERelType;

Node node(const std::string& id, const std::string& time = {}) {
  return DocumentNode::make(id, eComposition::eAsSaved, time, L"");
}
void link(const Node& from, const Node& to, ERelType type = ERelType::eRequired) {
  const auto relationship = std::make_shared<GDX::Relationship>();
  relationship->type(type);
  relationship->docNode(to);
  from->addRelationship(relationship);
}

// The document a references b and c. Both reference d, which references a again. An auxiliary document doesn't count.
TEST(RelationshipGraph, SharedNodesAndCycles) {
  // The flag swaps the order of b and c, and the parameter d gives the id of the node that both
  // reference. The auxiliary document gets another id in the reversed graph, so the graphs are the
  // same only if it is left out.
  const auto make = [](bool reversed, const std::string& d) {
    const auto graph = RelationshipGraph::make("a", eComposition::eAsSaved, "", L"/a.ovx");
    const Node a = graph->getRootNode(), b = node("b", "NOW"), c = node("c"), last = node(d);
    link(a, reversed ? c : b);
    link(a, reversed ? b : c);
    link(a, node(reversed ? "x" : "y"), ERelType::eAuxiliary);
    link(b, last, ERelType::eDerived);
    link(c, last);
    link(last, a);
    // Only b references the last node as derived; c has it as required, and a null node is simply
    // not found.
    EXPECT_TRUE(b->isDeriveDocNode(last));
    EXPECT_FALSE(c->isDeriveDocNode(last) || b->isDeriveDocNode(nullptr) || b->isDeriveDocNode(a));
    EXPECT_EQ(a->findNodeByDocId(d, eComposition::eAsSaved, ""), last);
    // The time belongs to the search: b was made with "NOW", so an empty time doesn't find it.
    EXPECT_EQ(a->findNodeByDocId("b", eComposition::eAsSaved, ""), nullptr);
    return graph;
  };
  const auto graph = make(false, "d"), reversed = make(true, "d"), other = make(false, "e");
  // A shallow comparison stops at the root. The ids "d" and "e" differ two levels below it, which
  // takes a deep comparison or the hash to see.
  EXPECT_TRUE(graph->isSame(reversed, /*deep*/ true));
  EXPECT_TRUE(graph->isSame(other, /*deep*/ false));
  EXPECT_FALSE(graph->isSame(other, /*deep*/ true));
  EXPECT_EQ(graph->getRootNode()->hash(), reversed->getRootNode()->hash());
  EXPECT_NE(graph->getRootNode()->hash(), other->getRootNode()->hash());
  // A node that was printed before appears again without its references: d under c stands alone,
  // and a under d ends the cycle. The first number of a line follows the type of the link, here 3
  // for required, 4 for derived and 1 for auxiliary.
  EXPECT_EQ(
      graph->toString(),
      L"a AS_SAVED  /a.ovx\r\n   3 0 b AS_SAVED NOW \r\n     4 0 d AS_SAVED  \r\n       3 0 a AS_SAVED  /a.ovx\r\n"
      L"   3 0 c AS_SAVED  \r\n     3 0 d AS_SAVED  \r\n   1 0 y AS_SAVED  \r\n");
  for (const auto& made : {graph, reversed, other})  // nodes in a cycle keep each other alive, so the test breaks it
    for (const auto& relationship : made->getRootNode()->relationships())
      made->getRootNode()->removeRelationship(relationship);
}

TEST(DocumentNode, IdsAndHashes) {
  const std::string version = "urn:a:fs.file:vf.X?version=3", lineage = "urn:a:dm.lineage:X";
  // A file version and its lineage are the same document as long as no definite time is asked for.
  EXPECT_TRUE(node(version)->isSame(node(lineage, "NOW"), /*deep*/ false));
  EXPECT_FALSE(node(version)->isSame(node(lineage, "2024-01-01T00:00:00Z"), /*deep*/ false));
  EXPECT_FALSE(node(version)->isSame(nullptr, /*deep*/ false));
  // Folders and rows on disk are named by these numbers, so they must never change.
  EXPECT_EQ(node("")->hash(), 0u);
  EXPECT_EQ(node("a")->hash(), 16560570466610644588u);
  // "NOW" hashes like no time at all, while another text such as "T" changes the number.
  EXPECT_EQ(node("a", "NOW")->hash(), node("a")->hash());
  EXPECT_EQ(node("a", "T")->hash(), 12380276087450092848u);
}

TEST(Geometry, TransformsActFromTheLeafOutwards) {
  TqGeMatrix3d turn, move, path;
  // The turn takes X to Y and Y to -X, so (1, 2, 3.5) becomes (-2, 1, 3.5), and the move by 10
  // makes it (8, 1, 3.5). In the other order the result would be (-2, 11, 3.5).
  turn.setCoordSystem(TqGePoint3d::kOrigin, TqGeVector3d::kYAxis, -TqGeVector3d::kXAxis, TqGeVector3d::kZAxis);
  move.setCoordSystem({10, 0, 0}, TqGeVector3d::kXAxis, TqGeVector3d::kYAxis, TqGeVector3d::kZAxis);
  Utility::push_back(path, move);  // the matrix of the outermost object comes first
  Utility::push_back(path, turn);
  EXPECT_EQ(Utility::debugString(Utility::transformToWorld({1, 2, 3.5}, path)), L"(8, 1, 3.5)");
  // A vector has a direction but no place, so the move leaves it alone and only the turn shows.
  EXPECT_TRUE((path * TqGeVector3d::kXAxis).isEqualTo(TqGeVector3d::kYAxis));
}
}
