/*
 * Flattens trees of filters into the switchable ones and gathers their categories. Expansion
 * alternates between collectSwitchable and getSwitchableSelectionFilters, each level supplying its
 * children through a virtual method, until no list filters remain.
 */
#include "DataModel/Selection/EnumerableSelectionFilter.h"

#include "DataModel/Selection/SelectionCategory.h"
#include "Platform/Objects/InterfaceOf.h"

#include <algorithm>
#include <set>

namespace Qv {
QV_IMPLEMENT_INTERFACE(EnumerableSelectionFilter, "Qv::EnumerableSelectionFilter", SelectionFilter)

namespace {
// A list filter is replaced by what lies below it, a switchable one is added, and others are
// dropped. A list must not contain itself, even indirectly, or the recursion would not end.
void collectSwitchable(const std::vector<SelectionFilter*>& filters, std::vector<SwitchableSelectionFilter*>& found) {
  for (const SelectionFilter* const filter : filters) {
    if (auto* const enumerable = interfaceOf<EnumerableSelectionFilter>(filter))
      enumerable->getSwitchableSelectionFilters(found);
    else if (auto* const switchable = interfaceOf<SwitchableSelectionFilter>(filter))
      found.push_back(switchable);
  }
}
}

SelectionFilter* EnumerableSelectionFilter::getPrioritySelectionFilter() {
  std::vector<SelectionFilter*> filters;
  onGetPrioritySelectionFilters(filters);
  // Only the first filter counts; the default override point adds none, which gives null.
  return filters.empty() ? nullptr : filters.front();
}

void EnumerableSelectionFilter::getSwitchableSelectionFilters(std::vector<SwitchableSelectionFilter*>& switchable) {
  std::vector<SelectionFilter*> children;
  getChildSelectionFilters(children);
  collectSwitchable(children, switchable);
}

void EnumerableSelectionFilter::getSortedSelectionCategories(const std::vector<SelectionFilter*>& filters,
                                                             std::vector<SelectionCategory*>& categories) {
  std::vector<SwitchableSelectionFilter*> switchable;
  collectSwitchable(filters, switchable);
  // Filters often share a category; the set keeps one pointer of each.
  std::set<SelectionCategory*> distinct;
  for (const SwitchableSelectionFilter* const filter : switchable) distinct.insert(filter->selectionCategory());
  categories.insert(categories.end(), distinct.begin(), distinct.end());
  // Categories with equal names are ordered by address, so that the comparison stays a strict
  // order.
  std::ranges::sort(categories, [](const SelectionCategory* a, const SelectionCategory* b) {
    return a->userName() != b->userName() ? a->userName() < b->userName() : std::less<>()(a, b);
  });
}
}
