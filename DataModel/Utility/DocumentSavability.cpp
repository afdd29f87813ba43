/*
 * Tells what a save would write by running a save visitor over the document and passing its lists
 * on in the forms that callers need. Questions about the present state go through saveVisitor,
 * while the simulated ones give a DocumentSaveVisitor additional documents to take as dirty.
 * isDocumentSavable first sorts out documents that need no save, then looks the document up in the
 * lists. Every question builds a new visitor, so answers hold for the moment of the call and
 * nothing is cached. The texts for the reasons and the checks of file types stand apart from this.
 */
#include "DataModel/Utility/DocumentSavability.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/DocumentSaveVisitor.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Strings.h"
#include "Platform/Events/FeatureFlags.h"

#include <algorithm>
#include <array>
#include <unordered_set>

namespace Qv::Utility {
namespace {
// The empty list means that no document is assumed to be dirty beyond those that are.
std::unique_ptr<IDocumentSaveVisitor> saveVisitor(const Document* document, bool saveAsLatest) {
  if (saveAsLatest) return std::make_unique<DocumentSaveAsLatestVisitor>(document, /*directOnly*/ false);
  return std::make_unique<DocumentSaveVisitor>(document, std::vector<const Document*>(), /*directOnly*/ false);
}

// A document opened for reference needs no save, unless it is the XA kind of reference. Any other
// needs one if it has no file yet, is dirty or is smudged; a smudge is enough by itself.
bool needsSave(const Document& document) {
  if (document.openedForReference() && !document.openedForReferenceinXA()) return false;
  return !document.isOnDisk() || document.isDirty(/*askAdapters*/ false) || document.isSmudge();
}
}

ReadOnlyDesignsContext getSavableDocuments(const Document* document, std::vector<const Document*>& savable,
                                           std::vector<const Document*>& unsavable, bool saveAsLatest) {
  const auto visitor = saveVisitor(document, saveAsLatest);
  const std::vector<Document*> written = visitor->savableDocs(), refused = visitor->unsavableDocs();
  // The order within the inserted part is kept: a list with X that receives A and B becomes A, B,
  // X.
  savable.insert(savable.begin(), written.begin(), written.end());
  unsavable.insert(unsavable.begin(), refused.begin(), refused.end());
  return visitor->unsavableReadOnlyDesignsContext();
}

ReadOnlyDesignsContext getSavableDocuments(const Document* document, SaveReasons& savable, SaveReasons& unsavable,
                                           bool saveAsLatest) {
  const auto visitor = saveVisitor(document, saveAsLatest);
  savable = visitor->savableDocsWithReason();
  unsavable = visitor->unsavableDocsWithReason();
  return visitor->unsavableReadOnlyDesignsContext();
}

std::vector<Document*> getSavableDocuments(const Document* document, std::vector<Document*>& unsavable,
                                           bool saveAsLatest) {
  const auto visitor = saveVisitor(document, saveAsLatest);
  unsavable = visitor->unsavableDocs();
  return visitor->savableDocs();
}

std::vector<Document*> getSavableDocuments(const Document* document, SaveReasons& unsavable, bool saveAsLatest) {
  const auto visitor = saveVisitor(document, saveAsLatest);
  unsavable = visitor->unsavableDocsWithReason();
  return visitor->savableDocs();
}

std::vector<Document*> getSavableDocuments(const Document* document, bool saveAsLatest) {
  // The result is copied out before the temporary visitor is destroyed at the end of the
  // statement.
  return saveVisitor(document, saveAsLatest)->savableDocs();
}

std::tuple<ESaveStatus, UnsavableReason, SaveReasons> isDocumentSavable(const Document* document) {
  // From here on the context document stands in for the new one, also in the lookups below, so the
  // status and the reason returned are those of the context. Null passes through to the next test.
  if (document && !document->isOnDisk() && document->contextDocumentForRWOpen())
    document = document->contextDocumentForRWOpen();
  if (!document || !needsSave(*document)) return {ESaveStatus::eNoSaveNeeded, UnsavableReason::eNoReason, {}};

  SaveReasons savable, unsavable;
  ReadOnlyDesignsContext readOnly = getSavableDocuments(document, savable, unsavable, /*saveAsLatest*/ false);
  // The visitor can find nothing to write or refuse even though the document looked as if it
  // needed a save.
  if (savable.empty() && unsavable.empty()) return {ESaveStatus::eNoSaveNeeded, UnsavableReason::eNoReason, {}};
  // The savable list comes first and carries reasons, too: a document can be savable and still
  // have one, such as eNotReserved.
  for (const auto& [listed, reason] : savable)
    if (listed == document) return {ESaveStatus::eSavable, reason, {}};
  // The list of read-only documents is given for eChildReadOnly alone. Looking it up with [] gives
  // an empty list if the visitor has recorded none.
  for (const auto& [listed, reason] : unsavable)
    if (listed == document)
      return {ESaveStatus::eUnsavable, reason,
              reason == UnsavableReason::eChildReadOnly ? readOnly[document] : SaveReasons()};
  // The visitor listed other documents but not this one. After the alert it is reported as
  // savable, without a reason.
  QV_ALERT("false");
  return {ESaveStatus::eSavable, UnsavableReason::eNoReason, {}};
}

ESaveStatus isDocumentSavable(const Document* document, UnsavableReason& reason) {
  return documentSavableState(document, reason);
}

// `reason` is overwritten in every case, with eNoReason when no save is needed. The two values are
// fetched by type, which compiles only while each type occurs once in the tuple.
ESaveStatus documentSavableState(const Document* document, UnsavableReason& reason) {
  const auto answer = isDocumentSavable(document);
  reason = std::get<UnsavableReason>(answer);
  return std::get<ESaveStatus>(answer);
}

std::tuple<std::vector<Document*>, std::vector<Document*>, ReadOnlyDesignsContext>
getSavableDocsForGivenSimulatedDirtyDocs(const Document* document, const std::vector<const Document*>& simulatedDirty) {
  const DocumentSaveVisitor visitor(document, simulatedDirty, /*directOnly*/ false);
  return {visitor.savableDocs(), visitor.unsavableDocs(), visitor.unsavableReadOnlyDesignsContext()};
}

std::tuple<bool, UnsavableReason, ReadOnlyDesignsContext> isAssemblySavableForGivenSimulatedDirtyDocs(
    const Document* document, const std::vector<const Document*>& simulatedDirty) {
  const DocumentSaveVisitor visitor(document, simulatedDirty, /*directOnly*/ false);
  const SaveReasons& unsavable = visitor.unsavableDocsWithReason();
  // The search runs from the end, so the last entry for the document gives the reason: with
  // eReadOnly and then eOutOfDate listed for it, the answer is eOutOfDate.
  for (auto entry = unsavable.rbegin(); entry != unsavable.rend(); ++entry)
    if (entry->first == document) return {false, entry->second, visitor.unsavableReadOnlyDesignsContext()};
  // True means just that the document isn't among the unsavable ones. It may also be one that
  // needs no save.
  return {true, UnsavableReason::eNoReason, {}};
}

std::tuple<bool, std::vector<Document*>, ReadOnlyDesignsContext> isForceSaveRequiredForGivenSimulatedDirtyDocs(
    const Document* document, const std::vector<const Document*>& simulatedDirty) {
  // This is the state before the simulation, against which the simulated one is compared.
  const std::vector<Document*> savableNow = getSavableDocuments(document, /*saveAsLatest*/ false);
  const auto [savable, unsavable, readOnly] = getSavableDocsForGivenSimulatedDirtyDocs(document, simulatedDirty);
  const std::unordered_set<const Document*> unsavableThen(unsavable.begin(), unsavable.end());
  // Say A is dirty and savable now, and becomes unsavable once B is dirty: the answer is true,
  // with everything savable now. If A weren't dirty it wouldn't count. The read-only documents
  // come from the simulated state.
  for (const Document* const candidate : savableNow)
    if (unsavableThen.contains(candidate) && candidate->isDirty(/*askAdapters*/ false))
      return {true, savableNow, readOnly};
  return {false, {}, {}};
}

std::wstring toStringUnsavableReason(UnsavableReason reason) {
  const auto text = [](const char* key, const char* byDefault) {
    return StringTable::getLocalizedString("QvDataModel", std::string(key), std::string(byDefault));
  };
  // eNoReason, eNotReserved, eLineageFlagged, eDirtyReference and eChildDirtyReference have no
  // text of their own. They raise the alert and come out as "Unknown", so a new reason needs a
  // case here.
  switch (reason) {
    case UnsavableReason::eReservedByOther: return text("plmdlg_reserved1", "Reserved by other");
    case UnsavableReason::eChildReservedByOther: return text("plmdlg_childReserved1", "Child reserved by other");
    case UnsavableReason::eOutOfDate: return text("plmdlg_oldVersion1", "Out-of-date");
    case UnsavableReason::eReadOnly: return text("plmdlg_readOnly1", "Read only");
    case UnsavableReason::eChildReadOnly: return text("plmdlg_chilReadOnly1", "Permission");
    case UnsavableReason::eParentUnsavable: return text("plmdlg_cipParentUnsavable1", "Parent unsavable");
    case UnsavableReason::eParentReservedByOther: return text("plmdlg_cipParentReserved1", "Parent reserved by other");
    case UnsavableReason::eParentOutOfDate: return text("plmdlg_cipParentOOD1", "Parent out-of-date");
    case UnsavableReason::eChildOutOfDate: return text("plmdlg_childOldVersion1", "Child out-of-date");
    case UnsavableReason::eMultipleReasons: return text("plmdlg_MultipleReasons1", "Multiple Reasons");
    case UnsavableReason::eCrossTeamDesign: return text("plmdlg_CTXDoc", "Cross-team design");
    case UnsavableReason::eCrossTeamReference: return text("plmdlg_CTXRef", "Cross-team reference");
    default: QV_ALERT("false");
  }
  return text("plmdlg_MultipleReasons11", "Unknown");
}

bool isFileTypeSupportedInDualHome(const std::wstring& extension) {
  // The comparison is exact, so the extension has to come with its dot and in lower case: L".obrd"
  // gives false, L".ostp" true. An empty extension isn't supported.
  static constexpr std::array unsupported{L".oprj", L".obrd", L".osch", L".olbr", L".o2t"};
  return !extension.empty() && std::find(unsupported.begin(), unsupported.end(), extension) == unsupported.end();
}

// Both must hold: the feature is switched on, and the file type isn't one of the excluded ones.
bool isReducedReservationApplicable(const std::wstring& extension) {
  return reducedReservationEnabled() && isFileTypeSupportedInDualHome(extension);
}
}
