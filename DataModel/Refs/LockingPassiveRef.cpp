/*
 * Lets several threads use and change passive references to entities, with one recursive mutex
 * around each access to a target. A reference whose target has a segment also has an entry in a
 * sorted map, and retarget keeps the two in step. Before an entity is deleted, tellSubscribed
 * finds its references through the map and clears them, except in a replay or preview.
 */
#include "DataModel/Refs/LockingPassiveRef.h"

#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/entity/Entity.h"

#include <map>
#include <mutex>
#include <tuple>

namespace Qv {
QV_IMPLEMENT_INTERFACE(LockingPassiveRefBase, "Qv::LockingPassiveRefBase", INonTxdEntityObserver)

namespace {
// Locks are taken in this order: this mutex, a segment's lock word, the mutex of the asset locks.
struct SharedRefs {
  using Subscription = std::tuple<std::uintptr_t, uint64, std::uintptr_t>;  // segment, id, reference
  static SharedRefs& get() {
    // The object is never deleted, so references that are destroyed during static destruction
    // still find the mutex and the map.
    static auto& refs = *new SharedRefs;
    return refs;
  }
  static Subscription key(const Segment* segment, uint64 id, const LockingPassiveRefBase* ref) {
    // Segment and id come first so that the entries of one entity lie side by side; the address
    // keeps its references apart.
    return {reinterpret_cast<std::uintptr_t>(segment), id, reinterpret_cast<std::uintptr_t>(ref)};
  }

  // Recursive because tellSubscribed holds it while onObservedEntityPreDeletion locks it again.
  std::recursive_mutex mutex;
  std::map<Subscription, LockingPassiveRefBase*> subscriptions;
};

struct SharedRefsGuard : std::lock_guard<std::recursive_mutex> {
  SharedRefsGuard() : lock_guard(SharedRefs::get().mutex) {}
};
}

LockingPassiveRefBase::LockingPassiveRefBase(Segment* segment, uint64 entityId) {
  const SharedRefsGuard guard;
  retarget({segment, entityId});
}

LockingPassiveRefBase::LockingPassiveRefBase(const LockingPassiveRefBase& other) : INonTxdEntityObserver(other) {
  *this = other;
}

LockingPassiveRefBase& LockingPassiveRefBase::operator=(const LockingPassiveRefBase& other) {
  const SharedRefsGuard guard;
  // The argument is copied before the old target goes, so self-assignment ends with the same
  // target and entry.
  retarget(other.m_passiveRef);
  return *this;
}

LockingPassiveRefBase::~LockingPassiveRefBase() {
  const SharedRefsGuard guard;
  unsubscribeIfNeeded();
}

// ---- the target ----

void LockingPassiveRefBase::setTarget(const Entity* entity) {
  const SharedRefsGuard guard;
  retarget(entity);
}

void LockingPassiveRefBase::setTarget(Segment* segment, uint64 entityId) {
  const SharedRefsGuard guard;
  PassiveRef<Entity> target;
  // For a segment that is no longer live, the target stays null and gets no entry.
  if (SegmentImpl::isLiveSegment(segment)) target.setTarget(segment, entityId);
  retarget(std::move(target));
}

void LockingPassiveRefBase::retarget(PassiveRef<Entity> target) {
  // The caller must hold the mutex. The old entry goes first because its key is made from
  // m_passiveRef; after the assignment, the erase would miss it and leave a stale pointer in the
  // map.
  unsubscribeIfNeeded();
  m_passiveRef = std::move(target);
  subscribeIfNeeded();
}

Segment* LockingPassiveRefBase::getSegment() const {
  const SharedRefsGuard guard;
  return m_passiveRef.getSegment();
}

uint64 LockingPassiveRefBase::getEntityId() const {
  const SharedRefsGuard guard;
  return m_passiveRef.getEntityId();
}

void LockingPassiveRefBase::withTarget(const std::function<void(Entity*)>& use) const {
  const SharedRefsGuard guard;
  const Segment* const segment = m_passiveRef.getSegment();
  // The segment may be gone already, so this test must come before the pointer is followed. The
  // function runs under the mutex and must not wait for a thread that needs it.
  if (!SegmentImpl::isLiveSegment(segment)) return use(nullptr);
  segment->impl()->withEntity(m_passiveRef.getEntityId(), use);
}

// ---- comparisons ----

bool LockingPassiveRefBase::operator==(const LockingPassiveRefBase& other) const {
  const SharedRefsGuard guard;
  return m_passiveRef == other.m_passiveRef;
}

bool LockingPassiveRefBase::operator<(const LockingPassiveRefBase& other) const {
  const SharedRefsGuard guard;
  return m_passiveRef < other.m_passiveRef;
}

bool LockingPassiveRefBase::operator==(const Entity* entity) const {
  bool isTarget = false;
  // Compares addresses only. A null entity equals a reference whose segment is no longer live,
  // since withTarget then passes null.
  withTarget([&](const Entity* target) { isTarget = target == entity; });
  return isTarget;
}

// ---- subscriptions ----

void LockingPassiveRefBase::subscribeIfNeeded() {
  if (!m_passiveRef.getSegment()) return;
  SharedRefs::get().subscriptions.emplace(SharedRefs::key(m_passiveRef.getSegment(), m_passiveRef.getEntityId(), this),
                                          this);
  ++s_subscribed;
}

void LockingPassiveRefBase::unsubscribeIfNeeded() {
  if (!m_passiveRef.getSegment()) return;
  SharedRefs::get().subscriptions.erase(SharedRefs::key(m_passiveRef.getSegment(), m_passiveRef.getEntityId(), this));
  --s_subscribed;
}

void LockingPassiveRefBase::tellSubscribed(Entity* entity, DataChange::ETransact transact) {
  const SharedRefsGuard guard;
  auto& subscriptions = SharedRefs::get().subscriptions;
  // Null sorts before any reference: for id 7, the search starts at (segment, 7, 0), finds the
  // entries (segment, 7, 16) and (segment, 7, 32), and stops at id 8. The iterator moves on before
  // each call, since the call may erase the entry.
  auto next = subscriptions.lower_bound(SharedRefs::key(entity->segment(), entity->id(), nullptr));
  // Calls the base class's function directly: another thread may be in the destructor of the reference, waiting for the
  // mutex, and then the derived part is gone.
  while (next != subscriptions.end() && next->second->m_passiveRef == entity)
    (next++)->second->LockingPassiveRefBase::onObservedEntityPreDeletion(entity, transact);
}

void LockingPassiveRefBase::onObservedEntityPreDeletion(StrongRef<Entity> entity, DataChange::ETransact transact) {
  // In a replay or preview the reference keeps its segment and id, and its entry with them.
  if (DataChange::test(transact, DataChange::eReplay) || DataChange::test(transact, DataChange::ePreview)) return;
  const SharedRefsGuard guard;
  if (m_passiveRef == entity.target()) retarget({});
}

// Waits until other threads have left withTarget, where they may still use the segment. This helps
// only if the segment already counts as not live, so that later calls don't enter it.
void LockingPassiveRefBase::segmentCloses() { const SharedRefsGuard guard; }
}
