#include "DataModel/Selection/SelectionChangeEvent.h"

#include "DataModel/Selection/LogicalSelection.h"
#include "Platform/Objects/InterfaceOf.h"

namespace Qv {
bool SelectionChangeEvent::concerns(const void* object) const {
  const auto* const logical = interfaceOf<LogicalSelection>(m_selection.target());
  return logical && logical->namesEntityIn(object);
}

SelectionChangeEventSource* SelectionChangeEventSource::get() {
  static auto* const source = new SelectionChangeEventSource;
  return source;
}

void SelectionChangeEventSource::fireSelectionInvalidated(SelectionChangeEvent* event) {
  fireToSites(*this, &SelectionChangeEventSite::selectionInvalidated, event);
}
}
