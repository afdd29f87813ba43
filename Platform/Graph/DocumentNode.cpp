/*
 * Holds the documents of a graph as nodes that are joined by relationships and owned through
 * shared pointers. The list of relationships is guarded by the node's mutex, and walks over it
 * work on copies. Adding or removing a relationship also raises s_shape, the counter that all
 * nodes share. Searches start at a node and follow its relationships with GraphWalk.
 */
#include "Platform/Base/BugAlert.h"
#include "Platform/Graph/Graph.h"
#include "Platform/Graph/GraphWalk.h"

#include <algorithm>

namespace Qv {
// One number for all graphs: a changed number says that some node's relationships were touched,
// not which.
constinit std::atomic<std::uint64_t> DocumentNode::s_shape = 1;

std::shared_ptr<DocumentNode> DocumentNode::make(const std::string& uniqueId, eComposition composition,
                                                 const std::string& resolutionTime, const std::wstring& filePath) {
  // Must be owned by a shared_ptr from the start, since findNodeByDocId() calls
  // shared_from_this().
  std::shared_ptr<DocumentNode> node(new DocumentNode(uniqueId, resolutionTime));
  node->m_fields.composition = composition;
  node->m_fields.filePath = filePath;
  return node;
}

// Ends the nodes below one after the other, not inside each other: a long chain would overflow the stack.
DocumentNode::~DocumentNode() {
  using Relationships = std::vector<std::shared_ptr<GDX::Relationship>>;
  static thread_local Relationships* t_toRelease = nullptr;
  Relationships& own = m_fields.relationships;
  if (t_toRelease) {
    std::move(own.begin(), own.end(), std::back_inserter(*t_toRelease));
    return;
  }
  // In a chain A, B, C, the end of A sets this pointer. Releasing B runs its destructor inside the
  // loop, which finds the pointer set, moves its link to C into A's list and returns. The loop
  // then releases C, so the depth stays the same for any length.
  t_toRelease = &own;
  while (!own.empty()) {
    // Taken off the list before it is released at the end of the pass, because the release may
    // append to the same list.
    const auto released = std::move(own.back());
    own.pop_back();
  }
  t_toRelease = nullptr;
}

bool DocumentNode::isTip() const {
  return m_resolutionTime.empty() || m_resolutionTime == "NOW" || m_resolutionTime == "UNDEFINED";
}

// ---- relationships ----

std::vector<std::shared_ptr<GDX::Relationship>> DocumentNode::relationships() const {
  const std::lock_guard lock(m_mutex);
  return m_fields.relationships;
}

void DocumentNode::addRelationship(const std::shared_ptr<GDX::Relationship>& relationship) {
  if (!QV_CHECK(relationship)) return;
  const std::lock_guard lock(m_mutex);
  m_fields.relationships.push_back(relationship);
  ++s_shape;
}

void DocumentNode::removeRelationship(const std::shared_ptr<GDX::Relationship>& relationship) {
  const std::lock_guard lock(m_mutex);
  // Removes every equal entry. The counter goes up even if there was none.
  std::erase(m_fields.relationships, relationship);
  ++s_shape;
}

std::shared_ptr<GDX::Relationship> DocumentNode::getRelationshipTo(const std::shared_ptr<DocumentNode>& target) const {
  // Without this check a null target would match a relationship that has no node.
  if (!target) return nullptr;
  const std::lock_guard lock(m_mutex);
  for (const auto& relationship : m_fields.relationships)
    if (relationship->docNode() == target) return relationship;
  return nullptr;
}

bool DocumentNode::isDeriveDocNode(const std::shared_ptr<DocumentNode>& child) const {
  const auto relationship = getRelationshipTo(child);
  return relationship && relationship->type() == GDX::Relationship::ERelType::eDerived;
}

std::vector<std::shared_ptr<DocumentNode>> DocumentNode::targets() const {
  std::vector<std::shared_ptr<DocumentNode>> targets;
  for (const auto& relationship : relationships())
    if (relationship->type() != GDX::Relationship::ERelType::eAuxiliary)
      if (auto target = relationship->docNode()) targets.push_back(std::move(target));
  return targets;
}

std::shared_ptr<DocumentNode> DocumentNode::findNodeByDocId(const std::string& id, eComposition composition,
                                                            const std::string& resolutionTime) const {
  const auto matches = [&](const DocumentNode& node) {
    return node.m_uniqueId == id && node.m_resolutionTime == resolutionTime && node.composition() == composition;
  };
  // The walk offers targets of relationships, so the start is compared here. In a const method
  // shared_from_this() gives a pointer to const, hence the cast.
  if (matches(*this)) return std::const_pointer_cast<DocumentNode>(shared_from_this());
  for (GraphWalk walk(shared_from_this()); walk.next();)
    if (walk.enterTarget() && matches(*walk.target())) return walk.target();
  return nullptr;
}
}
