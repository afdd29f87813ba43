/*
 * Passes a ready graph's event to the sites through a single source, made at the first call of
 * get.
 */
#include "DataModel/RelationshipGraph/RelationshipGraphEventSource.h"

namespace Qv {
RelationshipGraphEventSource* RelationshipGraphEventSource::get() {
  static RelationshipGraphEventSource source;
  return &source;
}

void RelationshipGraphEventSource::fireRelationshipGraphReadyEvent(RelationshipGraphEvent* event) {
  fireToSites(*this, &RelationshipGraphEventSite::onRelationshipGraphReady, event);
}
}
