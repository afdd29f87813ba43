#pragma once
// The application's side of selecting shapes, for the tests and the bench.
#include "DataModel/Selection/SelectionCategory.h"
#include "DataModel/Selection/SelectionChangeEvent.h"
#include "DataModel/Selection/SelectionFilterContext.h"
#include "DataModel/Selection/SelectionSet.h"
#include "DataModel/Selection/SwitchableSelectionFilter.h"
#include "Tests/DataModel/Selection/Shape.h"

namespace Qv::Shapes {
// A filter that returns the nearest shape of one kind.
class KindFilter : public SwitchableSelectionFilter {
public:
  KindFilter(Shape::EKind kind, const std::wstring& name) : category(name), m_kind(kind) {}
  mutable SelectionCategory category;

protected:
  SelectionCategory* onSelectionCategory() const override { return &category; }
  StrongRef<Selection> onFilter(const StrongRef<Selection>& candidate,
                                const SelectionFilterContext* context) const override {
    StrongRef<Selection> found = candidate;
    while (found && !(shapeOf(found) && shapeOf(found)->kind() == m_kind)) found = context->popWithCaching(found);
    return found;
  }

private:
  const Shape::EKind m_kind;
};

// A set that loses its members when they become invalid.
class PickedSet : public SelectionSet, private SelectionChangeEventSite {
public:
  PickedSet() { SelectionChangeEventSource::get()->subscribe(this); }
  ~PickedSet() override { SelectionChangeEventSource::get()->unsubscribe(this); }

private:
  void selectionInvalidated(SelectionChangeEvent* event) override {
    if (!event->selection()->isValid() && contains(event->selection()))
      remove(event->selection(), /*askHandler*/ false);
  }
};
}
