#include "DataModel/entity/LoadXSegTargetEvent.h"

namespace Qv {
LoadXSegTargetEvent::LoadXSegTargetEvent(Segment* pSegment, uint64 entityId)
    : Event(eNone, false), m_pSegment(pSegment), m_entityId(entityId) {}
LoadXSegTargetEvent::~LoadXSegTargetEvent() = default;
LoadXSegTargetEventSite::~LoadXSegTargetEventSite() = default;
LoadXSegTargetEventSource::~LoadXSegTargetEventSource() = default;

LoadXSegTargetEventSource* LoadXSegTargetEventSource::get() {
  static LoadXSegTargetEventSource source;
  return &source;
}

void LoadXSegTargetEventSource::fireLoadXSegTarget(LoadXSegTargetEvent* pEvent) {
  fireToSites(*this, &LoadXSegTargetEventSite::onLoadXSegTarget, pEvent);
}
}
