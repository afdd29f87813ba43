// Strong references can form chains as long as the segment. So the walk doesn't use recursion to follow them, but goes
// in rounds. Each round looks into the entities that the round before has found.
#include "DataModel/Visitor/ReachableEntitiesVisitor.h"

#include "DataModel/Cloning/CloneManager.h"
#include "DataModel/MemberSet/ValueMetaType.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/ValueHolder.h"
#include "Platform/Base/Parallel.h"
#include "Platform/Base/Prefetch.h"

#include <algorithm>
#include <bit>
#include <functional>
#include <iterator>
#include <utility>

namespace Qv {
namespace {
// A page covers 4096 ids in 64 words of 64 bits. Id 5000 is in page 1, word 14, bit 8, since 5000
// - 4096 = 904 = 14 * 64 + 8.
constexpr uint64 idsInPage = 4096;
constexpr std::size_t grain = 128;  // each thread takes at least this many entities

std::wstring lines(const std::vector<StrongRef<Entity>>& entities) {
  std::wstring text;
  for (const auto& entity : entities) text += entity->toString() + L"\r\n";
  return text;
}
}

// The roots are kept in m_starts, since walk() replaces the visitables in each round. So
// calculateResults() can begin at them again.
ReachableEntitiesVisitor::ReachableEntitiesVisitor(Segment* segment) : Visitor(segment), m_starts(getVisitables()) {}

ReachableEntitiesVisitor::ReachableEntitiesVisitor(Segment* ownSegment,
                                                   const std::vector<StrongRef<Entity>>& entities) {
  segment(ownSegment);
  for (const auto& entity : entities) m_starts.push_back(Entity::extractIVisitable(entity.target()));
}

void ReachableEntitiesVisitor::forCloning(const CloneManager& manager) {
  m_pCloneManager = &manager;
  context().isCloning(true);
}

bool ReachableEntitiesVisitor::isOwn(const Entity* entity) const {
  return !segment() || entity->segment() == segment();
}

bool ReachableEntitiesVisitor::isLeftOut(const Entity* entity) const {
  if (!m_pCloneManager) return false;
  const CloneManager::EntityMap& replaced = m_pCloneManager->replacedReferencesMap();
  return entity->segment() != segment() || (!replaced.empty() && replaced.contains(entity));
}

void ReachableEntitiesVisitor::calculateResults(bool withLeaked) {
  m_reachableEntities.clear();
  m_leakedEntities.clear();
  m_reachableEntitiesTraversed.clear();
  m_leakedEntitiesTraversed.clear();
  m_seen = m_reached = {};
  // Entities with much larger ids than there are entities get no bit, since the set of bits would be too large.
  m_firstIdWithoutBit = segment() ? idsInPage * (segment()->impl()->entities() + uint64(256)) : 0;
  m_waiting.clear();
  for (IVisitable* start : m_starts) follow(static_cast<Entity*>(start->identity()));
  // The base class must not follow strong references itself. onStrongRef() puts their targets into
  // m_waiting for the next round instead, so the stack doesn't grow with the chain.
  followStrongRefs(false);
  findsStrongRefs();
  walk();
  // After an error during a backup, the lists stay unfinished: entities with a bit are missing,
  // and the others aren't sorted. After an error in another walk, the lists are made from what was
  // found so far.
  if (visitorContext().isAutoSaving() && visitorStatus().isError()) return;
  // Until now, this list has only entities without a bit.
  std::sort(m_reachableEntities.begin(), m_reachableEntities.end());
  // collect() puts the entities with a bit in front of these. With 10 in front and 3 without a
  // bit, the merge joins the sorted runs 0 to 9 and 10 to 12. Without a segment, the front run is
  // empty.
  const auto withoutBit = static_cast<std::ptrdiff_t>(m_reachableEntities.size());
  if (segment()) collect(withLeaked);
  std::inplace_merge(m_reachableEntities.begin(), m_reachableEntities.end() - withoutBit, m_reachableEntities.end());
}

// Only an entity without a bit can be from another segment, so otherwise no filter is needed. The
// list is moved out, which leaves reachableEntities() empty until the next calculateResults().
std::vector<StrongRef<Entity>> ReachableEntitiesVisitor::takeOwnEntities() {
  if (!m_reached.withoutBit.empty())
    std::erase_if(m_reachableEntities, [this](const StrongRef<Entity>& entity) { return !isOwn(entity.target()); });
  return std::move(m_reachableEntities);
}

void ReachableEntitiesVisitor::walk() {
  do {
    // m_waiting must be emptied before the visit, since follow() fills it for the next round. The
    // rounds come to an end because m_seen lets each entity in only once.
    visitables(std::exchange(m_waiting, {}));
    if (m_bMultiThreaded && getVisitables().size() >= 4 * grain)
      sendScouts();
    else
      visit();
  } while (!m_waiting.empty() && !visitorStatus().isError());
}

// Only the main visitor changes m_seen and m_reached, after the scouts have ended, so the sets
// need no lock. Two scouts may find the same entity. Then enter() drops the second find.
void ReachableEntitiesVisitor::sendScouts() {
  ReachableEntitiesVisitor scout(*this, tbb::split());
  parallelReduce(IndexRange(0, getVisitables().size(), grain), scout);
  Visitor::join(scout);
  forEachPrefetched(scout.m_toFollow, std::identity(), [this](Entity* entity) { follow(entity); });
  for (Entity* const entity : scout.m_toRecord) record(entity);
  m_reachableValueTypes.merge(scout.m_reachableValueTypes);
}

void ReachableEntitiesVisitor::join(const ReachableEntitiesVisitor& scout) {
  Visitor::join(scout);
  m_toFollow.insert(m_toFollow.end(), scout.m_toFollow.begin(), scout.m_toFollow.end());
  m_toRecord.insert(m_toRecord.end(), scout.m_toRecord.begin(), scout.m_toRecord.end());
  m_reachableValueTypes.insert(scout.m_reachableValueTypes.begin(), scout.m_reachableValueTypes.end());
}

// Lists the entities by id. The bits are in this order already, so there is no need to sort, which would take longer
// than the walk.
void ReachableEntitiesVisitor::collect(bool withLeaked) {
  const SegmentImpl& segment = *this->segment()->impl();
  // Has the number of set bits before each page, which is where the page begins in the result.
  // Pages with 3, 0 and 5 bits give 0, 3, 3, 8. The last number is the total.
  std::vector<std::size_t> firstOfPage{0};
  for (const std::vector<std::uint64_t>& page : m_reached.pages) {
    firstOfPage.push_back(firstOfPage.back());
    for (const std::uint64_t bits : page) firstOfPage.back() += std::popcount(bits);
  }
  std::vector<StrongRef<Entity>> reached;
  reached.reserve(firstOfPage.back() + m_reachableEntities.size());
  reached.resize(firstOfPage.back());
  // Turns bits back into ids: page 1, word 14, bit 8 gives 4096 + 896 + 8 = 5000. Each page writes
  // only to its own slots, so threads can fill them without a lock.
  const auto fill = [&](const IndexRange& pages) {
    for (std::size_t page = pages.begin(), next = firstOfPage[page]; page != pages.end(); ++page)
      for (std::size_t i = 0; i < m_reached.pages[page].size(); ++i)
        for (std::uint64_t bits = m_reached.pages[page][i]; bits != 0; bits &= bits - 1)
          reached[next++].reset(segment._entity(page * idsInPage + i * 64 + std::countr_zero(bits)));
  };
  const IndexRange pages(0, m_reached.pages.size());
  if (m_bMultiThreaded && reached.size() > idsInPage)
    parallelFor(pages, /*workerName*/ nullptr, fill);
  else
    fill(pages);
  std::move(m_reachableEntities.begin(), m_reachableEntities.end(), std::back_inserter(reached));
  m_reachableEntities = std::move(reached);
  if (!withLeaked) return;
  // enter() returns true just for entities that the walk hasn't recorded. It also marks them, so
  // m_reached has the leaked entities too until the next calculateResults().
  std::vector<StrongRef<Entity>> allEntities;
  segment.entities(allEntities);
  for (const auto& entity : allEntities)
    if (enter(m_reached, entity.target())) m_leakedEntities.push_back(entity);
}

// An id counts only within its segment, as another segment may use the same number. With 1000
// entities, ids below 4096 * (1000 + 256) = 5144576 get a bit, so there are at most 1256 pages.
bool ReachableEntitiesVisitor::hasBit(const Entity* entity) const {
  return entity->segment() == segment() && entity->id() < m_firstIdWithoutBit;
}

// Returns false when the entity was in the set already.
bool ReachableEntitiesVisitor::enter(IdSet& set, const Entity* entity) {
  const uint64 id = entity->id();
  if (!hasBit(entity)) return set.withoutBit.insert(entity).second;
  if (id / idsInPage >= set.pages.size()) set.pages.resize(id / idsInPage + 1);
  std::vector<std::uint64_t>& page = set.pages[id / idsInPage];
  if (page.empty()) page.resize(idsInPage / 64);
  std::uint64_t& word = page[id % idsInPage / 64];
  const std::uint64_t bit = 1ull << (id % 64);
  return !(std::exchange(word, word | bit) & bit);
}

// An entity with a bit is only marked here, and collect() lists it later. One without a bit is
// listed at once, since collect() can't find it in the pages. A scout returns first, since it has
// no clone manager for isLeftOut().
void ReachableEntitiesVisitor::record(Entity* entity) {
  if (wasCreatedBySplit()) return m_toRecord.push_back(entity);
  if (isLeftOut(entity)) return;
  if (enter(m_reached, entity) && !hasBit(entity)) m_reachableEntities.emplace_back(entity);
}

// m_seen is apart from m_reached, since an entity can be recorded without being looked into, such
// as a named value's target in another segment. A cut-off entity is recorded too, but never gets
// into m_waiting.
void ReachableEntitiesVisitor::follow(Entity* entity) {
  if (wasCreatedBySplit()) return m_toFollow.push_back(entity);
  if (isLeftOut(entity) || !enter(m_seen, entity)) return;
  if (isOwn(entity)) record(entity);
  const bool isCutOff = m_pCloneManager && !m_pCloneManager->cutOffs().empty() && m_pCloneManager->isCutOff(entity);
  if (!isCutOff) m_waiting.push_back(Entity::extractIVisitable(entity));
}

bool ReachableEntitiesVisitor::onValueStruct(ValueMetaType* type) {
  // The set is never cleared, so the last type is still in it, and a run of equal types needs only
  // one insertion.
  if (std::exchange(m_pLastValueType, type) != type) m_reachableValueTypes.insert(type);
  return !type->isPlain();
}

void ReachableEntitiesVisitor::onStrongRef(StrongRefBase* ref) {
  auto* const target = static_cast<Entity*>(ref->get());
  if (target && isOwn(target)) follow(target);
}

// Called for the entities at which a round begins. These are recorded already. But the callback of a value may lead the
// visit to other entities.
VisitorResult ReachableEntitiesVisitor::onVisit(Entity* entity, bool returnPass) {
  if (!returnPass && !visitorContext().currentPath().empty() && isOwn(entity)) record(entity);
  return {};
}

VisitorResult ReachableEntitiesVisitor::onVisit(ValueHolder* holder, bool returnPass) {
  MemberMetaType* const meta = holder->meta();
  if (returnPass || !meta) return {};
  if (meta->isValueType()) onValueStruct(static_cast<ValueMetaType*>(meta));
  if (!meta->isStrongRef() || !holder->value()) return {};
  auto* const ref = static_cast<StrongRefBase*>(holder->value());
  // onStrongRef() drops a target in another segment, so record() is called here as well. For an
  // own target this second call changes nothing.
  onStrongRef(ref);
  if (auto* const target = static_cast<Entity*>(ref->get())) record(target);  // the target may be in another segment
  return {};
}

// An empty text counts as not made yet, so a walk without finds is repeated at each call. The walk
// also clears the text of leakedEntitiesTraversed(), and the other way round. So copy one text
// before you ask for the other.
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
