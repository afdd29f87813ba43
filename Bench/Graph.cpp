// The graph of an assembly of small cloud documents in 20 levels, each of which uses three of the next level. The
// references to the last level need a compute. "open" and "save" are the yardsticks for the other steps.
#include "Bench/Bench.h"
#include "Bench/SampleEntity.h"
#include "DataModel/Asset/Asset.h"
#include "DataModel/Asset/AssetType.h"
#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/RelationshipGraph/ComputeCacheDBHandler.h"
#include "DataModel/RelationshipGraph/ComputeCacheMgr.h"
#include "Host/Types.h"
#include "Platform/Base/Text.h"
#include "Tests/CloudFolder.h"

#include <stdexcept>

namespace Qv::Bench {
namespace {
using Graphs = RelationshipGraphUtility;
// Without the top document, which comes on top of these levels: a width of 200 makes 20 * 200 + 1
// = 4001 documents.
constexpr unsigned levelsOfAssembly = 20;

void require(bool holds, const std::string& failure) {
  if (!holds) throw std::runtime_error(failure);
}

// Fails on errors alone, so a status that is neither ok nor an error passes.
void saveAssembly(Document* top) {
  Status status;
  top->save(status, nullptr);
  require(!status.isError(), ToHString(status.toString()));
}

// The referenced documents must exist already, so an assembly is built from the bottom up. Ten
// entities with a chain length of 256 make a single chain with one root. needCompute marks each of
// the references, not the document itself.
Document* makeDesign(const std::string& name, const std::vector<Document*>& references, bool needCompute) {
  Document* const document = CloudFolder::create(AssetTypeMgr::get()->assetType("OrvidaAssetType"), name);
  SampleEntity::makeMany(document->activeAsset()->segment(SegmentType::eDesign), 10, 256);
  for (Document* const target : references) {
    const auto link = CloudFolder::reference(document, target);
    if (needCompute) link->addAttribute(LinkUtility::strBUComputeNeeded_OAL(), L"true");
  }
  saveAssembly(document);
  return document;
}

// Level 0 is the last level and has no references. Each later level refers to the one made before
// it, which is kept in below, and the top refers to the whole of level 19. The names are unique:
// with a width of 200, document 5 of level 2 is "405".
Document* makeAssembly(unsigned width) {
  std::vector<Document*> below;
  for (unsigned level = 0; level < levelsOfAssembly; ++level) {
    std::vector<Document*> documents;
    for (unsigned i = 0; i < width; ++i) {
      std::vector<Document*> references;
      // Wraps around at the end of the level: with a width of 200, document 66 uses 198, 199 and
      // 0. The width must be at least 3 for the three to differ. The condition on the level keeps
      // level 0 from indexing the empty vector.
      for (unsigned k = 0; k < 3 && level != 0; ++k) references.push_back(below[(3 * i + k) % width]);
      // Level 1 is the one that refers to level 0, so its references get the mark.
      documents.push_back(makeDesign(std::to_string(level * width + i), references, /*needCompute*/ level == 1));
    }
    below = documents;
  }
  return makeDesign("top", below, /*needCompute*/ false);
}

// Prepares the save step: without a change there would be little to write. The documents are
// initialized first, since an opened one may not be fully loaded.
void changeAllDocuments() {
  for (unsigned i = 0; i < DocumentMgr::get()->documents(); ++i) {
    Asset* const asset = DocumentMgr::get()->document(i)->activeAsset();
    Status status;
    asset->fullyInitializeIfNeeded(status);
    asset->markDirty(/*newRevision*/ false);
  }
}

// The queries look for things that aren't there, so each has to look at everything.
void askAllQueries(const Graphs::Graph& graph, const Graphs::Graph& twin) {
  const Graphs::Node root = graph->getRootNode();
  std::vector<std::string> ids;
  Graphs::getListOfDocNodeIDsFromRG(root, ids);
  std::vector<ConfigGenerationContext> contexts;
  Graphs::getNodesForConfigGenerations(root, contexts);
  // Two answers are positive: the marked references need a compute, and there is one derived node.
  // The others are zero, false, null or up to date. The twin was built from the same documents, so
  // the comparison with it finds no difference. As && stops at the first false, all the queries
  // run just when each gives the expected answer.
  require(Graphs::isBUComputeNeededForOAL(root) && Graphs::getDerivedDocumentNodes(graph).size() == 1 &&
              Graphs::getDocumentOoDStatus(root) == XRefStatus::eXRefUpToDate &&
              Graphs::getDocumentOoDStatus(root, twin->getRootNode()) == XRefStatus::eXRefUpToDate &&
              Graphs::getDocumentOoDDeriveCount(root) == 0 && !Graphs::findDirectChildNode(root, "none") &&
              !Graphs::doesContainNodeWithLineageId(root, "none") && !Graphs::hasDeriveDocumentNode(root) &&
              !Graphs::hasRelations(root, GDX::Relationship::ERelType::eDerived) && !Graphs::hasMissingXRefs(root) &&
              !Graphs::isAnyNodeGatedIn(root) && !Graphs::findDocumentNodeFromXRefFolder("none", "", {}, graph),
          "A query gave a wrong answer");
}

// Runs prepare before each of the five measurements but outside the measured time, so that closing
// documents or freeing a graph doesn't count as part of the step.
template <class Prepare, class Work>
void reportMedian(const char* step, Prepare prepare, Work work) {
  const auto measure = [&] {
    prepare();
    return seconds(work);
  };
  report(step, median(5, measure));
}
}

QV_BENCH(graph, 4000) {
  Host::registerTypes();
  const CloudFolder cloud;
  // At least 3, so that a document finds three different ones to refer to even for a small n. The
  // default of 4000 gives 200.
  const unsigned width = std::max(3u, n / levelsOfAssembly);
  Document* top = makeAssembly(width);
  // Null until the build step. The first "open" therefore runs without a graph, while
  // "openByGraph" passes the finished one through the same lambda.
  Graphs::Graph graph;
  const auto closeAll = [] { DocumentMgr::get()->impl()->closeAll(); };
  // closeAll makes the old pointer invalid, so top is assigned anew. The count proves that the
  // references were opened along with the top document.
  const auto open = [&] {
    Status status;
    top = DocumentMgr::get()->open(CloudFolder::file("top"), status, graph);
    require(DocumentMgr::get()->documents() == width * levelsOfAssembly + 1,
            "Not all is open: " + ToHString(status.toString()));
  };
  const auto build = [&] { graph = Graphs::createRG(top, /*followDerived*/ true); };
  const auto repair = [&] { Graphs::repairFilePaths(graph->getRootNode()); };
  const auto keepResults = [&] { ComputeCacheMgr::get()->saveBUComputeResults(top); };

  reportMedian("save", changeAllDocuments, [&] { saveAssembly(top); });
  reportMedian("open", closeAll, open);
  // The old graph is freed in the preparation, or its destruction would be counted in the
  // assignment.
  reportMedian(
      "build", [&] { graph.reset(); }, build);
  // Keeps the last graph of the build step, and the next line gives graph a new one. The queries
  // can then compare two separate graphs of the same documents.
  const Graphs::Graph twin = graph;
  build();
  reportMedian(
      "query", [] {}, [&] { askAllQueries(graph, twin); });
  repair();  // makes the computed copies
  // Here each run repairs a graph that was just built, in the next step one that is already
  // repaired. The untimed call before keeps the first run from being the one that makes the
  // copies.
  reportMedian("repairNewGraph", build, repair);
  reportMedian(
      "repair", [] {}, repair);
  reportMedian("openByGraph", closeAll, open);
  changeAllDocuments();
  // Emptied before each run, so that all results have to be stored. "cacheAgain" leaves the
  // results of the run before in place.
  reportMedian(
      "cache", [] { ComputeCacheDBHandler::get()->reset(); }, keepResults);
  reportMedian(
      "cacheAgain", [] {}, keepResults);
  // Checks one of the documents directly below the top. The results are looked up by the hash of
  // the node, written as text.
  const Graphs::Node subAssembly = graph->getRootNode()->relationships().front()->docNode();
  require(ComputeCacheDBHandler::get()->isBUComputeSaved(std::to_wstring(subAssembly->hash())), "No results were kept");
  closeAll();
}
}
