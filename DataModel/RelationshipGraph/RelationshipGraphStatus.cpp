// RelationshipGraphUtility's questions about what is out of date.
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/RelationshipGraph/Impl/ChildrenByLineage.h"
#include "DataModel/RelationshipGraph/Impl/GraphBuilder.h"
#include "DataModel/RelationshipGraph/RelationshipGraphMgr.h"
#include "DataModel/RelationshipGraph/RelationshipGraphUtility.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Time.h"
#include "Platform/Graph/GraphServices.h"
#include "Platform/Graph/GraphWalk.h"

#include <boost/container_hash/hash.hpp>

namespace Qv {
namespace {
using NodePair = std::pair<const DocumentNode*, const DocumentNode*>;

// Nodes with a cloud id are judged by that id. Others are judged by the versions of their file,
// and without a path there is nothing to compare, so they count as up to date.
bool isItselfOutOfDate(const std::shared_ptr<DocumentNode>& node) {
  if (LinkUtility::isLineageURIOrVersionURI(node->uniqueId())) return RelationshipGraphUtility::isNodeOOD(node);
  const std::wstring path = node->isTopNode() ? node->filePath() : node->xRefFilePath();
  if (path.empty()) return false;
  const unsigned cloudVersion = Utility::toUnsigned(ToHString(DocumentMetaDataMgr::get()->fileVersion(path)));
  const unsigned localVersion = DocumentMetaDataMgr::get()->localFileVersion(path);
  return VersionPluginsService::get()->isOutOfDate(node->uniqueId(), cloudVersion, localVersion) ==
         EOutOfDateType::eOutOfDate;
}

// Compares the graph of an open document with the cloud's. Each pair of nodes is compared once. Its answer is kept,
// since several parents may lead to the pair.
class OutOfDateDocuments {
public:
  using Node = std::shared_ptr<DocumentNode>;

  // Walks depth first with an explicit stack, and lists a document after its children are done, so
  // that a difference below also marks those above. For A to B to C where only C differs, C is
  // listed first; B then takes over C's answer, and A takes over B's, which gives C, B, A.
  OutOfDateDocuments(Document* document, const Node& cloudRoot) {
    const auto graph = m_builder.build(document);
    if (graph) enter(graph->getRootNode(), cloudRoot);
    while (!m_levels.empty()) {
      Level& level = m_levels.back();
      if (level.next == level.children.size()) {
        if (*level.differs) m_documents.push_back(level.document);
        m_levels.pop_back();
        continue;
      }
      const auto [local, cloud] = level.children[level.next];
      // A new child is looked up twice: first without an answer, so it is entered, and again once
      // its level is popped. A pair that is still in progress already has its provisional answer,
      // so a cycle ends here.
      if (const auto known = m_answers.find({local.get(), cloud.get()}); known == m_answers.end()) {
        // This may reallocate m_levels and leave the reference to the level dangling, so nothing
        // may use it afterwards in this pass.
        enter(local, cloud);
      } else {
        *level.differs |= known->second;
        ++level.next;
      }
    }
  }
  std::vector<const Document*> take() { return std::move(m_documents); }

private:
  struct Level {
    const Document* document;
    // The pointer survives later insertions, because std::unordered_map doesn't move its elements
    // when it rehashes. Another container might break this.
    bool* differs;                                // points to the present result in m_answers
    std::vector<std::pair<Node, Node>> children;  // the open children that the cloud's node has, too
    std::size_t next = 0;
  };

  void enter(const Node& local, const Node& cloud) {
    // The shallow comparison gives the first answer, and the children's answers are merged into it
    // later through the pointer.
    bool& differs = m_answers[{local.get(), cloud.get()}] = !local->isSame(cloud, /*deep*/ false);
    Level level{m_builder.documentOf(*local), &differs, {}};
    const ChildrenByLineage cloudChildren(*cloud);
    for (const auto& relationship : local->relationships())
      if (const Node child = relationship->docNode(); child && m_builder.documentOf(*child))
        if (const Node counterpart = cloudChildren.counterpartOf(child))
          level.children.emplace_back(child, counterpart);
    m_levels.push_back(std::move(level));
  }

  std::vector<Level> m_levels;
  GraphBuilder m_builder{/*followDerived*/ true};
  std::unordered_map<NodePair, bool, boost::hash<NodePair>> m_answers;
  std::vector<const Document*> m_documents;
};
}

bool RelationshipGraphUtility::isNodeOOD(const Node& node) {
  const std::string& id = node->uniqueId();
  if (!LinkUtility::isLineageURIOrVersionURI(id)) return false;
  const VersionPluginsService* const service = VersionPluginsService::get();
  // The milestone question is asked for the lineage and this version. An unknown answer counts as
  // true, so the node is then not out of date even if the service says eOutOfDate.
  const std::optional<bool> isLatestMilestone = service->isLatestMilestone(LinkUtility::versionURItoLineageURI(id), id);
  return service->isOutOfDate(id) == EOutOfDateType::eOutOfDate && !isLatestMilestone.value_or(true);
}

// A plain comparison of ids: any other version counts as out of date, even a newer one.
bool RelationshipGraphUtility::isDocNodeOutOfDate(Node node, const std::wstring& versionUrn) {
  return node->uniqueId() != ToHString(versionUrn);
}

XRefStatus RelationshipGraphUtility::getDocumentOoDStatus(const Node& node) {
  // Children are tested before the node, so if both are out of date the result is
  // eXRefChildOutOfDate. Auxiliary targets aren't entered.
  for (GraphWalk walk(node); walk.next();)
    if (walk.relationship()->type() != GDX::Relationship::ERelType::eAuxiliary && walk.enterTarget() &&
        isItselfOutOfDate(walk.target()))
      return XRefStatus::eXRefChildOutOfDate;
  return isItselfOutOfDate(node) ? XRefStatus::eXRefOutOfDate : XRefStatus::eXRefUpToDate;
}

XRefStatus RelationshipGraphUtility::getDocumentOoDStatus(const Node& node, const Node& other) {
  if (!node || !other) return XRefStatus::eXRefUpToDate;
  if (node->uniqueId() != other->uniqueId()) return XRefStatus::eXRefOutOfDate;
  std::vector<std::pair<Node, Node>> toCompare{{node, other}};
  // Starts with the first pair, so that a cycle back to it adds no work.
  std::unordered_set<NodePair, boost::hash<NodePair>> met{{node.get(), other.get()}};
  while (!toCompare.empty()) {
    // The pair is moved out first, since pop_back() destroys its slot.
    const auto [ours, theirs] = std::move(toCompare.back());
    toCompare.pop_back();
    const ChildrenByLineage theirChildren(*theirs);
    for (const Relationship& relationship : ours->relationships()) {
      const Node child = relationship->docNode();
      if (!child || relationship->type() == GDX::Relationship::ERelType::eAuxiliary) continue;
      const Node counterpart = theirChildren.counterpartOf(child);
      // A child without a counterpart is skipped, so an added reference alone still gives
      // eXRefUpToDate. Only a lineage present on both sides with different ids is reported.
      if (!counterpart) continue;
      if (child->uniqueId() != counterpart->uniqueId()) return XRefStatus::eXRefChildOutOfDate;
      if (met.insert({child.get(), counterpart.get()}).second) toCompare.emplace_back(child, counterpart);
    }
  }
  return XRefStatus::eXRefUpToDate;
}

// The node itself counts as well: an outdated node with one outdated derived child gives 2. Other
// types of relationship aren't entered, so derived nodes beneath them don't count.
std::uint64_t RelationshipGraphUtility::getDocumentOoDDeriveCount(const Node& node) {
  std::uint64_t count = isNodeOOD(node) ? 1 : 0;
  for (GraphWalk walk(node); walk.next();)
    if (walk.relationship()->type() == GDX::Relationship::ERelType::eDerived && walk.enterTarget() &&
        isNodeOOD(walk.target()))
      ++count;
  return count;
}

std::vector<const Document*> RelationshipGraphUtility::getOODxRefs(Document* document, const Node& cloudRoot) {
  if (!document || !cloudRoot) return {};
  return OutOfDateDocuments(document, cloudRoot).take();
}

bool RelationshipGraphUtility::hasOODxRefs(Document* document, const Node& cloudRoot) {
  if (!document || !cloudRoot) return false;
  // This overload neither lists nor announces the graph, so asking the question has no effect on
  // searches. Without a graph the answer is false.
  const Graph graph = RelationshipGraphMgr::get()->create(document, /*followDerived*/ true, false);
  return graph && !graph->getRootNode()->hasSameChildren(cloudRoot, /*deep*/ true);
}

bool RelationshipGraphUtility::isResolutionTimeSame(const std::string& resolutionTime1,
                                                    const std::string& resolutionTime2) {
  QV_CHECK(!resolutionTime1.empty() && !resolutionTime2.empty());
  // A gap of exactly the tolerance is no longer the same time. isTime1AfterTime2() accepts that
  // very gap, so the two tests don't overlap.
  return Iso8601DateTime::absoluteDiffTime(resolutionTime1, resolutionTime2) < m_timeComparisonTolerance;
}

bool RelationshipGraphUtility::isTime1AfterTime2(const std::string& time1, const std::string& time2) {
  QV_CHECK(!time1.empty() && !time2.empty());
  return Iso8601DateTime::diffTime(time1, time2) >= m_timeComparisonTolerance;
}

bool RelationshipGraphUtility::isTime1BeforeTime2(const std::string& time1, const std::string& time2) {
  // Swapping the arguments applies the same tolerance to both directions.
  return isTime1AfterTime2(time2, time1);
}
}
