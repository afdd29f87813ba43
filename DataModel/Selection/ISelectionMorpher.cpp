/*
 * Attaches morphed selections to their carriers and takes them back, with the real work left to
 * the subclass hooks.
 */
#include "DataModel/Selection/ISelectionMorpher.h"

#include "Platform/Base/BugAlert.h"

namespace Qv {
QV_IMPLEMENT_INTERFACE(ISelectionMorpher, "Qv::ISelectionMorpher")
ISelectionMorpher::~ISelectionMorpher() = default;

StrongRef<Selection> ISelectionMorpher::morph(const StrongRef<Selection>& selection, Status& status) {
  if (!QV_CHECK(selection) || selection->m_morphedSelection) return nullptr;
  const StrongRef<Selection> original = selection;
  StrongRef<Selection> morphed;
  StrongRef<Selection> replacement = onMorph(original, morphed, status);
  // A replacement equal to the original is dropped, so the original carries the morphed selection.
  if (replacement && replacement->compare(original) == 0) replacement.reset();
  Selection& carrier = replacement ? *replacement : *original;
  carrier.m_morphedSelection = morphed;
  carrier.m_pMorpher = this;
  return replacement;
}

void ISelectionMorpher::deMorph(const StrongRef<Selection>& selection, Status& status) {
  if (!QV_CHECK(selection) || !selection->m_morphedSelection || selection->m_pMorpher != this) return;
  // Both local references keep the objects alive during the hook, and the carrier lets go of its
  // morphed selection only afterwards.
  const StrongRef<Selection> carrier = selection;
  const StrongRef<Selection> morphed = carrier->m_morphedSelection;
  onDeMorph(morphed, status);
  carrier->m_morphedSelection.reset();
}
}
