#pragma once
// Whoever wants to be told of the changes and the end of single entities.
#include "DataModel/Refs/StrongRef.h"
#include "Platform/Objects/DataChange.h"
#include "Platform/Objects/Object.h"

#include <atomic>

namespace Qv {
class Entity;
class NonEntitySubjects_Debug;

// The base for observers that are entities: their subscriptions are saved with them, and undone and redone by the
// document of the observer. Such a class needs QV_INTERFACE_STATICS, QV_INTERFACE_VIRTUALS and, in its source file,
// QV_IMPLEMENT_INTERFACE(Net, "Net", Entity, IEntityObserver). Anything else derives from INonTxdEntityObserver.
// When a document behind a derived link opens only after the observer was loaded, the observer isn't subscribed to its
// entities until the application subscribes it anew.
// Handlers run at once, on the thread that changes the entity, and may subscribe and unsubscribe.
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
  Impl& impl();  // made for the first subscription
  std::atomic<Impl*> m_pImpl = nullptr;
};

// Observers that are no entities. They stay subscribed through undo, redo and abort, until they are destroyed.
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
