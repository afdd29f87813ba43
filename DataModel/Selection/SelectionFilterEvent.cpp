#include "DataModel/Selection/SelectionFilterEvent.h"

namespace Qv {
SelectionFilterEventSource* SelectionFilterEventSource::get() {
  static auto* const source = new SelectionFilterEventSource;
  return source;
}

void SelectionFilterEventSource::subscribe(SelectionFilterEventSite* site, SelectionFilter* filter) {
  EventSource::subscribe(site, ObjectEventFilter::make(filter));
}

void SelectionFilterEventSource::unsubscribe(SelectionFilterEventSite* site, SelectionFilter* filter) {
  EventSource::unsubscribe(site, ObjectEventFilter::make(filter));
}

void SelectionFilterEventSource::fireSelectionFilterEvent(SelectionFilterEvent* event) {
  fireToSites(*this, &SelectionFilterEventSite::selectionFilterEvent, event);
}
}
