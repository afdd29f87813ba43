// The subscriptions of an entity: its observers, and the entities that it observes.
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/GlobalEntityObserver.h"
#include "DataModel/entity/IEntityObserver.h"
#include "DataModel/entity/Impl/EntityObservers.h"
#include "DataModel/entity/Impl/EntitySubjects.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/InterfaceOf.h"

#include <boost/core/demangle.hpp>
#include <typeinfo>

namespace Qv {
namespace {
// Held while the records on the two sides of a subscription are made.
LockWord& subscriptionLock() {
  static auto& lock = *new LockWord;
  return lock;
}
struct SubscriptionLock : ScopedLock {
  SubscriptionLock() : ScopedLock(subscriptionLock(), eWriter) {}
};

// Stops a backup that is reading the subject's document. The record of an observing entity contains its subjects and
// its positions in their lists. So a backup reads both sides of a subscription. Other observers are not stored. They
// don't stop a backup unless they change the positions of others. Otherwise a moving mouse, which selects all the time,
// would stop every backup.
void passGateOfSubject(const Entity* subject) {
  if (AutoSaveGate::isAnythingLent() && subject->asset()) AutoSaveGate::pass(subject->segment()->document());
}
}

EntityObservers* Entity::subscribedObservers() {
  if (!m_pSubscribedObservers) m_pSubscribedObservers = new EntityObservers;
  return m_pSubscribedObservers;
}

void Entity::subscribe(IEntityObserver* entityObserver, int position) {
  Entity* const observer = interfaceOf<Entity>(entityObserver);
  if (!QV_CHECK(entityObserver, "pEntityObserver") || !QV_CHECK(observer != this, "pObserver != this")) return;
  if (observer || position >= 0) passGateOfSubject(this);
  if (observer) observer->beforeChange();
  if (entityObserver->isTransactedObserver()) EntitySubjects::recordChange(observer, this);
  if (observer && !EntitySubjects::connect(observer, m_pSegment)) return EntitySubjects::postpone(observer, this);
  {
    const SubscriptionLock lock;
    subscribedObservers();
  }
  m_pSubscribedObservers->add(entityObserver, position);
  QV_CHECK(observer || false == entityObserver->isTransactedObserver(),
           "false == pEntityObserver->isTransactedObserver()");
  bool isFirstSubject = false;
  if (observer) {
    const SubscriptionLock lock;
    if (!observer->m_pSubjects) observer->m_pSubjects = new EntitySubjects(observer);
    observer->m_pSubjects->add(this, position);
    isFirstSubject = observer->m_pSubjects->size() == 1;
  } else if (INonTxdEntityObserver* const other = interfaceOf<INonTxdEntityObserver>(entityObserver)) {
    const SubscriptionLock lock;
    if (!other->m_pSubjects) other->m_pSubjects = new NonEntitySubjects_Debug(other);
    other->m_pSubjects->subscribe(this);
    isFirstSubject = other->m_pSubjects->size() == 1;
  } else {
    QV_ALERT(L"Class Qv::IEntityObserver, which is NOT derived from Entity, needs to implement INonTxdEntityObserver.");
    AppLogMgr::appLog(
        AppLogMgr::eFailure,
        formatText(L"The observer of an entity can't be recognised: %1%. An entity class needs "
                   L"QV_INTERFACE_STATICS, QV_INTERFACE_VIRTUALS and QV_IMPLEMENT_INTERFACE with Entity and "
                   L"IEntityObserver, any other class the base INonTxdEntityObserver.",
                   boost::core::demangle(typeid(*entityObserver).name())));
  }
  if (isFirstSubject) GlobalEntityObserver::observeIfEnabled(this);
}

void Entity::unsubscribe(IEntityObserver* entityObserver) {
  if (!entityObserver) return;
  Entity* const observer = interfaceOf<Entity>(entityObserver);
  if (observer) passGateOfSubject(this);
  if (entityObserver->isTransactedObserver() && hasEntityObserver(entityObserver))
    EntitySubjects::recordChange(observer, this);
  if (observer) {
    observer->beforeChange();
    const SubscriptionLock lock;
    if (observer->m_pSubjects) observer->m_pSubjects->remove(this);
  } else if (const INonTxdEntityObserver* const other = interfaceOf<INonTxdEntityObserver>(entityObserver)) {
    if (other->m_pSubjects) other->m_pSubjects->unsubscribe(this);
  }
  if (m_pSubscribedObservers) m_pSubscribedObservers->remove(entityObserver);
}

// For pasted subscriptions. The observing entity has its record of the subject already, so only the subject's list is
// changed.
void Entity::addSubscribedObserver(Entity* entityObserver, int& position) {
  if (!QV_CHECK(entityObserver != this, "pEntityObserver != this")) return;
  {
    const SubscriptionLock lock;
    subscribedObservers();
  }
  void* const p = entityObserver ? entityObserver->queryInterface(IEntityObserver::interfaceId()) : nullptr;
  if (!p) return;
  const bool isInside = position >= 0 && static_cast<unsigned int>(position) < m_pSubscribedObservers->observers();
  if (isInside && m_pSubscribedObservers->observer(static_cast<unsigned int>(position))) position = -1;
  m_pSubscribedObservers->add(static_cast<IEntityObserver*>(p), position);
}

bool Entity::hasEntityObserver(IEntityObserver* observer) const {
  return m_pSubscribedObservers && m_pSubscribedObservers->contains(observer);
}

void Entity::entityObservers(std::vector<IEntityObserver*>& observers) const {
  observers.clear();
  if (m_pSubscribedObservers) m_pSubscribedObservers->collectObservers(observers);
}

bool Entity::isObserving(const Entity* subject) const { return m_pSubjects && m_pSubjects->isObserving(subject); }
bool Entity::isHasEntitySubjects() const { return m_pSubjects && !m_pSubjects->isEmpty(); }
}
