#pragma once
// The event by which the application has a say in what a filter has found.
#include "DataModel/Selection/SelectionFilter.h"
#include "Platform/Events/Event.h"

namespace Qv {
class SelectionFilterEvent : public Event {
public:
  SelectionFilterEvent(const SelectionFilter* filter, const SelectionFilterContext* context,
                       const StrongRef<Selection>& selection)
      : Event(eNone, false), m_pFilter(filter), m_pContext(context), m_selection(selection) {}
  EventFilter* onFilter() const override { return ObjectEventFilter::make(m_pFilter); }

  // The filter's result, which a receiver may replace.
  const StrongRef<Selection>& selection() const { return m_selection; }
  void selection(StrongRef<Selection> replacement) { m_selection = std::move(replacement); }
  // Not to be used when another thread has queued the event, since the pass is over by then.
  const SelectionFilterContext* selectionFilterContext() const { return m_pContext; }

private:
  const SelectionFilter* m_pFilter;
  const SelectionFilterContext* m_pContext;
  StrongRef<Selection> m_selection;
};

// The event that filters fire. When a filter works on another thread than the UI thread, only the SelectionFilterEvent
// part is queued, and no answer reaches the filter.
class SecondaryFilteringQueryEvent : public SelectionFilterEvent {
public:
  SecondaryFilteringQueryEvent(const SelectionFilter* filter, const SelectionFilterContext* context,
                               const StrongRef<Selection>& selection, const StrongRef<Selection>& originalSelection)
      : SelectionFilterEvent(filter, context, selection), m_originalSelection(originalSelection) {}

  const StrongRef<Selection>& originalSelection() const { return m_originalSelection; }  // the candidate
  bool permitted() const { return m_bPermitted; }
  void permitted(bool permitted) { m_bPermitted = permitted; }  // false is a veto

private:
  StrongRef<Selection> m_originalSelection;
  bool m_bPermitted = true;
};

class SelectionFilterEventSite : public EventSite {
public:
  virtual void selectionFilterEvent(SelectionFilterEvent*) {}
};

class SelectionFilterEventSource : public EventSource {
public:
  static SelectionFilterEventSource* get();
  // For the events of one filter; null stands for all filters.
  void subscribe(SelectionFilterEventSite* site, SelectionFilter* filter);
  void unsubscribe(SelectionFilterEventSite* site, SelectionFilter* filter);
  void fireSelectionFilterEvent(SelectionFilterEvent* event);

protected:
  SelectionFilterEventSource() : EventSource("SelectionFilterEventSource", false) {}
};
}
