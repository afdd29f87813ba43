// How RelationshipGraphUtility chooses the copies from which referenced documents are opened.
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkMgr.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/RelationshipGraph/ComputeCacheDBHandler.h"
#include "DataModel/RelationshipGraph/Impl/LastChanges.h"
#include "DataModel/RelationshipGraph/Impl/NodeCopy.h"
#include "DataModel/RelationshipGraph/RelationshipGraphUtility.h"
#include "DataModel/Utility/MissingXRefUtil.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Graph/GraphWalk.h"

#include <boost/filesystem/path.hpp>
#include <unordered_map>

namespace Qv {
namespace {
using NodeSet = std::unordered_set<const DocumentNode*>;

// The mark counts only when the attribute's value is exactly "true".
bool isMarkedForCompute(const GDX::Relationship& relationship) {
  static const std::string key = LinkUtility::strBUComputeNeeded_OAL();
  return relationship.attributeValue(key) == L"true";
}

// Either id is enough to name the target. The result of the check isn't used, so the caller's walk
// goes on in both cases.
void checkLineageOf(const GDX::Relationship& relationship) {
  QV_CHECK(!relationship.lineageId().empty() || !relationship.toUrn().empty(), "!lineageID.empty()");
}

// Returns isBUComputeNeededForOAL for all nodes of a graph at once. A node that is marked passes the need on to all
// nodes above it.
NodeSet nodesThatNeedCompute(const std::shared_ptr<DocumentNode>& root) {
  // One walk collects the marked nodes and the reversed edges, then the second loop climbs from
  // the marked nodes. This avoids a separate walk from each node. For A to B to C to D with the
  // mark on the last relationship, found starts as {C}, and the climb adds B and A; D isn't
  // included.
  std::unordered_map<const DocumentNode*, std::vector<const DocumentNode*>> parents;
  std::vector<const DocumentNode*> found;
  for (GraphWalk walk(root); walk.next(); walk.enterTarget()) {
    // In this loop continue still runs enterTarget(), so the nodes below an auxiliary relationship
    // get their own answers. No edge is recorded, though, so their need doesn't pass up through
    // it.
    if (walk.relationship()->type() == GDX::Relationship::ERelType::eAuxiliary) continue;
    // A marked relationship needs no edge, because the node above it is already in the found list.
    if (isMarkedForCompute(*walk.relationship()))
      found.push_back(&walk.node());
    else if (walk.target())
      parents[walk.target().get()].push_back(&walk.node());
  }
  NodeSet needing;
  while (!found.empty()) {
    const DocumentNode* const node = found.back();
    found.pop_back();
    // A node's parents are added just when the node is new to the set, so shared parents and
    // cycles don't cause endless work.
    if (needing.insert(node).second) found.insert(found.end(), parents[node].begin(), parents[node].end());
  }
  return needing;
}

// The targets for which isDeriveDocNode() is true when a node has these relationships.
NodeSet derivedTargets(const std::vector<std::shared_ptr<GDX::Relationship>>& relationships) {
  NodeSet derived;
  // Reading backwards lets the first relationship have the last word. For X reached first as
  // derived and then otherwise, the set ends with X; in the opposite order, X is inserted and then
  // erased.
  for (auto relationship = relationships.rbegin(); relationship != relationships.rend(); ++relationship)
    if ((*relationship)->type() == GDX::Relationship::ERelType::eDerived)
      derived.insert((*relationship)->docNode().get());
    else if (!derived.empty())
      derived.erase((*relationship)->docNode().get());  // the first relationship to a target decides
  return derived;
}

// A path that isReferencedFilePath() rejects is of neither kind, so the result is false whichever
// kind is asked for.
bool isCopyOfKind(const std::wstring& path, bool computed) {
  bool isComputed = false;
  return LinkUtility::isReferencedFilePath(path, isComputed) && isComputed == computed;
}

void traceRepair(const std::string& text) { AppLogMgr::appLog(AppLogMgr::eTrace, text); }

// Gives the node its copy. False when the node has no hash; then the nodes below it aren't repaired either.
bool repairNode(const std::shared_ptr<DocumentNode>& node, bool needsCompute, LastChanges& changes) {
  // The top node is opened from its own filePath(), so it needs no copy, but its relationships are
  // still to be repaired.
  if (node->isTopNode()) return true;
  bool isSaved = false;
  // A needed compute already settles the kind of copy, so the hash is looked up just for the other
  // nodes. Zero means that there is no hash.
  if (!needsCompute) {
    const std::uint64_t hash = node->hash();
    if (!QV_CHECK(hash != 0, "Hash found to be empty while adding BUCompute attribute to docNode.")) return false;
    isSaved = ComputeCacheDBHandler::get()->isBUComputeSaved(std::to_wstring(hash));
  }
  traceRepair("[BU Compute OAL] Checking BU compute for: " + node->uniqueId());
  traceRepair(needsCompute ? "[BU Compute OAL] BU Compute IS NEEDED" : "[BU Compute OAL] BU Compute NOT needed");
  traceRepair(isSaved ? "[BU Compute OAL] BU Compute results ARE SAVED"
                      : "[BU Compute OAL] BU Compute results ARE NOT SAVED YET");
  const bool computed = needsCompute || isSaved;
  // A path of the right kind is kept without a look at the disk, unlike in redirectForReference(),
  // which also tests that the file exists.
  if (isCopyOfKind(node->xRefFilePath(), computed)) return true;
  traceRepair(computed ? "[BU Compute OAL] Copying to COMPUTED hash folder"
                       : "[BU Compute OAL] Copying to regular XRef folder");
  giveNodeItsCopy(node, computed, changes);
  return true;
}
}

bool RelationshipGraphUtility::isBUComputeNeededForOAL(const Node& node) {
  if (!QV_CHECK(node, "false")) return false;
  // Auxiliary relationships are neither tested nor followed, so a mark below one counts only if
  // another route leads there. The first mark found ends the walk.
  for (GraphWalk walk(node); walk.next();) {
    if (walk.relationship()->type() == GDX::Relationship::ERelType::eAuxiliary) continue;
    if (isMarkedForCompute(*walk.relationship())) return true;
    checkLineageOf(*walk.relationship());
    walk.enterTarget();
  }
  return false;
}

bool RelationshipGraphUtility::isBUComputeNeededForRelationship(const Node& parent, const Node& child) {
  if (!QV_CHECK(parent && child, "false")) return false;
  // No target is entered, so the walk stays on the parent's own relationships. The first one that
  // leads to the child's id decides.
  for (GraphWalk walk(parent); walk.next();)
    if (walk.target() && walk.target()->uniqueId() == child->uniqueId())
      return isMarkedForCompute(*walk.relationship());
  return false;
}

// Works from the root down with its own stack. Each node goes through repairNode() once, however
// many parents it has, and is pushed just when that succeeds, so a node without a hash ends the
// repair on that branch.
void RelationshipGraphUtility::repairFilePaths(Node root) {
  if (!root) return;
  const NodeSet needCompute = nodesThatNeedCompute(root);
  LastChanges changes(root);
  NodeSet met;
  std::vector<Node> parents;  // nodes that have their copy, but whose relationships lack the paths
  const auto repair = [&](const Node& node) {
    if (met.insert(node.get()).second && repairNode(node, needCompute.contains(node.get()), changes))
      parents.push_back(node);
  };
  repair(root);
  while (!parents.empty()) {
    const Node parent = std::move(parents.back());
    parents.pop_back();
    const std::wstring fromPath = parent->isTopNode() ? parent->filePath() : parent->xRefFilePath();
    const std::vector<Relationship> relationships = parent->relationships();
    const NodeSet derived = derivedTargets(relationships);
    for (const Relationship& relationship : relationships) {
      // Set before the checks below, so that missing or unresolved relationships also learn where
      // they start.
      relationship->fromPath(fromPath);
      const Node target = relationship->docNode();
      if (!target || relationship->isMissingXRef()) continue;
      relationship->toPath(target->filePath());
      // A derived target gets its toPath above, but no copy and no descent by way of this parent.
      // Another parent may still repair it.
      if (derived.contains(target.get())) continue;
      // The repair has to precede the reading of xRefFilePath(), because it may change that path.
      // If there is still no copy, the relationship keeps its former status.
      repair(target);
      const std::wstring copy = target->xRefFilePath();
      if (copy.empty()) continue;
      relationship->resolvedToPath(ToHString(copy));
      relationship->status(GDX::Relationship::EStatus::eFullyResolved);
    }
  }
}

std::wstring RelationshipGraphUtility::redirectForReference(const Node& node) {
  if (!node) return {};
  const bool computed = isBUComputeNeededForOAL(node);
  const std::wstring copy = node->xRefFilePath();
  // A copy of the wrong kind, or one whose file is gone, is replaced. The path is read again
  // afterwards.
  if (!isCopyOfKind(copy, computed) || !LinkUtility::fileExists(copy)) giveNodeItsCopy(node, computed);
  return node->xRefFilePath();
}

void RelationshipGraphUtility::replaceLinksFrom(const LinkMgr* linkMgr, Node node) {
  if (!linkMgr || !node) return;
  std::unordered_map<std::wstring, Node> targets;  // the keys are the names of the relationships
  // try_emplace keeps the first relationship when several share a name.
  for (const Relationship& relationship : node->relationships())
    targets.try_emplace(relationship->name(), relationship->docNode());
  for (const auto& [name, link] : linkMgr->allLinkInfos()) {
    const auto found = targets.find(name);
    if (found == targets.end()) {
      // A link without a relationship is added only if its version doesn't exist; other unmatched
      // links are ignored.
      if (MissingXRefUtil::getMissingXRefReason(link) == LinkMgmtType::EMissingLinkReason::eVersionNonExistent)
        node->addRelationship(getRelationshipFromLink(link));
    } else if (const Node& target = found->second) {
      // Only a path that begins with a slash replaces the node's own, so an empty or relative one
      // leaves it unchanged.
      if (const std::wstring path = link->fullToPath(); path.starts_with(L'/')) target->filePath(path);
      if (link->status() == LinkInfo::ELinkStatus::eFullyResolved) target->xRefFilePath(link->resolvedToPath());
    }
  }
}

std::optional<std::wstring> RelationshipGraphUtility::getRGHashFromFilePath(std::wstring path) {
  if (!isCopyOfKind(path, /*computed*/ true)) return std::nullopt;
  // The answer is the name of the folder that directly holds the file: a computed copy at
  // .../12345/wheel.dat gives "12345".
  return boost::filesystem::path(path).parent_path().filename().wstring();
}
}
