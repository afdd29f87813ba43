#pragma once
#include "DataModel/Selection/Selection.h"

namespace Qv {
class SelectionFilterContext;

// A rule that turns a picked candidate into itself, into another selection such as an ancestor, or into nothing.
class SelectionFilter : public Object {
public:
  QV_INTERFACE_STATICS
  QV_INTERFACE_VIRTUALS

  // Returns null when there is no context or candidate. Also null when the filter is disabled, unless the context
  // ignores that. Sites of the SelectionFilterEventSource may veto or replace the result. When the result is not the
  // candidate itself, it takes over the candidate's latest hit, unless it has a real hit of its own.
  StrongRef<Selection> filter(const StrongRef<Selection>& selection, const SelectionFilterContext* context) const;
  bool isEnabled() const { return onIsEnabled(); }

protected:
  SelectionFilter() = default;
  ~SelectionFilter() override;
  virtual StrongRef<Selection> onFilter(const StrongRef<Selection>& selection,
                                        const SelectionFilterContext* context) const = 0;
  virtual bool onIsEnabled() const { return true; }
};
}
