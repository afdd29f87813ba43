#pragma once
// A passive reference that threads can share. lock() gives a worker the entity, or null once its deletion has begun.
#include "DataModel/Refs/LockedStrongRef.h"
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/entity/IEntityObserver.h"

#include <atomic>
#include <functional>

namespace Qv {
// Any thread may make, copy, change, compare, lock and destroy such a reference, also while its entity is deleted or
// the segment closes. When the entity is deleted, the reference becomes null for good. When an undo, redo, abort or
// preview takes the entity away, the reference keeps segment and id, and finds the entity again once it is back with
// its members. A lock keeps the entity alive, but the entity's owner may change it meanwhile.
//
// An entity's list of observers belongs to the thread that changes the entity. So these references are subscribed in a
// table of their own instead, under the one mutex that guards them all, and hear of nothing but the deletion.
class LockingPassiveRefBase : public INonTxdEntityObserver {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

  void setTarget(const Entity* entity);
  void setTarget(Segment* segment, uint64 entityId);  // an id that the segment never gave away becomes the null id
  void setNull() { setTarget(nullptr); }
  Segment* getSegment() const;
  uint64 getEntityId() const;

  // These compare like passive references. Null comes first.
  bool operator==(const LockingPassiveRefBase& other) const;
  bool operator<(const LockingPassiveRefBase& other) const;
  bool operator>(const LockingPassiveRefBase& other) const { return other < *this; }
  bool operator==(const Entity* entity) const;
  template <class T>
  bool operator==(const StrongRef<T>& other) const {
    return *this == static_cast<const Entity*>(other.target());
  }

  // Entities and segments call these two. After segmentCloses() no thread is looking into the segment through such a
  // reference.
  static void tellPreDeletion(Entity* entity, DataChange::ETransact transact) {
    if (s_subscribed.load(std::memory_order_relaxed) != 0) tellSubscribed(entity, transact);
  }
  static void segmentCloses();

protected:
  LockingPassiveRefBase() = default;
  LockingPassiveRefBase(Segment* segment, uint64 entityId);  // doesn't check the id
  explicit LockingPassiveRefBase(const Entity* entity) { setTarget(entity); }
  LockingPassiveRefBase(const LockingPassiveRefBase& other);
  LockingPassiveRefBase& operator=(const LockingPassiveRefBase& other);
  ~LockingPassiveRefBase() override;
  void onObservedEntityPreDeletion(StrongRef<Entity> entity, DataChange::ETransact transact) override;

  // Calls `use` with the target, or with null. The target is not freed during the call, but its deletion may have
  // begun.
  void withTarget(const std::function<void(Entity*)>& use) const;

private:
  static void tellSubscribed(Entity* entity, DataChange::ETransact transact);
  void retarget(PassiveRef<Entity> target);  // call these three with the mutex held
  void subscribeIfNeeded();
  void unsubscribeIfNeeded();

  static inline constinit std::atomic<std::size_t> s_subscribed = 0;
  PassiveRef<Entity> m_passiveRef;  // null or plain, never pending
};

template <class T>
class LockingPassiveRef : public LockingPassiveRefBase {
public:
  LockingPassiveRef() = default;
  LockingPassiveRef(Segment* segment, uint64 entityId) : LockingPassiveRefBase(segment, entityId) {}
  LockingPassiveRef(const T* entity) : LockingPassiveRefBase(entity) {}
  template <std::derived_from<T> U>
  LockingPassiveRef(const StrongRef<U>& other) : LockingPassiveRefBase(other.target()) {}
  template <std::derived_from<T> U>
  LockingPassiveRef& operator=(const StrongRef<U>& other) {
    setTarget(other.target());
    return *this;
  }

  LockedStrongRef<T> lock() const {
    LockedStrongRef<T> locked(nullptr);
    withTarget([&](Entity* entity) { locked = LockedStrongRef<T>(entity); });
    return locked;
  }
};
}
