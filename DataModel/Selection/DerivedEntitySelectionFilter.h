#pragma once
#include "DataModel/Selection/SelectionFilter.h"

namespace Qv {
// Returns the candidate when it is a DerivedEntitySelection, else its nearest ancestor that is one.
class DerivedEntitySelectionFilter : public SelectionFilter {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  static SelectionFilter* get();

protected:
  DerivedEntitySelectionFilter() = default;
  StrongRef<Selection> onFilter(const StrongRef<Selection>& selection,
                                const SelectionFilterContext* context) const override;
};
}
