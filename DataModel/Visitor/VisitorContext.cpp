/*
 * Keeps the position of a walk as a current target plus the path of its ancestors, and answers the
 * nodes' questions by searching that path or the stack of data addresses. initializeAt() resets
 * the position for a walk or a range, while visited nodes and revisit paths stay until
 * reinitializeIfRequired() drops them, so that join() can merge them. Staging containers belong to
 * the context from pushStaging() until they are popped or cleared.
 */
#include "DataModel/Visitor/VisitorContext.h"

#include "DataModel/MemberSet/CollectionMetaTypes.h"
#include "DataModel/MemberSet/Member.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/MemberSet/RefMetaPersister.h"
#include "DataModel/MemberSet/RefMetaTypes.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/Entity.h"
#include "Platform/Base/BugAlert.h"

namespace Qv {
// Defined here because RefPlaces is incomplete in the header, and the unique_ptr member needs the
// whole type to delete it.
VisitorContext::VisitorContext() = default;

// Reads only the settings of the other context, since its visitor is walking.
VisitorContext::VisitorContext(VisitorContext& other, tbb::split)
    : m_settings(other.m_settings), m_bWasCreatedBySplit(true) {}

VisitorContext::~VisitorContext() {
  clearStaging();
  // Slot 1 counts strong references and slot 0 the others, since countRef() uses its flag as the
  // index. Each context reports its own counts, so join() leaves them out.
  if (m_refs[0] || m_refs[1]) RefMetrics::add({m_refs[1], m_refBytes[1], m_refs[0], m_refBytes[0]});
}

RefPlaces& VisitorContext::refPlaces() const {
  if (!m_pRefPlaces) m_pRefPlaces = std::make_unique<RefPlaces>();
  return *m_pRefPlaces;
}

// ---- Position ----

IVisitable* VisitorContext::lastVisited(unsigned int mask) const {
  // The current target isn't in the path, so callers that want it included test it first.
  for (auto i = m_currentPath.rbegin(); i != m_currentPath.rend(); ++i)
    if ((*i)->type() & mask) return *i;
  return nullptr;
}

Entity* VisitorContext::currentEntity() const {
  const bool isAtEntity = m_pCurrentTarget && m_pCurrentTarget->type() == IVisitable::eEntity;
  IVisitable* const entity = isAtEntity ? m_pCurrentTarget : lastVisited(IVisitable::eEntity);
  return entity ? static_cast<Entity*>(entity->identity()) : nullptr;
}

Member* VisitorContext::currentMember() const {
  const bool isAtMember = m_pCurrentTarget && m_pCurrentTarget->type() == IVisitable::eMember;
  return static_cast<Member*>(isAtMember ? m_pCurrentTarget : lastVisited(IVisitable::eMember));
}

Member* VisitorContext::setOrMapMember() const {
  Member* member = nullptr;
  // Goes from the outside in, so the outermost set or map wins. For a member whose vector holds
  // maps, the member's own type doesn't match but the nested member's does, and the member noted
  // before is returned.
  for (IVisitable* const node : m_currentPath) {
    const MemberMetaType* meta = nullptr;
    if (node->type() == IVisitable::eMember) {
      member = static_cast<Member*>(node);
      meta = member->meta();
    } else if (node->type() == IVisitable::eNestedMember) {
      meta = static_cast<NestedMember*>(node)->meta();
    }
    if (meta && meta->isCollection() && static_cast<const CollectionMetaTypeBase*>(meta)->isSetOrMap()) return member;
  }
  return nullptr;
}

// ---- Addresses ----

void VisitorContext::popRealAddress(IVisitable* visitable) const {
  if (!QV_CHECK(!m_realAddressStack.empty())) return;
  QV_CHECK(m_realAddressStack.back().first == visitable, "m_realAddressStack.back().first == pIVisitable");
  m_realAddressStack.pop_back();
}

void* VisitorContext::realAddress(IVisitable* visitable) const {
  // Searches from the top, so if a member is on the stack more than once, its innermost address
  // counts.
  for (auto i = m_realAddressStack.rbegin(); i != m_realAddressStack.rend(); ++i)
    if (i->first == visitable) return i->second;
  QV_CHECK(false);
  return nullptr;
}

// ---- Revisits ----

void VisitorContext::markCurrentTargetForRevisit() {
  m_pathsToRevisit.push_back(m_currentPath);
  // The node itself goes last, behind its ancestors; prepareForRevisit() takes it off the end
  // again.
  m_pathsToRevisit.back().push_back(m_pCurrentTarget);
}

void VisitorContext::prepareForRevisit(const std::vector<IVisitable*>& path) {
  if (!QV_CHECK(!path.empty())) return;
  m_currentPath = path;
  if (m_pCurrentTarget && m_pCurrentTarget->type() != IVisitable::eMemberSet) popIndex();
  m_pCurrentTarget = m_currentPath.back();
  m_currentPath.pop_back();
  m_bOnReturnPass = false;
}

// ---- Starting and joining ----

void VisitorContext::initializeAt(int index) {
  m_currentPath.clear();
  m_currentIndexes.clear();
  m_pCurrentTarget = nullptr;
  // With -1, the next pushIndex() takes m_startIndex and sets it to 0, so first children are
  // numbered from 0.
  m_lastIndex = -1;
  m_bOnReturnPass = false;
  m_startIndex = index;
  m_visitingSetOrMapMetaType = 0;
  clearStaging();
}

void VisitorContext::reinitializeIfRequired() {
  if (!m_bReinitializationRequired) return;
  initializeAt(0);
  m_pathsToRevisit.clear();
  if (!m_visitedSet.empty()) m_visitedSet.clear();  // the test is made because it takes time to clear even an empty set
  m_bReinitializationRequired = false;
}

void VisitorContext::join(const VisitorContext& other) {
  m_pathsToRevisit.insert(m_pathsToRevisit.end(), other.m_pathsToRevisit.begin(), other.m_pathsToRevisit.end());
  m_visitedSet.insert(other.m_visitedSet.begin(), other.m_visitedSet.end());
}

// ---- Sets and maps ----

void VisitorContext::endVisitSetOrMapMetaType() const {
  // This is a counter, not a flag, since sets and maps can nest.
  if (QV_CHECK(m_visitingSetOrMapMetaType >= 1)) --m_visitingSetOrMapMetaType;
}

void VisitorContext::pushStaging(const TemplatizedFunctions* functions, const void* collection, void* staging,
                                 DeleteStaging deleteStaging) const {
  popStaging(functions, collection);  // an interrupted read has left it
  m_staging.push_back({functions, collection, staging, deleteStaging});
}

void* VisitorContext::staging(const TemplatizedFunctions* functions, const void* collection) const {
  // Both keys are compared, since an object and its first member can have the same address.
  for (auto i = m_staging.rbegin(); i != m_staging.rend(); ++i)
    if (i->collection == collection && i->functions == functions) return i->staging;
  return nullptr;
}

void VisitorContext::popStaging(const TemplatizedFunctions* functions, const void* collection) const {
  for (auto i = m_staging.end(); i != m_staging.begin();) {
    --i;
    if (i->collection != collection || i->functions != functions) continue;
    i->deleteStaging(i->staging);
    // erase() makes the iterator invalid, so the search ends here. One removal is enough, since
    // pushStaging() keeps at most one entry per pair of keys.
    m_staging.erase(i);
    return;
  }
}

void VisitorContext::clearStaging() const {
  while (!m_staging.empty()) {
    m_staging.back().deleteStaging(m_staging.back().staging);
    m_staging.pop_back();
  }
}
}
