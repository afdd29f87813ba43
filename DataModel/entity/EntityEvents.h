#pragma once
// Events about the creation, change and deletion of all entities in a segment. They are delivered at once, on the
// thread that changes the entity.
#include "DataModel/Refs/StrongRef.h"
#include "Platform/Events/Event.h"
#include "Platform/Objects/DataChange.h"

namespace Qv {
class Entity;
class MetaType;
class Segment;

class EntityEvent : public Event {
public:
  EntityEvent(const Entity* entity, DataChange::ETransact transact);
  ~EntityEvent() override;
  EntityEvent(const EntityEvent&) = default;
  EntityEvent& operator=(const EntityEvent&) = default;
  bool concerns(const void* object) const override;
  DataChange::ETransact transact() const { return m_transact; }
  const Entity* entity() const { return m_pEntity; }  // the event doesn't keep the entity alive

private:
  DataChange::ETransact m_transact;
  const Entity* m_pEntity;
};

class EntityChangeEvent : public EntityEvent {
public:
  EntityChangeEvent(const StrongRef<Entity>& entity, DataChange::ETransact transact,
                    const DataChange::EChangeType& type, DataChange* details);
  EntityChangeEvent(const EntityChangeEvent& other);  // the copy gets its own copy of the details
  EntityChangeEvent& operator=(const EntityChangeEvent& other);
  ~EntityChangeEvent() override;
  DataChange::EChangeType type() const { return m_type; }
  DataChange* details() const { return m_pDetails; }  // May be null. The details live as long as the event.

private:
  DataChange::EChangeType m_type;
  DataChange* m_pDetails;
  bool m_bOwnsDetails = false;
};

// A receiver can stop a change by throwing from preChange. The other three events only inform. preDelete is also fired
// for each entity when its asset closes. Its receiver must not keep a strong reference to the entity. postCreate isn't
// fired for the clones of a paste. The caller of the paste has to inform the views.
class EntityEventSite : public EventSite {
public:
  ~EntityEventSite() override;

protected:
  friend class EntityEventSource;
  virtual void postCreate(EntityEvent* event);
  virtual void preDelete(EntityEvent* event);
  virtual void preChange(EntityChangeEvent* event);
  virtual void postChange(EntityChangeEvent* event);
  EntityEventSite() = default;

public:
  EntityEventSite(const EntityEventSite&) = default;
  EntityEventSite& operator=(const EntityEventSite&) = default;
};

// Passes only events about entities of one class and its derived classes. To unsubscribe, any filter for the same class
// can be used.
class MetaTypeFilter : public EventFilter {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  static MetaTypeFilter* make(MetaType* metaType);

protected:
  explicit MetaTypeFilter(MetaType* metaType) : m_pMetaType(metaType) {}
  ~MetaTypeFilter() override;
  int onCompare(EventFilter* other) override;
  bool onPasses(Event* event) override;

private:
  MetaType* const m_pMetaType;
};

// Each segment has one such source. Its entities make events only while somebody is subscribed.
class EntityEventSource : public EventSource {
public:
  EntityEventSource();
  Segment* segment() const { return m_pSegment; }
  void segment(Segment* segment) { m_pSegment = segment; }
  // Without a filter, the site gets the events of all entities.
  void subscribe(EntityEventSite* site, MetaTypeFilter* filter = nullptr);
  void unsubscribe(EntityEventSite* site, MetaTypeFilter* filter = nullptr);

  void firePostCreate(EntityEvent* event);
  void firePreDelete(EntityEvent* event);
  void firePreChange(EntityChangeEvent* event);
  void firePostChange(EntityChangeEvent* event);

private:
  Segment* m_pSegment = nullptr;
};
}
