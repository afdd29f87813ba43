/*
 * Creates the one event source and defines a fire function for each row of the event list, which
 * passes its event to the matching handler.
 */
#include "DataModel/Utility/DesignConfigurationEventSource.h"

namespace Qv {
DesignConfigurationEventSource* DesignConfigurationEventSource::get() {
  static DesignConfigurationEventSource source;
  return &source;
}

#define QV_FIRE(handler, E, fire)                                      \
  void DesignConfigurationEventSource::fire(E* event) {                \
    fireToSites(*this, &DesignConfigurationEventSite::handler, event); \
  }
QV_DESIGN_CONFIGURATION_EVENTS(QV_FIRE)
#undef QV_FIRE
}
