#pragma once
// Tells when the data of segments is about to be loaded, has been loaded, and when a segment is about to close.
#include "Platform/Events/Event.h"

namespace Qv {
class Segment;

class SegmentEvent : public Event {
public:
  SegmentEvent(Segment* segment, ETiming timing);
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
  virtual void segmentClosing(SegmentEvent* event);
  virtual void preSegmentLoad(SegmentEvent* event);
  virtual void postSegmentLoad(SegmentEvent* event);
  virtual void entitiesReadFromStream(SegmentEvent* event);
  SegmentEventSite() = default;

public:
  SegmentEventSite(const SegmentEventSite&) = default;
  SegmentEventSite& operator=(const SegmentEventSite&) = default;
};

class SegmentEventSource : public EventSource {
public:
  static SegmentEventSource& get();
  void subscribe(SegmentEventSite* site);
  void unsubscribe(SegmentEventSite* site);

protected:
  friend class AssetImpl;  // closes segments
  friend class SegmentDataLoader;
  void fireSegmentClosing(SegmentEvent* event);
  void firePreSegmentLoad(SegmentEvent* event);
  void firePostSegmentLoad(SegmentEvent* event);
  void fireEntitiesReadFromStream(SegmentEvent* event);
  SegmentEventSource();
};
}
