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

// A load fires each of its events for all segments before its next step begins. A receiver that throws makes the load
// fail, which leaves its segments empty; during a close the exception becomes an alert. A receiver cannot close the
// segment, its asset or its document.
class SegmentEventSite : public EventSite {
public:
  ~SegmentEventSite() override;

protected:
  friend class SegmentEventSource;
  // The asset is closing, and all its segments still have their entities. Receivers have to release their strong
  // references now. When a single segment is closed with Segment::close, this event is not fired.
  virtual void segmentClosing(SegmentEvent* event);
  // Comes on the loading thread, before any entity is read. Transient and new segments are never loaded.
  virtual void preSegmentLoad(SegmentEvent* event);
  // Comes on the loading thread, after the entities' hooks and the segment's migrators, but before those of the asset.
  virtual void postSegmentLoad(SegmentEvent* event);
  // Comes between the two above: all entities are read, but their hooks have not run. When the load runs on another
  // thread, it reaches the UI thread later, with the delayed events.
  virtual void entitiesReadFromStream(SegmentEvent* event);
  SegmentEventSite() = default;

public:
  SegmentEventSite(const SegmentEventSite&) = default;
  SegmentEventSite& operator=(const SegmentEventSite&) = default;
};

class SegmentEventSource : public EventSource {
public:
  static SegmentEventSource* get();
  void subscribe(SegmentEventSite* site);  // for all segments; the caller keeps the site, and unsubscribes it in time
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
