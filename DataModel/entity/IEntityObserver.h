#pragma once
// The interface for observers that want to be told when single entities change or end. EntityEvents.h does the same for
// all entities of a segment.
#include "DataModel/Refs/StrongRef.h"
#include "Platform/Objects/DataChange.h"
#include "Platform/Objects/Object.h"

#include <atomic>

namespace Qv {
class Entity;
class NonEntitySubjects_Debug;

// Derive from this class only if the observer is an entity. Its subscriptions are saved with it, and the observer's
// document undoes and redoes them. Such a class needs QV_INTERFACE_STATICS, QV_INTERFACE_VIRTUALS and, in its source
// file, QV_IMPLEMENT_INTERFACE(Net, "Net", Entity, IEntityObserver). All other observers must derive from
// INonTxdEntityObserver.
// If an observer was loaded before the document of a derived link was opened, it isn't subscribed to the entities in
// that document. The application has to subscribe it again.
// The handlers are called at once, on the thread that changes the entity. They may subscribe and unsubscribe observers.
class IEntityObserver {
protected:
  virtual ~IEntityObserver();
  virtual void onObservedEntityPreChange(StrongRef<Entity> entity, DataChange::ETransact transact,
                                         const DataChange::EChangeType& type, DataChange* details);
  virtual void onObservedEntityPostChange(StrongRef<Entity> entity, DataChange::ETransact transact,
                                          const DataChange::EChangeType& type, DataChange* details);
  // The observer has been unsubscribed already. It must not keep the reference.
  virtual void onObservedEntityPreDeletion(StrongRef<Entity> entity, DataChange::ETransact transact);

public:
  virtual bool isTransactedObserver() const;
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS
  class Impl;

protected:
  IEntityObserver() = default;
  IEntityObserver(const IEntityObserver&) {}  // subscriptions are not copied
  IEntityObserver& operator=(const IEntityObserver&) { return *this; }

private:
  friend class Entity;
  friend class EntityObservers;
  Impl& impl();  // made at the first subscription
  std::atomic<Impl*> m_pImpl = nullptr;
};

// The base class for observers that are not entities. They stay subscribed through undo, redo and abort. A deletion
// ends the subscription, and an undo that brings the entity back doesn't renew it: the observer has to subscribe again.
// It unsubscribes before it is destroyed. Otherwise the library does that, and the log tells.
class INonTxdEntityObserver : public IEntityObserver {
public:
  bool isTransactedObserver() const override;
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS

protected:
  INonTxdEntityObserver() = default;
  INonTxdEntityObserver(const INonTxdEntityObserver& other) : IEntityObserver(other) {}
  INonTxdEntityObserver& operator=(const INonTxdEntityObserver&) { return *this; }
  ~INonTxdEntityObserver() override;

private:
  friend class Entity;
  NonEntitySubjects_Debug* m_pSubjects = nullptr;
};
}
