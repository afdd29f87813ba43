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
  eNotReserved,  // with this reason and the next, a document can still be saved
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
// For each document that can't be saved because documents below it are read-only, this lists these documents.
using ReadOnlyDesignsContext = std::map<const Document*, SaveReasons>;

// Which documents a save would write, and which it couldn't write; with `saveAsLatest`, for a save as the latest
// version. Referenced documents come before those that reference them. The first form inserts at the front of both
// lists. The others replace what the lists held.
ReadOnlyDesignsContext getSavableDocuments(const Document*, std::vector<const Document*>& savable,
                                           std::vector<const Document*>& unsavable, bool saveAsLatest);
ReadOnlyDesignsContext getSavableDocuments(const Document*, SaveReasons& savable, SaveReasons& unsavable,
                                           bool saveAsLatest);
std::vector<Document*> getSavableDocuments(const Document*, std::vector<Document*>& unsavable, bool saveAsLatest);
std::vector<Document*> getSavableDocuments(const Document*, SaveReasons& unsavable, bool saveAsLatest);
std::vector<Document*> getSavableDocuments(const Document*, bool saveAsLatest);

// Whether the document needs a save and can be saved. Also the reason if it can't, and the read-only documents that
// prevent it. A document that was made in the context of another document, and has no file yet, is judged by that
// document.
std::tuple<ESaveStatus, UnsavableReason, SaveReasons> isDocumentSavable(const Document*);
ESaveStatus isDocumentSavable(const Document*, UnsavableReason& reason);
ESaveStatus documentSavableState(const Document*, UnsavableReason& reason);

// These three tell what a save would do if the given documents were dirty, too. They change nothing. The first returns
// the savable and the unsavable documents.
std::tuple<std::vector<Document*>, std::vector<Document*>, ReadOnlyDesignsContext>
getSavableDocsForGivenSimulatedDirtyDocs(const Document*, const std::vector<const Document*>& simulatedDirty);
std::tuple<bool, UnsavableReason, ReadOnlyDesignsContext> isAssemblySavableForGivenSimulatedDirtyDocs(
    const Document*, const std::vector<const Document*>& simulatedDirty);
// True when a save now would write a dirty document that it couldn't write any more once the given documents are dirty,
// too. The list holds all documents that a save now would write.
std::tuple<bool, std::vector<Document*>, ReadOnlyDesignsContext> isForceSaveRequiredForGivenSimulatedDirtyDocs(
    const Document*, const std::vector<const Document*>& simulatedDirty);

std::wstring toStringUnsavableReason(UnsavableReason);
bool isFileTypeSupportedInDualHome(const std::wstring& extension);
// Whether a document that is only smudged needs no save.
bool isReducedReservationApplicable(const std::wstring& extension);
}
}
