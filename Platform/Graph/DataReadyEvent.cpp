/*
 * Passes data-ready events to subscribed sites through one shared source that is made at first use
 * and not deleted.
 */
#include "Platform/Graph/DataReadyEvent.h"

namespace Qv {
DataReadyEventSite::~DataReadyEventSite() = default;
// The handlers do nothing by default, so a site supplies just those it needs.
void DataReadyEventSite::dataReadyNotificationReceived(DataReadyEvent*) {}
void DataReadyEventSite::postdataReadyNotificationReceived(DataReadyEvent*) {}
void DataReadyEventSite::dataReadyNotificationReceivedUI(DataReadyEvent*) {}
void DataReadyEventSite::libraryFilteredDataReadyReceived(DataReadyEvent*) {}

DataReadyEventSource::DataReadyEventSource() : EventSource("DataReadyEventSource", false) {}
DataReadyEventSource* DataReadyEventSource::get() {
  static auto* const source = new DataReadyEventSource;
  return source;
}
void DataReadyEventSource::subscribe(DataReadyEventSite* site) { EventSource::subscribe(site, nullptr); }
void DataReadyEventSource::unsubscribe(DataReadyEventSite* site) { EventSource::unsubscribe(site, nullptr); }
// Calls dataReadyNotificationReceived and none of the other three handlers. The caller keeps
// ownership of the event.
void DataReadyEventSource::fireDataReady(DataReadyEvent* event) {
  fireToSites(*this, &DataReadyEventSite::dataReadyNotificationReceived, event);
}
}
