#pragma once
// Which documents a save writes, and why it can't write others.
#include <cstdint>
#include <map>
#include <string>
#include <tuple>
#include <utility>
#include <vector>

namespace Qv {
class Document;

enum class UnsavableReason : std::uint32_t {
  eNoReason,
  eNotReserved,  // with this reason or the next, a document can be saved all the same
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
enum class ESaveStatus : std::uint32_t { eSavable, eUnsavable, eNoSaveNeeded };
using SaveReasons = std::vector<std::pair<const Document*, UnsavableReason>>;
// For each document that cannot be saved because documents below it are read-only: those documents.
using ReadOnlyDesignsContext = std::map<const Document*, SaveReasons>;

// Which documents a save would write and which it couldn't; with `saveAsLatest`, a save as the latest version.
// Referenced documents come before those that reference them. The first form inserts at the front of both lists; the
// others replace what their lists held.
ReadOnlyDesignsContext getSavableDocuments(const Document*, std::vector<const Document*>& savable,
                                           std::vector<const Document*>& unsavable, bool saveAsLatest);
ReadOnlyDesignsContext getSavableDocuments(const Document*, SaveReasons& savable, SaveReasons& unsavable,
                                           bool saveAsLatest);
std::vector<Document*> getSavableDocuments(const Document*, std::vector<Document*>& unsavable, bool saveAsLatest);
std::vector<Document*> getSavableDocuments(const Document*, SaveReasons& unsavable, bool saveAsLatest);
std::vector<Document*> getSavableDocuments(const Document*, bool saveAsLatest);

// Whether the document needs a save and can have it, the reason, and the read-only documents that prevent it. A
// document that was made in the context of another one, and has no file yet, is judged by that other one.
std::tuple<ESaveStatus, UnsavableReason, SaveReasons> isDocumentSavable(const Document*);
ESaveStatus isDocumentSavable(const Document*, UnsavableReason& reason);
ESaveStatus documentSavableState(const Document*, UnsavableReason& reason);

// These three tell what a save would do if the given documents were dirty too; they change nothing.
// The first answers the savable and the unsavable documents.
std::tuple<std::vector<Document*>, std::vector<Document*>, ReadOnlyDesignsContext>
getSavableDocsForGivenSimulatedDirtyDocs(const Document*, const std::vector<const Document*>& simulatedDirty);
std::tuple<bool, UnsavableReason, ReadOnlyDesignsContext> isAssemblySavableForGivenSimulatedDirtyDocs(
    const Document*, const std::vector<const Document*>& simulatedDirty);
// True when a dirty document that a save would write now couldn't be saved any more then. The list holds all that a
// save would write now.
std::tuple<bool, std::vector<Document*>, ReadOnlyDesignsContext> isForceSaveRequiredForGivenSimulatedDirtyDocs(
    const Document*, const std::vector<const Document*>& simulatedDirty);

std::wstring toStringUnsavableReason(UnsavableReason);
bool isFileTypeSupportedInDualHome(const std::wstring& extension);
bool isReducedReservationApplicable(const std::wstring& extension);  // a smudge alone doesn't need a save then
}
}
