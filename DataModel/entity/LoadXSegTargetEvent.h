#pragma once
// Asks the receivers to load the target of a cross-segment reference. The application fires and receives this event.
#include "Platform/Events/Event.h"
#include "Platform/Streams/Streams.h"

namespace Qv {
class Entity;
class Segment;

class LoadXSegTargetEvent : public Event {
public:
  LoadXSegTargetEvent(Segment* segment, uint64 entityId);
  ~LoadXSegTargetEvent() override;
  LoadXSegTargetEvent(const LoadXSegTargetEvent&) = default;
  LoadXSegTargetEvent& operator=(const LoadXSegTargetEvent&) = default;

  // Null until a receiver has loaded the target. If the event is delivered later, the receiver gets a copy, and the
  // answer is lost.
  Entity* entity() const { return m_pEntity; }
  void entity(Entity* current) { m_pEntity = current; }
  Segment* segment() const { return m_pSegment; }
  void segment(Segment* segment) { m_pSegment = segment; }
  uint64 entityId() const { return m_entityId; }
  void entityId(uint64 id) { m_entityId = id; }

private:
  Entity* m_pEntity = nullptr;
  Segment* m_pSegment;
  uint64 m_entityId;
};

class LoadXSegTargetEventSite : public EventSite {
protected:
  LoadXSegTargetEventSite() = default;
  ~LoadXSegTargetEventSite() override;

public:
  LoadXSegTargetEventSite(const LoadXSegTargetEventSite&) = default;
  LoadXSegTargetEventSite& operator=(const LoadXSegTargetEventSite&) = default;
  virtual void onLoadXSegTarget(LoadXSegTargetEvent*) {}
};

class LoadXSegTargetEventSource : public EventSource {
public:
  static LoadXSegTargetEventSource* get();
  void subscribe(LoadXSegTargetEventSite* site) { EventSource::subscribe(site, nullptr, true); }
  void unsubscribe(LoadXSegTargetEventSite* site) { EventSource::unsubscribe(site, nullptr); }
  void fireLoadXSegTarget(LoadXSegTargetEvent* event);

protected:
  LoadXSegTargetEventSource() : EventSource("LoadXSegTargetEventSource", false) {}
  ~LoadXSegTargetEventSource() override;
};
}
