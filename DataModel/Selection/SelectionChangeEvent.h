#pragma once
// The event that tells the application of each change of a selection's validity.
#include "DataModel/Selection/Selection.h"
#include "Platform/Events/Event.h"

namespace Qv {
class SelectionChangeEvent : public Event {
public:
  explicit SelectionChangeEvent(const StrongRef<Selection>& selection) : Event(eNone, false), m_selection(selection) {}
  const StrongRef<Selection>& selection() const { return m_selection; }
  bool concerns(const void* object) const override;  // a receiver cannot close what holds the selected entities

private:
  friend class SelectionChangeEventSource;
  class OfOtherThread;
  StrongRef<Selection> m_selection;
};

class SelectionChangeEventSite : public EventSite {
protected:
  SelectionChangeEventSite() = default;
  // Also called when the selection becomes valid again: its isValid tells which. The call comes on the UI thread, often
  // in the middle of a deletion or an undo. While a worker has a document of the selection, it waits until the UI
  // thread has that back.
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
