// Who observes an entity, and whom it observes.
#include "DataModel/AutoSave/AutoSaveGate.h"
#include "DataModel/MemberSet/ScopedLock.h"
#include "DataModel/Segment/Segment.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/GlobalEntityObserver.h"
#include "DataModel/entity/IEntityObserver.h"
#include "DataModel/entity/Impl/EntityObservers.h"
#include "DataModel/entity/Impl/EntitySubjects.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"

namespace Qv {
namespace {
// Serialises the making of the records on both sides of a subscription.
LockWord& subscriptionLock() {
  static auto& lock = *new LockWord;
  return lock;
}
struct SubscriptionLock : ScopedLock {
  SubscriptionLock() : ScopedLock(subscriptionLock(), eWriter, 0, 0) {}
};

// An observer is stored with its subjects and its place in their lists, so a backup reads both sides.
void passGateOfSubject(const Entity* subject) {
  if (AutoSaveGate::isAnythingLent() && subject->asset()) AutoSaveGate::pass(subject->segment()->document());
}

Entity* asEntity(const IEntityObserver* pObserver) {
  return pObserver ? static_cast<Entity*>(pObserver->queryInterface(Entity::interfaceId())) : nullptr;
}
INonTxdEntityObserver* asOtherObserver(const IEntityObserver* pObserver) {
  return static_cast<INonTxdEntityObserver*>(pObserver->queryInterface(INonTxdEntityObserver::interfaceId()));
}
}

EntityObservers* Entity::subscribedObservers() {
  if (!m_pSubscribedObservers) m_pSubscribedObservers = new EntityObservers;
  return m_pSubscribedObservers;
}

void Entity::subscribe(IEntityObserver* pEntityObserver, int position) {
  Entity* const pObserver = asEntity(pEntityObserver);
  if (!QV_CHECK(pEntityObserver) || !QV_CHECK(pObserver != this)) return;
  passGateOfSubject(this);
  if (pObserver) pObserver->beforeChange();
  if (pEntityObserver->isTransactedObserver() && isTransacting() && !isDoingUndoRedoOrAbort())
    transactChange(DataChange::eNone);
  {
    const SubscriptionLock lock;
    subscribedObservers();
  }
  m_pSubscribedObservers->add(pEntityObserver, position);
  bool isFirstSubject = false;
  if (pObserver) {
    const SubscriptionLock lock;
    if (!pObserver->m_pSubjects) pObserver->m_pSubjects = new EntitySubjects(pObserver);
    pObserver->m_pSubjects->add(this, position);
    isFirstSubject = pObserver->m_pSubjects->size() == 1;
  } else if (INonTxdEntityObserver* const pOther = asOtherObserver(pEntityObserver)) {
    QV_CHECK(false == pEntityObserver->isTransactedObserver());
    const SubscriptionLock lock;
    if (!pOther->m_pSubjects) pOther->m_pSubjects = new NonEntitySubjects_Debug(pOther);
    pOther->m_pSubjects->subscribe(this);
    isFirstSubject = pOther->m_pSubjects->size() == 1;
  } else {
    QV_ALERT(formatText(std::wstring(L"Class %1%, which is NOT derived from Entity, needs to implement "
                                     L"INonTxdEntityObserver."),
                        IEntityObserver::interfaceId()->name()));
  }
  if (isFirstSubject) GlobalEntityObserver::observeIfEnabled(this);
}

void Entity::unsubscribe(IEntityObserver* pEntityObserver) {
  if (!pEntityObserver) return;
  passGateOfSubject(this);
  if (const Entity* const pObserver = asEntity(pEntityObserver)) {
    pObserver->beforeChange();
    const SubscriptionLock lock;
    if (pObserver->m_pSubjects) pObserver->m_pSubjects->remove(this);
  } else if (const INonTxdEntityObserver* const pOther = asOtherObserver(pEntityObserver)) {
    if (pOther->m_pSubjects) pOther->m_pSubjects->unsubscribe(this);
  }
  if (!m_pSubscribedObservers) return;
  if (pEntityObserver->isTransactedObserver() && isTransacting() && !isDoingUndoRedoOrAbort())
    transactChange(DataChange::eNone);
  m_pSubscribedObservers->remove(pEntityObserver);
}

// For subject records that are pasted: the observer has its record already.
void Entity::addSubscribedObserver(Entity* pEntityObserver, int& position) {
  if (!QV_CHECK(pEntityObserver != this)) return;
  {
    const SubscriptionLock lock;
    subscribedObservers();
  }
  void* const p = pEntityObserver ? pEntityObserver->queryInterface(IEntityObserver::interfaceId()) : nullptr;
  if (!p) return;
  const bool isInside = position >= 0 && static_cast<unsigned int>(position) < m_pSubscribedObservers->observers();
  if (isInside && m_pSubscribedObservers->observer(static_cast<unsigned int>(position))) position = -1;
  m_pSubscribedObservers->add(static_cast<IEntityObserver*>(p), position);
}

bool Entity::hasEntityObserver(IEntityObserver* pObserver) const {
  return m_pSubscribedObservers && m_pSubscribedObservers->contains(pObserver);
}

void Entity::entityObservers(std::vector<IEntityObserver*>& observers) const {
  observers.clear();
  if (m_pSubscribedObservers) m_pSubscribedObservers->collectObservers(observers);
}

bool Entity::isObserving(const Entity* pSubject) const { return m_pSubjects && m_pSubjects->isObserving(pSubject); }
bool Entity::isHasEntitySubjects() const { return m_pSubjects && !m_pSubjects->isEmpty(); }
}
