#pragma once
// The life of all entities of a segment as events, delivered at once on the thread that changes them.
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
  const Entity* entity() const { return m_pEntity; }  // the event does not keep it alive

private:
  DataChange::ETransact m_transact;
  const Entity* m_pEntity;
};

class EntityChangeEvent : public EntityEvent {
public:
  EntityChangeEvent(const StrongRef<Entity>& entity, DataChange::ETransact transact,
                    const DataChange::EChangeType& type, DataChange* details);
  EntityChangeEvent(const EntityChangeEvent& other);  // a copy owns a copy of the details
  EntityChangeEvent& operator=(const EntityChangeEvent& other);
  ~EntityChangeEvent() override;
  DataChange::EChangeType type() const { return m_type; }
  DataChange* details() const { return m_pDetails; }  // may be null; it lives as long as the event

private:
  DataChange::EChangeType m_type;
  DataChange* m_pDetails;
  bool m_bOwnsDetails = false;
};

// A receiver stops a change by throwing from preChange. The other three tell of what can't be stopped any more. A
// receiver of preDelete must not keep a strong reference to the entity. A paste doesn't announce its clones with
// postCreate: its caller tells the views of them.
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

// Lets only entities of one class pass, and of those derived from it. To unsubscribe, any filter for the same class
// will do.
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

// Each segment has one source. Its entities build their events only while somebody is subscribed.
class EntityEventSource : public EventSource {
public:
  EntityEventSource();
  Segment* segment() const { return m_pSegment; }
  void segment(Segment* segment) { m_pSegment = segment; }
  void subscribe(EntityEventSite* site, MetaTypeFilter* filter = nullptr);  // without a filter: all entities
  void unsubscribe(EntityEventSite* site, MetaTypeFilter* filter = nullptr);

  void firePostCreate(EntityEvent* event);
  void firePreDelete(EntityEvent* event);
  void firePreChange(EntityChangeEvent* event);
  void firePostChange(EntityChangeEvent* event);

private:
  Segment* m_pSegment = nullptr;
};
}
