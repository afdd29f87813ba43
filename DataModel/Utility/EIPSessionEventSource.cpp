/*
 * Hands an associativity change to the subscribed sites through one shared source, which the first
 * get() creates.
 */
#include "DataModel/Utility/EIPSessionEventSource.h"

namespace Qv {
EIPSessionEventSource* EIPSessionEventSource::get() {
  static EIPSessionEventSource source;
  return &source;
}

void EIPSessionEventSource::fireEIPSessionAssociativityChange(EIPSessionEvent* event) {
  fireToSites(*this, &EIPSessionEventSite::onEIPSessionAssociativityChange, event);
}
}
