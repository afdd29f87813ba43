/*
 * Ties the filter's state to its category, which is asked on each call, so nothing is cached.
 */
#include "DataModel/Selection/SwitchableSelectionFilter.h"

#include "DataModel/Selection/SelectionCategory.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(SwitchableSelectionFilter, "Qv::SwitchableSelectionFilter", SelectionFilter)

bool SwitchableSelectionFilter::onIsEnabled() const { return selectionCategory()->isEnabled(); }
}
