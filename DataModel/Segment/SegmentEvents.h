#pragma once
// Tells when the data of segments is about to be loaded, has been loaded, and when a segment is about to close.
#include "Platform/Events/Event.h"

namespace Qv {
class Segment;

class SegmentEvent : public Event {
public:
  SegmentEvent(Segment* pSegment, ETiming timing);
  ~SegmentEvent() override;
  SegmentEvent(const SegmentEvent&) = default;
  SegmentEvent& operator=(const SegmentEvent&) = default;
  bool concerns(const void* object) const override;
  Segment* segment() const { return m_pSegment; }

private:
  Segment* m_pSegment;
};

class SegmentEventSite : public EventSite {
public:
  ~SegmentEventSite() override;

protected:
  friend class SegmentEventSource;
  virtual void segmentClosing(SegmentEvent* pEvent);
  virtual void preSegmentLoad(SegmentEvent* pEvent);
  virtual void postSegmentLoad(SegmentEvent* pEvent);
  virtual void entitiesReadFromStream(SegmentEvent* pEvent);
  SegmentEventSite() = default;

public:
  SegmentEventSite(const SegmentEventSite&) = default;
  SegmentEventSite& operator=(const SegmentEventSite&) = default;
};

class SegmentEventSource : public EventSource {
public:
  static SegmentEventSource& get();
  void subscribe(SegmentEventSite* pSite);
  void unsubscribe(SegmentEventSite* pSite);

protected:
  friend class AssetImpl;  // closes segments
  friend class SegmentDataLoader;
  void fireSegmentClosing(SegmentEvent* pEvent);
  void firePreSegmentLoad(SegmentEvent* pEvent);
  void firePostSegmentLoad(SegmentEvent* pEvent);
  void fireEntitiesReadFromStream(SegmentEvent* pEvent);
  SegmentEventSource();
};
}
