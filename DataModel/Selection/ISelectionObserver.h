#pragma once
#include "DataModel/Selection/Selection.h"

namespace Qv {
// The interface of objects that point to a selection without keeping it alive; see Selection::subscribe.
class ISelectionObserver {
public:
  virtual ~ISelectionObserver();
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS

protected:
  // Called when the selection dies or is retired, which ends the subscription. The receiver must not keep the
  // reference.
  virtual void onObservedSelectionPreDeletion(const StrongRef<Selection>& selection);

private:
  friend class Selection;
};
}
