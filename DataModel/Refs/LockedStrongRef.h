#pragma once
// A strong reference that also marks its target's asset as in use. LockingPassiveRef::lock() hands them out.
#include "DataModel/Refs/StrongRef.h"

namespace Qv {
class Asset;
class Document;

// The lock only counts: any number of threads can hold one at a time, and only the wait functions below wait for them.
// A close doesn't wait by itself; the application calls waitForLockedDocument first. Each object is for one thread.
class LockedStrongRefBase {
public:
  LockedStrongRefBase(LockedStrongRefBase&& other) noexcept;
  LockedStrongRefBase& operator=(LockedStrongRefBase&& other);

  // Releases the lock; the reference is null afterwards. If the entity has no other reference, the thread that owns its
  // document deletes it: at once if that is this thread, else in a task, in that thread's next wait, or when the asset
  // closes.
  void unlock();

  const StrongRef<Entity>& getStrongRef() const { return m_strongRef; }
  operator const StrongRef<Entity>&() const { return m_strongRef; }
  RefCounted* getTarget(bool validate = false) const { return m_strongRef.getTarget(validate); }
  bool isNull() const { return m_strongRef.isNull(); }
  bool isNotNull() const { return m_strongRef.isNotNull(); }
  bool operator!() const { return isNull(); }
  explicit operator bool() const { return isNotNull(); }

  // These waits have no time limit, so a thread must not wait for a lock that it holds itself. The idle handler ticks
  // meanwhile. waitForLockedDocument waits only for visible assets that are fully initialised.
  static void waitForLockedAsset(Asset* asset);
  static void waitForLockedDocument(Document* document);
  static bool assetHasWaiters(Asset* asset);
  static bool documentHasWaiters(Document* document);

  // Deletes the asset's entities whose last references went on threads that don't own its document. On such a thread,
  // this call leaves the deletion to a task.
  static void releaseLeftEntities(Asset* asset);
  // Takes an entity whose last reference is about to go on a thread that doesn't own its document. The owner deletes
  // the entity later, as after unlock().
  static void leave(const StrongRef<Entity>& last);

protected:
  // The reference is also null for an entity whose deletion has begun, and for one that an undo or redo is making
  // again.
  explicit LockedStrongRefBase(Entity* entity);
  ~LockedStrongRefBase();

private:
  StrongRef<Entity> m_strongRef;
  Asset* m_pAsset = nullptr;  // the asset for which the lock is counted; null when the entity has none
};

template <class T>
class LockedStrongRef : public LockedStrongRefBase {
public:
  T* target() const { return static_cast<T*>(getTarget()); }
  T* operator->() const { return target(); }

private:
  template <class>
  friend class LockingPassiveRef;
  explicit LockedStrongRef(Entity* entity) : LockedStrongRefBase(entity) {}
};
}
