#pragma once
#include "DataModel/Selection/Selection.h"

namespace Qv {
// Attaches a morphed selection to a selection, and takes it back when asked or when that selection ends. It must
// outlive the selections that it has morphed.
class ISelectionMorpher {
public:
  explicit ISelectionMorpher(bool delayedMorphing) : m_bDelayedMorphing(delayedMorphing) {}
  virtual ~ISelectionMorpher();
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS

  bool delayedMorphing() const { return m_bDelayedMorphing; }
  // Answers the selection that replaces the given one and carries the morphed selection. Null when the given one
  // carries it itself, also from an earlier call.
  StrongRef<Selection> morph(const StrongRef<Selection>& selection, Status& status);
  // Nothing happens unless this morpher has morphed the selection.
  void deMorph(const StrongRef<Selection>& selection, Status& status);

protected:
  // May answer a selection that replaces the given one.
  virtual StrongRef<Selection> onMorph(const StrongRef<Selection>& selection, StrongRef<Selection>& morphed,
                                       Status& status) = 0;
  virtual void onDeMorph(const StrongRef<Selection>& morphed, Status& status) = 0;

private:
  bool m_bDelayedMorphing;
};
}
