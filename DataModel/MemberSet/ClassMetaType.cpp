/*
 * Manages the member sets of a class for its current and older versions, and finds its base class
 * and callbacks. An older set is built under a writer lock and put at the head of a linked list,
 * which readers search without a lock. To read stored objects, storedMemberSet() turns the version
 * in the segment into a set, from which storedBaseType() finds the base of that time.
 */
#include "DataModel/MemberSet/ClassMetaType.h"

#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberSet.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/MemberSet/ValueMetaType.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/EntityMetaType.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Streams/StreamEnd.h"

namespace Qv {
template <class Type>
struct ClassMetaType<Type>::OlderMemberSet {
  std::uint32_t version;
  MemberSet set;
  OlderMemberSet* next;
};

template <class Type>
ClassMetaType<Type>::ClassMetaType()
    : m_pOwnMemberSet(std::make_unique<MemberSet>()), m_pMemberSet(m_pOwnMemberSet.get()) {}

template <class Type>
ClassMetaType<Type>::~ClassMetaType() {
  // std::exchange() moves on to the next node before the current one is deleted.
  for (OlderMemberSet* older = m_pOlderMemberSets; older;) delete std::exchange(older, older->next);
}

template <class Type>
Type* ClassMetaType<Type>::baseType() const {
  if (!self().baseIdentifier()) return nullptr;
  Type* base = m_pBaseType.load(std::memory_order_relaxed);
  if (!base) {
    // An unknown class, or one of another kind, gives null. Null is not taken as a cached answer,
    // so the next call looks again.
    base = dynamic_cast<Type*>(MetaTypeMgr::get()->metaType(self().baseIdentifier()));
    m_pBaseType.store(base, std::memory_order_relaxed);
  }
  return base;
}

// ---- member sets ----

template <class Type>
MemberSet* ClassMetaType<Type>::findMemberSet(std::uint32_t version) const {
  if (version == self().version()) return m_pMemberSet;
  // Pairs with the release in makeLocked(), so a reader that sees a node also sees its filled set.
  OlderMemberSet* older = m_pOlderMemberSets.load(std::memory_order_acquire);
  while (older && older->version != version) older = older->next;
  return older ? &older->set : nullptr;
}

template <class Type>
void ClassMetaType<Type>::makeLocked(std::uint32_t version, const std::function<void(MemberSet*)>& fill) {
  const ScopedLock lock(m_pOwnMemberSet->mutex(), ScopedLock::eWriter);
  if (memberSet(version)) return;  // another thread has made the set meanwhile
  // If fill() throws, the unfinished set is freed and the list stays unchanged.
  auto older = std::make_unique<OlderMemberSet>();
  older->version = version;
  older->set.meta(m_pMemberSet->meta());
  fill(&older->set);
  // A base set by fill() is kept; otherwise the current base class is assumed for the older
  // version too.
  if (!older->set.base() && baseType()) older->set.base(baseType()->memberSet());
  older->set.markReady();
  older->next = m_pOlderMemberSets;
  m_pOlderMemberSets.store(older.release(), std::memory_order_release);
}

template <class Type>
void ClassMetaType<Type>::forEachMemberSet(const std::function<void(MemberSet&)>& call) {
  // Usually both pointers lead to the same set, so `call` must tolerate getting it twice.
  call(*m_pOwnMemberSet);
  call(*m_pMemberSet);
  for (OlderMemberSet* older = m_pOlderMemberSets; older; older = older->next) call(older->set);
}

template <class Type>
MemberSet* ClassMetaType<Type>::storedMemberSet(const Segment& segment) const {
  MemberSet* const set = findMemberSet(segment.persistedMetaTypeVersion(&self()));
  if (!set) throwCorrupt("version of a class");
  return set;
}

template <class Type>
Type* ClassMetaType<Type>::storedBaseType(const MemberSet& storedSet, const Segment& segment) const {
  Type* const ofSet = storedSet.base() ? static_cast<Type*>(storedSet.base()->meta()) : nullptr;
  // The current set knows its base, so the segment is asked only for other sets.
  if (&storedSet == m_pMemberSet) return ofSet;
  MetaType* const stored = MetaTypeMgr::get()->metaType(segment.persistedBaseMetaTypeId(&self()));
  if (!stored) return nullptr;
  if (stored == ofSet) return ofSet;
  Type* const base = dynamic_cast<Type*>(stored);
  // A base that is this class, or derives from it, would close a circle.
  if (!base || MetaType::isBaseOrSame(&self(), base)) throwCorrupt("base of a class");
  return base;
}

// ---- callbacks ----

template <class Type>
void ClassMetaType<Type>::dataModelCallback(DataModelCallback* callback) {
  QV_CHECK(callback, "pCallback");
  // When an older set is initialized, the same callback is attached again. Then nothing may be written, since other
  // threads read the pointer.
  if (m_pCallback != callback) m_pCallback = callback;
}

template <class Type>
bool ClassMetaType<Type>::findCallbacks() const {
  bool hasAny = false;
  forEachCallback([&](DataModelCallback&) { hasAny = true; });
  m_hasCallbacks.m_bYes = hasAny;
  // A "no" is kept only once the set is ready, since a callback may be attached until then. The
  // answer is written before m_bKnown, so whoever sees the flag sees the answer.
  if (hasAny || m_pMemberSet->isReady()) m_hasCallbacks.m_bKnown.store(true, std::memory_order_release);
  return hasAny;
}

template <class Type>
bool ClassMetaType<Type>::asksFor(bool (DataModelCallback::*hook)() const, Answer& answer) const {
  if (answer.m_bKnown.load(std::memory_order_acquire)) return answer.m_bYes;
  bool isAskedFor = false;
  forEachCallback([&](const DataModelCallback& callback) { isAskedFor = isAskedFor || (callback.*hook)(); });
  answer.m_bYes = isAskedFor;
  answer.m_bKnown.store(true, std::memory_order_release);
  return isAskedFor;
}

// The member functions are defined in this .cpp, so another `Type` needs its own line here to
// link.
template class ClassMetaType<EntityMetaType>;
template class ClassMetaType<ValueMetaType>;
}
