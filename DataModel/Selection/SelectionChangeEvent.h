#pragma once
// The event that tells the application of each change of a selection's validity.
#include "DataModel/Selection/Selection.h"
#include "Platform/Events/Event.h"

namespace Qv {
class SelectionChangeEvent : public Event {
public:
  explicit SelectionChangeEvent(const StrongRef<Selection>& selection) : Event(eNone, false), m_selection(selection) {}
  const StrongRef<Selection>& selection() const { return m_selection; }
  // A receiver can't close a document, asset or segment that holds a selected entity.
  bool concerns(const void* object) const override;

private:
  friend class SelectionChangeEventSource;
  class OfOtherThread;
  StrongRef<Selection> m_selection;
};

class SelectionChangeEventSite : public EventSite {
protected:
  SelectionChangeEventSite() = default;
  // Called when the selection becomes invalid or valid; isValid() tells which. The call comes on the UI thread, often
  // in the middle of a deletion or an undo. While a worker has a document of the selection, the call waits until the UI
  // thread has the document back.
  virtual void selectionInvalidated(SelectionChangeEvent*) {}

private:
  friend class SelectionChangeEventSource;
};

class SelectionChangeEventSource : public EventSource {
public:
  static SelectionChangeEventSource* get();
  void subscribe(SelectionChangeEventSite* site) { EventSource::subscribe(site, nullptr); }
  void unsubscribe(SelectionChangeEventSite* site) { EventSource::unsubscribe(site, nullptr); }
  void fireSelectionInvalidated(SelectionChangeEvent* event);

protected:
  SelectionChangeEventSource() : EventSource("SelectionChangeEventSource", false) {}
};
}
