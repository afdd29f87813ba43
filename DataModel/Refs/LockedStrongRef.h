#pragma once
// A strong reference that also marks its target's asset as in use. LockingPassiveRef::lock() hands them out.
#include "DataModel/Refs/StrongRef.h"

namespace Qv {
class Asset;
class Document;

// The lock is a count, not an exclusion: any threads may hold any number, and nobody is held up but those who wait.
// A close doesn't wait by itself; the application calls waitForLockedDocument first. Each object is for one thread.
class LockedStrongRefBase {
public:
  LockedStrongRefBase(LockedStrongRefBase&& other) noexcept;
  LockedStrongRefBase& operator=(LockedStrongRefBase&& other);

  // The reference is null afterwards. An entity that has no other reference is deleted by the thread that owns its
  // document: at once if that is this one, else in a task, in that thread's next wait, or when the asset closes.
  void unlock();

  const StrongRef<Entity>& getStrongRef() const { return m_strongRef; }
  operator const StrongRef<Entity>&() const { return m_strongRef; }
  RefCounted* getTarget(bool validate = false) const { return m_strongRef.getTarget(validate); }
  bool isNull() const { return m_strongRef.isNull(); }
  bool isNotNull() const { return m_strongRef.isNotNull(); }
  bool operator!() const { return isNull(); }
  explicit operator bool() const { return isNotNull(); }

  // The waits have no time limit, so a thread must not wait for what it holds itself. They let the idle handler tick.
  // Whoever waits for a document waits only for those of its visible assets that are fully initialised.
  static void waitForLockedAsset(Asset* asset);
  static void waitForLockedDocument(Document* document);
  static bool assetHasWaiters(Asset* asset);
  static bool documentHasWaiters(Document* document);

  // Deletes the entities of the asset whose last references went on threads that don't own its document. On such a
  // thread it leaves that to a task.
  static void releaseLeftEntities(Asset* asset);
  // Takes an entity that loses its last reference on such a thread. The owner deletes it later, as after unlock().
  static void leave(const StrongRef<Entity>& last);

protected:
  // Null also for an entity whose deletion has begun, and for one that an undo or redo is making again.
  explicit LockedStrongRefBase(Entity* entity);
  ~LockedStrongRefBase();

private:
  StrongRef<Entity> m_strongRef;
  Asset* m_pAsset = nullptr;  // under which the lock is counted; null also for an entity without one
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
