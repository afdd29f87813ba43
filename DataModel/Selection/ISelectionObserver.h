#pragma once
#include "DataModel/Selection/Selection.h"

namespace Qv {
// Whoever points to a selection without keeping it alive; see Selection::subscribe.
class ISelectionObserver {
public:
  virtual ~ISelectionObserver();
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS

protected:
  // The selection dies or is retired, and the subscription ends. The reference must not be kept.
  virtual void onObservedSelectionPreDeletion(const StrongRef<Selection>& selection);

private:
  friend class Selection;
};
}
