#include "DataModel/Utility/DocumentSavability.h"

#include "DataModel/Document/DocumentSaveVisitor.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Strings.h"
#include "Platform/Events/FeatureFlags.h"

#include <algorithm>
#include <array>

namespace Qv::Utility {
std::vector<Document*> getSavableDocuments(const Document* document, bool saveAsLatest) {
  if (saveAsLatest) return DocumentSaveAsLatestVisitor(document, /*directOnly*/ false).savableDocs();
  return DocumentSaveVisitor(document, {}, /*directOnly*/ false).savableDocs();
}

std::wstring toStringUnsavableReason(UnsavableReason reason) {
  const auto text = [](const char* key, const char* byDefault) {
    return StringTable::getLocalizedString("QvDataModel", std::string(key), std::string(byDefault));
  };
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
    default: break;
  }
  QV_ALERT("false");
  return text("plmdlg_MultipleReasons11", "Unknown");
}

bool isFileTypeSupportedInDualHome(const std::wstring& extension) {
  static constexpr std::array unsupported{L".oprj", L".obrd", L".osch", L".olbr", L".o2t"};
  return !extension.empty() && std::find(unsupported.begin(), unsupported.end(), extension) == unsupported.end();
}

bool isReducedReservationApplicable(const std::wstring& extension) {
  return reducedReservationEnabled() && isFileTypeSupportedInDualHome(extension);
}
}
