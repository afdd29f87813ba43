/*
 * Broadcasts the loading and closing of segments to subscribed sites. The loader and the asset
 * call a fire method of the single source, which hands fireToSites the matching handler to call on
 * the sites. The handlers are empty here, so a receiver overrides only those it wants.
 */
#include "DataModel/Segment/SegmentEvents.h"

#include "DataModel/Segment/Impl/SegmentImpl.h"

namespace Qv {
SegmentEvent::SegmentEvent(Segment* segment, ETiming timing) : Event(timing, false), m_pSegment(segment) {}
SegmentEvent::~SegmentEvent() = default;
bool SegmentEvent::concerns(const void* object) const { return SegmentImpl::isOrLiesIn(m_pSegment, object); }

SegmentEventSite::~SegmentEventSite() = default;
void SegmentEventSite::segmentClosing(SegmentEvent*) {}
void SegmentEventSite::preSegmentLoad(SegmentEvent*) {}
void SegmentEventSite::postSegmentLoad(SegmentEvent*) {}
void SegmentEventSite::entitiesReadFromStream(SegmentEvent*) {}

SegmentEventSource::SegmentEventSource() : EventSource("SegmentEventSource", false) {}
SegmentEventSource* SegmentEventSource::get() {
  // Constructed on the first call of get(), and shared by all callers from then on.
  static SegmentEventSource source;
  return &source;
}
// The null stands for all segments; unsubscribe passes the same null.
void SegmentEventSource::subscribe(SegmentEventSite* site) { EventSource::subscribe(site, nullptr, true); }
void SegmentEventSource::unsubscribe(SegmentEventSite* site) { EventSource::unsubscribe(site, nullptr); }

void SegmentEventSource::fireSegmentClosing(SegmentEvent* event) {
  // The handlers are protected, and naming one here works only because SegmentEventSite declares
  // this class a friend.
  fireToSites(*this, &SegmentEventSite::segmentClosing, event);
}
void SegmentEventSource::firePreSegmentLoad(SegmentEvent* event) {
  fireToSites(*this, &SegmentEventSite::preSegmentLoad, event);
}
void SegmentEventSource::firePostSegmentLoad(SegmentEvent* event) {
  fireToSites(*this, &SegmentEventSite::postSegmentLoad, event);
}
void SegmentEventSource::fireEntitiesReadFromStream(SegmentEvent* event) {
  fireToSites(*this, &SegmentEventSite::entitiesReadFromStream, event);
}
}
