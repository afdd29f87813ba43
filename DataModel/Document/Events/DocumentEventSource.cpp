/*
 * Creates the single event source on first use and generates its fire operations from the event
 * list, each passing the event to one handler of the sites.
 */
#include "DataModel/Document/Events/DocumentEventSource.h"

namespace Qv {
DocumentEventSite::~DocumentEventSite() = default;

DocumentEventSource::DocumentEventSource() : EventSource("DocumentEventSource", false) {}

DocumentEventSource* DocumentEventSource::get() {
  static DocumentEventSource source;
  return &source;
}

#define QV_FIRE(handler, E, fire) \
  void DocumentEventSource::fire(E* event) { fireToSites(*this, &DocumentEventSite::handler, event); }
// QV_NEVER expands to nothing, so an event listed with Y gets a handler but no fire operation.
QV_DOCUMENT_EVENTS(QV_FIRE, QV_NEVER)
}
