#pragma once
// Which documents a save writes, and why it can't write others.
#include <cstdint>
#include <string>
#include <vector>

namespace Qv {
class Document;

enum class UnsavableReason : std::uint32_t {
  eNoReason,
  eNotReserved,  // this one and the next are savable all the same
  eLineageFlagged,
  eReservedByOther,
  eChildReservedByOther,
  eOutOfDate,
  eReadOnly,
  eChildReadOnly,
  eParentUnsavable,
  eParentReservedByOther,
  eParentOutOfDate,
  eDirtyReference,
  eChildOutOfDate,
  eMultipleReasons,
  eChildDirtyReference,
  eCrossTeamDesign,
  eCrossTeamReference
};

namespace Utility {
// Referenced documents come before those that reference them.
std::vector<Document*> getSavableDocuments(const Document*, bool saveAsLatest);
std::wstring toStringUnsavableReason(UnsavableReason);
bool isFileTypeSupportedInDualHome(const std::wstring& extension);
bool isReducedReservationApplicable(const std::wstring& extension);  // a smudge alone doesn't need a save then
}
}
