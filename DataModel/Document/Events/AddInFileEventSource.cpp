#include "DataModel/Document/Events/AddInFileEventSource.h"

namespace Qv {
AddInFileEventSource* AddInFileEventSource::get() {
  static AddInFileEventSource source;
  return &source;
}

#define QV_FIRE(handler, fire) \
  void AddInFileEventSource::fire(AddInFileEvent* event) { fireToSites(*this, &AddInFileEventSite::handler, event); }
QV_ADD_IN_FILE_EVENTS(QV_FIRE)
#undef QV_FIRE
}
