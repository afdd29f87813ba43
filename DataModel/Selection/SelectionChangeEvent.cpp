#include "DataModel/Selection/SelectionChangeEvent.h"

#include "DataModel/Selection/LogicalSelection.h"
#include "DataModel/Transactions/Impl/Ownership.h"
#include "Platform/Base/OS.h"
#include "Platform/Objects/InterfaceOf.h"

#include <algorithm>
#include <set>
#include <utility>

namespace Qv {
// An event of another thread. It waits until the UI thread has the documents of the selection, which its receivers may
// release then. It may also hold the last reference itself.
class SelectionChangeEvent::OfOtherThread : public DelayedEventBase,
                                            public std::enable_shared_from_this<OfOtherThread> {
public:
  explicit OfOtherThread(const SelectionChangeEvent& event)
      : DelayedEventBase(SelectionChangeEventSource::get()), m_event(event) {
    if (const auto* const logical = interfaceOf<LogicalSelection>(event.selection().target()))
      m_documents = logical->documents();
  }
  bool isValid() const override { return true; }
  void fire() override {
    OwnedDocuments kept;
    if (!std::ranges::all_of(m_documents, [&](const auto& document) { return kept.add(document); }))
      return addToMgr(shared_from_this());
    SelectionChangeEvent event = std::exchange(m_event, SelectionChangeEvent(nullptr));
    SelectionChangeEventSource::get()->fireSelectionInvalidated(&event);
  }

private:
  SelectionChangeEvent m_event;
  std::set<std::shared_ptr<Ownership>> m_documents;
};

bool SelectionChangeEvent::concerns(const void* object) const {
  const auto* const logical = interfaceOf<LogicalSelection>(m_selection.target());
  return logical && logical->namesEntityIn(object);
}

SelectionChangeEventSource* SelectionChangeEventSource::get() {
  static auto* const source = new SelectionChangeEventSource;
  return source;
}

void SelectionChangeEventSource::fireSelectionInvalidated(SelectionChangeEvent* event) {
  if (event && !OS::platformIsUIThread())
    return DelayedEventBase::addToMgr(std::make_shared<SelectionChangeEvent::OfOtherThread>(*event));
  fireToSites(*this, &SelectionChangeEventSite::selectionInvalidated, event);
}
}
