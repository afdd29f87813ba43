// Strong references can form chains as long as the segment, so the walk doesn't follow them into the depth: each new
// target joins the top visitables.
#include "DataModel/Visitor/ReachableEntitiesVisitor.h"
#include "DataModel/MemberSet/NestedMember.h"
#include "DataModel/MemberSet/ValueMetaType.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/ValueHolder.h"
#include "Platform/Base/BugAlert.h"
#include <algorithm>

namespace Qv {
namespace {
constexpr uint64 denseIds = 1ull << 32;  // above, an id is not one of a row but an odd one

bool isBefore(const StrongRef<Entity>& a, const StrongRef<Entity>& b) {
  const Entity *const pA = a.target(), *const pB = b.target();
  return pA->id() != pB->id() ? pA->id() < pB->id() : std::less<>()(pA->segment(), pB->segment());
}

void sortById(std::vector<StrongRef<Entity>>& entities) {
  if (!std::is_sorted(entities.begin(), entities.end(), isBefore))
    std::sort(entities.begin(), entities.end(), isBefore);
}

std::wstring lines(const std::vector<StrongRef<Entity>>& entities) {
  std::wstring text;
  for (const auto& rEntity : entities) text += rEntity->toString() + L"\r\n";
  return text;
}
}

ReachableEntitiesVisitor::ReachableEntitiesVisitor(Segment* pSegment)
    : Visitor(pSegment), m_pSegment(pSegment), m_starts(getVisitables()) {}

ReachableEntitiesVisitor::ReachableEntitiesVisitor(Segment* pSegment, const std::vector<StrongRef<Entity>>& entities)
    : m_pSegment(pSegment) {
  segment(pSegment);
  for (const auto& rEntity : entities) m_starts.push_back(Entity::extractIVisitable(rEntity.target()));
}

void ReachableEntitiesVisitor::calculateResults(bool withLeaked) {
  m_reachableEntities.clear();
  m_leakedEntities.clear();
  m_reachableEntitiesTraversed.clear();
  m_leakedEntitiesTraversed.clear();
  m_seen.clear();
  m_others.clear();
  visitables({});
  for (IVisitable* pStart : m_starts) follow(static_cast<Entity*>(pStart->identity()));
  followStrongRefs(false);
  findsStrongRefs();
  visit();
  sortById(m_reachableEntities);
  if (m_pSegment && withLeaked) findLeaked();
}

void ReachableEntitiesVisitor::findLeaked() {
  std::vector<StrongRef<Entity>> allEntities;
  m_pSegment->entities(allEntities);
  for (const auto& rEntity : allEntities)
    if (isNew(rEntity.target())) m_leakedEntities.push_back(rEntity);
}

// Whether the entity is met for the first time.
bool ReachableEntitiesVisitor::isNew(Entity* pEntity) {
  const uint64 id = pEntity->id();
  if (pEntity->segment() != m_pSegment || id >= denseIds) return m_others.insert(pEntity).second;
  if (id >= m_seen.size()) m_seen.resize(std::max<std::size_t>(id + 1, m_seen.size() * 2));
  if (m_seen[id]) return false;
  return m_seen[id] = true;
}

void ReachableEntitiesVisitor::follow(Entity* pEntity) {
  if (isNew(pEntity)) visitable(Entity::extractIVisitable(pEntity));
}

void ReachableEntitiesVisitor::found(MemberMetaType* pMeta) {
  if (!pMeta || !pMeta->isValueType() || pMeta == m_pLastValueType) return;
  m_pLastValueType = pMeta;
  m_reachableValueTypes.insert(static_cast<ValueMetaType*>(pMeta));
}

void ReachableEntitiesVisitor::onStrongRef(StrongRefBase* pRef, IVisitable*) {
  auto* const pTarget = static_cast<Entity*>(pRef->get());
  if (pTarget && (!m_pSegment || pTarget->segment() == m_pSegment)) follow(pTarget);
}

VisitorResult ReachableEntitiesVisitor::onVisit(Entity* pEntity, bool returnPass) {
  if (!returnPass && (!m_pSegment || pEntity->segment() == m_pSegment)) m_reachableEntities.emplace_back(pEntity);
  return {};
}

VisitorResult ReachableEntitiesVisitor::onVisit(Member* pMember, bool returnPass) {
  if (returnPass || !pMember->meta()) return {};
  found(pMember->meta());
  if (pMember->meta()->isStrongRef())
    onStrongRef(static_cast<StrongRefBase*>(pMember->realAddress(visitorContext())), pMember);
  return {};
}

VisitorResult ReachableEntitiesVisitor::onVisit(NestedMember* pNested, bool returnPass) {
  if (!returnPass) found(pNested->meta());
  return {};
}

VisitorResult ReachableEntitiesVisitor::onVisit(ValueHolder* pHolder, bool returnPass) {
  if (returnPass || !pHolder->meta()) return {};
  found(pHolder->meta());
  if (!pHolder->meta()->isStrongRef() || !pHolder->value()) return {};
  auto* const pRef = static_cast<StrongRefBase*>(pHolder->value());
  onStrongRef(pRef, pHolder);
  auto* const pTarget = static_cast<Entity*>(pRef->get());
  if (pTarget && isNew(pTarget)) m_reachableEntities.emplace_back(pTarget);  // it lies in another segment
  return {};
}

const std::wstring& ReachableEntitiesVisitor::reachableEntitiesTraversed() {
  if (m_reachableEntitiesTraversed.empty()) {
    calculateResults(false);
    m_reachableEntitiesTraversed = lines(m_reachableEntities);
  }
  return m_reachableEntitiesTraversed;
}

const std::wstring& ReachableEntitiesVisitor::leakedEntitiesTraversed() {
  if (m_leakedEntitiesTraversed.empty()) {
    calculateResults(true);
    m_leakedEntitiesTraversed = lines(m_leakedEntities);
  }
  return m_leakedEntitiesTraversed;
}
}
