#include "DataModel/Selection/SelectionChangeEvent.h"

#include "DataModel/Selection/LogicalSelection.h"
#include "DataModel/Transactions/Impl/Ownership.h"
#include "Platform/Base/OS.h"
#include "Platform/Events/Delivery.h"
#include "Platform/Objects/InterfaceOf.h"

#include <algorithm>
#include <mutex>
#include <set>
#include <utility>
#include <vector>

namespace Qv {
namespace {
struct WaitingEvents {
  std::mutex mutex;
  std::vector<std::shared_ptr<DelayedEventBase>> events;
};
WaitingEvents& waitingEvents() {
  static auto& all = *new WaitingEvents;
  return all;
}
}

// An event of another thread, or about a selection in a document that another one has. It is told when the UI thread
// has all documents of the selection. The receivers may wait for a thread that takes one, so nothing keeps them then.
// Instead, the event holds the selection until the UI thread has them again: the last reference must not go while a
// worker ends the selection.
class SelectionChangeEvent::OfOtherThread : public DelayedEventBase,
                                            public std::enable_shared_from_this<OfOtherThread> {
public:
  explicit OfOtherThread(const SelectionChangeEvent& event)
      : DelayedEventBase(SelectionChangeEventSource::get()), m_event(event) {
    if (const auto* const logical = interfaceOf<LogicalSelection>(event.selection().target()))
      m_documents = logical->documents();
  }
  static bool isOne(const SelectionChangeEvent& event) {
    const auto* const logical = interfaceOf<LogicalSelection>(event.selection().target());
    const auto isOfOther = [](const auto& document) { return !document->isMine(); };
    return !OS::platformIsUIThread() || (logical && std::ranges::any_of(logical->documents(), isOfOther));
  }
  bool isValid() const override { return true; }
  void fire() override {
    {
      OwnedDocuments kept;
      if (!keepDocuments(kept)) return;
      if (m_bTold) m_event = SelectionChangeEvent(nullptr);
    }
    if (std::exchange(m_bTold, true)) return;
    const Irrevocable irrevocable;  // A receiver that throws must not keep this from being queued again.
    SelectionChangeEventSource::get()->fireSelectionInvalidated(&m_event);
    addToMgr(shared_from_this());  // Not before: a receiver may deliver events.
  }

private:
  // An event that has to wait doesn't go back into the queue, since an application may deliver until that is empty.
  bool keepDocuments(OwnedDocuments& kept) {
    const std::lock_guard lock(waitingEvents().mutex);  // so that no document comes back unnoticed meanwhile
    if (std::ranges::all_of(m_documents, [&](const auto& document) { return kept.add(document); })) return true;
    waitingEvents().events.push_back(shared_from_this());
    return false;
  }

  SelectionChangeEvent m_event;
  std::set<std::shared_ptr<Ownership>> m_documents;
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
    return DelayedEventBase::addToMgr(std::make_shared<SelectionChangeEvent::OfOtherThread>(*event));
  fireToSites(*this, &SelectionChangeEventSite::selectionInvalidated, event);
}

void SelectionChangeEventSource::queueWaiting() {
  const std::lock_guard lock(waitingEvents().mutex);
  for (auto& event : std::exchange(waitingEvents().events, {})) DelayedEventBase::addToMgr(std::move(event));
}
}
