/*
 * Carries news about entities from a source to its subscribed sites. Each fire method of the
 * source sets the timing of the event and then has the matching site method called. A site may
 * subscribe with a filter that lets through only certain meta types. A new change event borrows
 * its details, while a copy owns a clone of them and can be kept longer.
 */
#include "DataModel/entity/EntityEvents.h"

#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/entity/Entity.h"
#include "DataModel/entity/EntityMetaType.h"

#include <functional>

namespace Qv {
EntityEvent::EntityEvent(const Entity* entity, DataChange::ETransact transact)
    : Event(eNone, false), m_transact(transact), m_pEntity(entity) {}
EntityEvent::~EntityEvent() = default;
// An event without an entity concerns nothing. Otherwise the segment of the entity decides.
bool EntityEvent::concerns(const void* object) const {
  return m_pEntity && SegmentImpl::isOrLiesIn(m_pEntity->segment(), object);
}

EntityChangeEvent::EntityChangeEvent(const StrongRef<Entity>& entity, DataChange::ETransact transact,
                                     const DataChange::EChangeType& type, DataChange* details)
    : EntityEvent(entity.target(), transact), m_type(type), m_pDetails(details) {}

EntityChangeEvent::EntityChangeEvent(const EntityChangeEvent& other)
    : EntityEvent(other),
      m_type(other.m_type),
      m_pDetails(other.m_pDetails ? other.m_pDetails->clone() : nullptr),
      m_bOwnsDetails(m_pDetails) {}

EntityChangeEvent& EntityChangeEvent::operator=(const EntityChangeEvent& other) {
  // Without this test, a self-assignment could delete the very details that it then clones.
  if (this == &other) return *this;
  EntityEvent::operator=(other);
  m_type = other.m_type;
  // Borrowed details belong to someone else and must not be deleted here.
  if (m_bOwnsDetails) delete m_pDetails;
  m_pDetails = other.m_pDetails ? other.m_pDetails->clone() : nullptr;
  m_bOwnsDetails = m_pDetails;
  return *this;
}

EntityChangeEvent::~EntityChangeEvent() {
  if (m_bOwnsDetails) delete m_pDetails;
}

EntityEventSite::~EntityEventSite() = default;
// The defaults do nothing, so a site overrides only what it needs.
void EntityEventSite::postCreate(EntityEvent*) {}
void EntityEventSite::preDelete(EntityEvent*) {}
void EntityEventSite::preChange(EntityChangeEvent*) {}
void EntityEventSite::postChange(EntityChangeEvent*) {}

// ---- filters ----

QV_IMPLEMENT_INTERFACE(MetaTypeFilter, "Qv::MetaTypeFilter", EventFilter)
MetaTypeFilter* MetaTypeFilter::make(MetaType* metaType) { return new MetaTypeFilter(metaType); }
MetaTypeFilter::~MetaTypeFilter() = default;

int MetaTypeFilter::onCompare(EventFilter* other) {
  // The built-in < gives no reliable order for unrelated pointers, but std::less does.
  const std::less<const void*> less;
  const auto* const same = dynamic_cast<const MetaTypeFilter*>(other);
  // Filters of other classes are ordered by their interface id, so mixed filters can be compared
  // too. Two filters for the same meta type give 0.
  if (!same) return less(other->getInterfaceId(), getInterfaceId()) ? 1 : -1;
  return same->m_pMetaType == m_pMetaType ? 0 : less(same->m_pMetaType, m_pMetaType) ? 1 : -1;
}

bool MetaTypeFilter::onPasses(Event* event) {
  // Lets through the meta type of the filter and those derived from it. The cast requires that
  // only entity events with an entity arrive here.
  return MetaType::isBaseOrSame(m_pMetaType, static_cast<EntityEvent*>(event)->entity()->metaType());
}

// ---- the source ----

EntityEventSource::EntityEventSource() : EventSource("EntityEventSource", /*immediateFiringOnNonUIThread*/ true) {}
void EntityEventSource::subscribe(EntityEventSite* site, MetaTypeFilter* filter) {
  EventSource::subscribe(site, filter, true);
}
void EntityEventSource::unsubscribe(EntityEventSite* site, MetaTypeFilter* filter) {
  EventSource::unsubscribe(site, filter);
}

void EntityEventSource::firePostCreate(EntityEvent* event) {
  // The timing is set before firing, so that receivers can already read it.
  event->timing(Event::eAfter);
  fireToSites(*this, &EntityEventSite::postCreate, event);
}
void EntityEventSource::firePreDelete(EntityEvent* event) {
  event->timing(Event::eBefore);
  fireToSites(*this, &EntityEventSite::preDelete, event);
}
void EntityEventSource::firePreChange(EntityChangeEvent* event) {
  event->timing(Event::eBefore);
  fireToSites(*this, &EntityEventSite::preChange, event);
}
void EntityEventSource::firePostChange(EntityChangeEvent* event) {
  event->timing(Event::eAfter);
  fireToSites(*this, &EntityEventSite::postChange, event);
}
}
