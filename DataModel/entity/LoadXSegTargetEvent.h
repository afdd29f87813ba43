#pragma once
// Asks whoever can load the target of a cross-segment reference to do so. The application fires and receives it.
#include "Platform/Events/Event.h"
#include "Platform/Streams/Streams.h"

namespace Qv {
class Entity;
class Segment;

class LoadXSegTargetEvent : public Event {
public:
  LoadXSegTargetEvent(Segment* pSegment, uint64 entityId);
  ~LoadXSegTargetEvent() override;
  LoadXSegTargetEvent(const LoadXSegTargetEvent&) = default;
  LoadXSegTargetEvent& operator=(const LoadXSegTargetEvent&) = default;

  // Null until a receiver has loaded the target. The answer is lost when the event is delivered later, as a copy.
  Entity* entity() const { return m_pEntity; }
  void entity(Entity* pEntity) { m_pEntity = pEntity; }
  Segment* segment() const { return m_pSegment; }
  void segment(Segment* pSegment) { m_pSegment = pSegment; }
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
  void subscribe(LoadXSegTargetEventSite* pSite) { EventSource::subscribe(pSite, nullptr, true); }
  void unsubscribe(LoadXSegTargetEventSite* pSite) { EventSource::unsubscribe(pSite, nullptr); }
  void fireLoadXSegTarget(LoadXSegTargetEvent* pEvent);

protected:
  LoadXSegTargetEventSource() : EventSource("LoadXSegTargetEventSource", false) {}
  ~LoadXSegTargetEventSource() override;
};
}
