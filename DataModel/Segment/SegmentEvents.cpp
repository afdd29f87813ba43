#include "DataModel/Segment/SegmentEvents.h"

#include "DataModel/Segment/Impl/SegmentImpl.h"

namespace Qv {
SegmentEvent::SegmentEvent(Segment* pSegment, ETiming timing) : Event(timing, false), m_pSegment(pSegment) {}
SegmentEvent::~SegmentEvent() = default;
bool SegmentEvent::concerns(const void* object) const { return SegmentImpl::isOrLiesIn(m_pSegment, object); }

SegmentEventSite::~SegmentEventSite() = default;
void SegmentEventSite::segmentClosing(SegmentEvent*) {}
void SegmentEventSite::preSegmentLoad(SegmentEvent*) {}
void SegmentEventSite::postSegmentLoad(SegmentEvent*) {}
void SegmentEventSite::entitiesReadFromStream(SegmentEvent*) {}

SegmentEventSource::SegmentEventSource() : EventSource("SegmentEventSource", false) {}
SegmentEventSource& SegmentEventSource::get() {
  static SegmentEventSource source;
  return source;
}
void SegmentEventSource::subscribe(SegmentEventSite* pSite) { EventSource::subscribe(pSite, nullptr, true); }
void SegmentEventSource::unsubscribe(SegmentEventSite* pSite) { EventSource::unsubscribe(pSite, nullptr); }

void SegmentEventSource::fireSegmentClosing(SegmentEvent* pEvent) {
  fireToSites(*this, &SegmentEventSite::segmentClosing, pEvent);
}
void SegmentEventSource::firePreSegmentLoad(SegmentEvent* pEvent) {
  fireToSites(*this, &SegmentEventSite::preSegmentLoad, pEvent);
}
void SegmentEventSource::firePostSegmentLoad(SegmentEvent* pEvent) {
  fireToSites(*this, &SegmentEventSite::postSegmentLoad, pEvent);
}
void SegmentEventSource::fireEntitiesReadFromStream(SegmentEvent* pEvent) {
  fireToSites(*this, &SegmentEventSite::entitiesReadFromStream, pEvent);
}
}
