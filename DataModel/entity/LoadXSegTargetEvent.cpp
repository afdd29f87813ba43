/*
 * Delivers a request for a reference target through one shared source to the subscribed sites. The
 * caller passes the event by pointer and can look in it for the answer after firing.
 */
#include "DataModel/entity/LoadXSegTargetEvent.h"

namespace Qv {
LoadXSegTargetEvent::LoadXSegTargetEvent(Segment* segment, uint64 entityId)
    : Event(eNone, false), m_pSegment(segment), m_entityId(entityId) {}
LoadXSegTargetEvent::~LoadXSegTargetEvent() = default;
LoadXSegTargetEventSite::~LoadXSegTargetEventSite() = default;
LoadXSegTargetEventSource::~LoadXSegTargetEventSource() = default;

LoadXSegTargetEventSource* LoadXSegTargetEventSource::get() {
  static LoadXSegTargetEventSource source;
  return &source;
}

void LoadXSegTargetEventSource::fireLoadXSegTarget(LoadXSegTargetEvent* event) {
  fireToSites(*this, &LoadXSegTargetEventSite::onLoadXSegTarget, event);
}
}
