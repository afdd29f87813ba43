#pragma once
#include "DataModel/Selection/SwitchableSelectionFilter.h"

namespace Qv {
// A filter that stands for a list of others, which it does not own.
class EnumerableSelectionFilter : public SelectionFilter {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

  SelectionFilter* getPrioritySelectionFilter();  // null when there is none
  // Appends all switchable filters below this one, depth first.
  void getSwitchableSelectionFilters(std::vector<SwitchableSelectionFilter*>& switchable);
  // Appends each category of these filters and of those below them once, and sorts the whole list by name.
  static void getSortedSelectionCategories(const std::vector<SelectionFilter*>& filters,
                                           std::vector<SelectionCategory*>& categories);

protected:
  EnumerableSelectionFilter() = default;
  ~EnumerableSelectionFilter() override = default;
  virtual void onGetChildSelectionFilters(std::vector<SelectionFilter*>& children) = 0;
  virtual void onGetPrioritySelectionFilters(std::vector<SelectionFilter*>& /*filters*/) {}

private:
  void getChildSelectionFilters(std::vector<SelectionFilter*>& children) { onGetChildSelectionFilters(children); }
};
}
