#include "DataModel/entity/EntityEvents.h"

#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"

#include <functional>

namespace Qv {
EntityEvent::EntityEvent(const Entity* pEntity, DataChange::ETransact transact)
    : Event(eNone, false), m_transact(transact), m_pEntity(pEntity) {}
EntityEvent::~EntityEvent() = default;
bool EntityEvent::concerns(const void* object) const {
  return m_pEntity && SegmentImpl::isOrLiesIn(m_pEntity->segment(), object);
}

EntityChangeEvent::EntityChangeEvent(const StrongRef<Entity>& entity, DataChange::ETransact transact,
                                     const DataChange::EChangeType& type, DataChange* pDetails)
    : EntityEvent(entity.target(), transact), m_type(type), m_pDetails(pDetails) {}

EntityChangeEvent::EntityChangeEvent(const EntityChangeEvent& other)
    : EntityEvent(other),
      m_type(other.m_type),
      m_pDetails(other.m_pDetails ? other.m_pDetails->clone() : nullptr),
      m_bOwnsDetails(m_pDetails) {}

EntityChangeEvent& EntityChangeEvent::operator=(const EntityChangeEvent& other) {
  if (this == &other) return *this;
  EntityEvent::operator=(other);
  m_type = other.m_type;
  if (m_bOwnsDetails) delete m_pDetails;
  m_pDetails = other.m_pDetails ? other.m_pDetails->clone() : nullptr;
  m_bOwnsDetails = m_pDetails;
  return *this;
}

EntityChangeEvent::~EntityChangeEvent() {
  if (m_bOwnsDetails) delete m_pDetails;
}

EntityEventSite::~EntityEventSite() = default;
void EntityEventSite::postCreate(EntityEvent*) {}
void EntityEventSite::preDelete(EntityEvent*) {}
void EntityEventSite::preChange(EntityChangeEvent*) {}
void EntityEventSite::postChange(EntityChangeEvent*) {}

// ---- filters ----

QV_IMPLEMENT_INTERFACE(MetaTypeFilter, "Qv::MetaTypeFilter", EventFilter)
MetaTypeFilter* MetaTypeFilter::make(MetaType* pMetaType) { return new MetaTypeFilter(pMetaType); }
MetaTypeFilter::~MetaTypeFilter() = default;

int MetaTypeFilter::onCompare(EventFilter* pOther) {
  const std::less<const void*> less;
  const auto* const pSame = dynamic_cast<const MetaTypeFilter*>(pOther);
  if (!pSame) return less(pOther->getInterfaceId(), getInterfaceId()) ? 1 : -1;
  return pSame->m_pMetaType == m_pMetaType ? 0 : less(pSame->m_pMetaType, m_pMetaType) ? 1 : -1;
}

bool MetaTypeFilter::onPasses(Event* pEvent) {
  return MetaType::isBaseOrSame(m_pMetaType, static_cast<EntityEvent*>(pEvent)->entity()->metaType());
}

// ---- the source ----

EntityEventSource::EntityEventSource() : EventSource("EntityEventSource", /*immediateFiringOnNonUIThread*/ true) {}
void EntityEventSource::subscribe(EntityEventSite* pSite, MetaTypeFilter* pFilter) {
  EventSource::subscribe(pSite, pFilter, true);
}
void EntityEventSource::unsubscribe(EntityEventSite* pSite, MetaTypeFilter* pFilter) {
  EventSource::unsubscribe(pSite, pFilter);
}

void EntityEventSource::firePostCreate(EntityEvent* pEvent) {
  pEvent->timing(Event::eAfter);
  fireToSites(*this, &EntityEventSite::postCreate, pEvent);
}
void EntityEventSource::firePreDelete(EntityEvent* pEvent) {
  pEvent->timing(Event::eBefore);
  fireToSites(*this, &EntityEventSite::preDelete, pEvent);
}
void EntityEventSource::firePreChange(EntityChangeEvent* pEvent) {
  pEvent->timing(Event::eBefore);
  fireToSites(*this, &EntityEventSite::preChange, pEvent);
}
void EntityEventSource::firePostChange(EntityChangeEvent* pEvent) {
  pEvent->timing(Event::eAfter);
  fireToSites(*this, &EntityEventSite::postChange, pEvent);
}
}
