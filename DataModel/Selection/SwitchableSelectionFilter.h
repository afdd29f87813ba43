#pragma once
#include "DataModel/Selection/SelectionFilter.h"

namespace Qv {
class SelectionCategory;

// A filter that is enabled while its category is.
class SwitchableSelectionFilter : public SelectionFilter {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS
  SelectionCategory* selectionCategory() const { return onSelectionCategory(); }

protected:
  SwitchableSelectionFilter() = default;
  ~SwitchableSelectionFilter() override = default;
  bool onIsEnabled() const override;
  virtual SelectionCategory* onSelectionCategory() const = 0;  // never null
};
}
