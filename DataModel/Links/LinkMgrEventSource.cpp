/*
 * Passes an event to fireToSites, together with the method of LinkMgrEventSite that receives it,
 * for the one shared source.
 */
#include "DataModel/Links/LinkMgrEventSource.h"

namespace Qv {
LinkMgrEventSource* LinkMgrEventSource::get() {
  static LinkMgrEventSource source;
  return &source;
}

void LinkMgrEventSource::fireLinkNameChanged(LinkMgrEvent* event) {
  fireToSites(*this, &LinkMgrEventSite::linkNameChanged, event);
}

void LinkMgrEventSource::fireLinkWhereUsed(LinkMgrEvent* event) {
  fireToSites(*this, &LinkMgrEventSite::linkWhereUsed, event);
}
}
