/*
 * Narrows a candidate to a derived entity selection by climbing its ancestors.
 */
#include "DataModel/Selection/DerivedEntitySelectionFilter.h"

#include "DataModel/Selection/DerivedEntitySelection.h"
#include "Platform/Objects/InterfaceOf.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(DerivedEntitySelectionFilter, "Qv::DerivedEntitySelectionFilter", SelectionFilter)

SelectionFilter* DerivedEntitySelectionFilter::get() {
  // Constructed on the first call and shared by all callers, who must not delete it.
  static DerivedEntitySelectionFilter filter;
  return &filter;
}

StrongRef<Selection> DerivedEntitySelectionFilter::onFilter(const StrongRef<Selection>& selection,
                                                            const SelectionFilterContext*) const {
  // Each pop goes one level up. A null candidate, or a chain without a match, ends as null.
  StrongRef<Selection> found = selection;
  while (found && !interfaceOf<DerivedEntitySelection>(found.target())) found = found->pop();
  return found;
}
}
