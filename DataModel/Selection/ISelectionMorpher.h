#pragma once
#include "DataModel/Selection/Selection.h"

namespace Qv {
// Attaches a morphed selection to a selection. It is taken back when somebody asks for that, or when the selection
// ends. The morpher must outlive the selections that it has morphed.
class ISelectionMorpher {
public:
  explicit ISelectionMorpher(bool delayedMorphing) : m_bDelayedMorphing(delayedMorphing) {}
  virtual ~ISelectionMorpher();
  QV_INTERFACE_VIRTUALS
  QV_INTERFACE_STATICS

  bool delayedMorphing() const { return m_bDelayedMorphing; }
  // Morphs the selection. The morphed selection may be attached to another selection, which then replaces the given one
  // and is returned. Null when it is attached to the given one itself, perhaps by an earlier call.
  StrongRef<Selection> morph(const StrongRef<Selection>& selection, Status& status);
  // Nothing happens unless this morpher has morphed the selection.
  void deMorph(const StrongRef<Selection>& selection, Status& status);

protected:
  // May return a selection that replaces the given one.
  virtual StrongRef<Selection> onMorph(const StrongRef<Selection>& selection, StrongRef<Selection>& morphed,
                                       Status& status) = 0;
  virtual void onDeMorph(const StrongRef<Selection>& morphed, Status& status) = 0;

private:
  bool m_bDelayedMorphing;
};
}
