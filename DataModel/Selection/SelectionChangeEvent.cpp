#include "DataModel/Selection/SelectionChangeEvent.h"

#include "DataModel/Selection/LogicalSelection.h"
#include "DataModel/Transactions/Impl/Ownership.h"
#include "Platform/Base/OS.h"
#include "Platform/Events/Delivery.h"
#include "Platform/Objects/InterfaceOf.h"

#include <algorithm>
#include <utility>
#include <vector>

namespace Qv {
// An event that another thread fires, or that is about a selection in another thread's document. It is delivered when
// the UI thread has all documents of the selection. While the receivers are called, the documents are not kept, since a
// receiver may wait for a thread that takes one of them. So the event holds the selection until the UI thread has all
// documents again: a worker may end the selection meanwhile, and must not release the last reference.
class SelectionChangeEvent::OfOtherThread : public DelayedEventBase,
                                            public std::enable_shared_from_this<OfOtherThread> {
public:
  explicit OfOtherThread(const SelectionChangeEvent& event)
      : DelayedEventBase(SelectionChangeEventSource::get()), m_event(event) {
    if (const auto* const logical = interfaceOf<LogicalSelection>(event.selection().target()))
      m_documents = logical->m_documents;
  }
  static bool isOne(const SelectionChangeEvent& event) {
    const auto* const logical = interfaceOf<LogicalSelection>(event.selection().target());
    return !OS::platformIsUIThread() || (logical && std::ranges::any_of(logical->m_documents, &Ownership::isAway));
  }
  // Waits outside the queue of delayed events, since an application may deliver events until the queue is empty.
  void queue() {
    const auto away = std::ranges::find_if(m_documents, &Ownership::isAway);
    if (away == m_documents.end()) return addToMgr(shared_from_this());
    (*away)->whenBack([self = shared_from_this()] { self->queue(); });
  }
  bool isValid() const override { return true; }
  void fire() override {
    {
      OwnedDocuments kept;
      if (!std::ranges::all_of(m_documents, [&](const auto& document) { return kept.add(document); })) return queue();
      if (m_bTold) m_event = SelectionChangeEvent(nullptr);
    }
    if (std::exchange(m_bTold, true)) return;
    const Irrevocable irrevocable;  // A receiver that throws must not keep the event from being queued again.
    SelectionChangeEventSource::get()->fireSelectionInvalidated(&m_event);
    addToMgr(shared_from_this());  // queued only now, since a receiver may deliver events
  }

private:
  SelectionChangeEvent m_event;
  std::vector<std::shared_ptr<Ownership>> m_documents;
  bool m_bTold = false;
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
  if (event && SelectionChangeEvent::OfOtherThread::isOne(*event))
    return std::make_shared<SelectionChangeEvent::OfOtherThread>(*event)->queue();
  fireToSites(*this, &SelectionChangeEventSite::selectionInvalidated, event);
}
}
