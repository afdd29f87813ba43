// The reasons for missing references: their stored codes, and the texts that MissingXRefUtil makes of them.
#include "DataModel/Utility/MissingLinkData.h"

#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Utility/MissingXRefUtil.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Json.h"

namespace Qv::MissingXRefUtil {
namespace {
using EReason = LinkMgmtType::EMissingLinkReason;

// Holds a key of the string table and the English text that goes with it. The text is looked up at
// each call, not when the tables below are built. An entry written as {} has two null pointers,
// from which no std::string may be made, so localized() must not be called on it.
struct UIText {
  const char* key;
  const char* english;
  std::wstring localized() const {
    return StringTable::getLocalizedString("QvDataModel", std::string(key), std::string(english));
  }
};

// A row of the table below. `code` is what setReason() stores and getReason() looks for, so a
// changed code makes records written earlier read as eUnknown. The row of eUnknown has to stay
// first, because entryOf() falls back on it.
struct ReasonEntry {
  EReason reason;
  const wchar_t* code;
  const char* detail;  // the member that the texts show, or null
  UIText text, action;
};

// clang-format off
constexpr ReasonEntry reasonEntries[] = {
    {EReason::eUnknown, L"unknown", nullptr, {"unknownMissingReason", "The referenced design cannot be found!"}, {}},
    {EReason::eArchivedProject, L"archived-proj", "projectName", {"archivedProjectReason", "Archived project"},
     {"unarchiveProject", "Unarchive project"}},
    {EReason::eNoProjectAccess, L"no-proj-access", "projectType",
     {"noProjectAccessReason", "Insufficient project access"},
     {"requestProjectAccess", "Request project access from Project Admin."}},
    {EReason::eSoftDeleted, L"soft-del", nullptr, {"designDeletedReason", "Design deleted"},
     {"restoreFromRecycleBin", "Restore design from recycle bin"}},
    {EReason::eContentUnavailable, L"cnt-unavail", "userName", {"contentNotAvalReason", "Design not yet available"},
     {"uploadNotFinished", "%1% saved the design, but their upload may not have finished"}},
    {EReason::eAccessRequested, L"access-requested", "projectType",
     {"accessRequestedReason", "Insufficient project access"},
     {"projectAccessRequested", "Project access requested, pending approval"}},
    {EReason::eInsufficientData, L"insuff-data", "parentDesignName",
     {"insufficientDataReason", "Insufficient data available"},
     {"insufficientDataAvailable",
      "Open parent design %1% and right-click the unresolved component for more information."}},
    {EReason::eVersionNonExistent, L"ver-non-exist", "parentDesignName",
     {"versionNonExistentReason", "Design permanently deleted"},
     {"versionNotExist", "Design may be deleted or located in another Team. Delete this reference or replace it with a "
                         "component in the current Team."}},
    {EReason::eNoFolderAccess, L"no-folder-access", nullptr, {"noFolderAccessReason", "Insufficient folder access"},
     {"requestFolderAccess", "Request folder access from Administrator/Manager."}},
    {EReason::eDeletedProject, L"deleted-proj", "projectName", {"projectDeletedReason", "Project deleted"},
     {"deletedProject", "Project has been deleted for the design. You can delete the external component or replace it "
                        "with something else."}},
    {EReason::eInactiveFolder, L"inactive-folder", "projectName",
     {"folderInactiveReason", "Parent project deleted for folder"},
     {"inactiveFolder", "Parent project has been deleted for the folder containing the design. You can delete the "
                        "external component or replace it with something else."}},
    {EReason::eViewerAccess, L"viewer-access", nullptr, {"viewerProjectAccess", "Insufficient project role: Viewer"},
     {"requestEditorRole", "Request Editor role from Project Admin"}},
    {EReason::eContentUnavailableConfig, L"cnt-unavail-config", nullptr,
     {"configContentNotAvalReason", "Configuration upload incomplete"},
     {"configUploadNotFinished",
      "Use <b>Resolve Component</b> to regenerate configurations and upload them to the cloud."}}};
// clang-format on

constexpr UIText controlledProject{"unarchiveControlledProject",
                                   "Contact the team administrator to unarchive the project."};
constexpr UIText componentAvailable{
    "compAvailstr", "Component available\nUse Modify > Compute Unresolved to resolve and recompute assembly."};
constexpr UIText reloadRequired{"reloadRequiredStr",
                                "Reload required\nClose and reopen this design to reload the unresolved components "
                                "that are now available in this assembly."};
constexpr UIText twoLines{"Str1And2", "%1%\n%2%"}, withColon{"Str1Col2", "%1%: %2%"},
    twoSentences{"Str1Dot2", "%1%.\n%2%."};

// A value without a row, such as eNoReason, gets the row of eUnknown, so there is a result for any
// argument.
const ReasonEntry& entryOf(EReason reason) {
  for (const ReasonEntry& entry : reasonEntries)
    if (entry.reason == reason) return entry;
  return reasonEntries[0];
}

std::wstring joined(const UIText& format, const std::wstring& first, const std::wstring& second) {
  return formatText(format.localized(), first, second);
}

// Empty for an unknown reason.
std::wstring reasonAndAction(const MissingLinkData& data) {
  const ReasonEntry& entry = entryOf(data.getReason());
  // Covers a record without a reason as well, since entryOf() has turned eNoReason into the row of
  // eUnknown. That row has no action, so the function must return before it localises one.
  if (entry.reason == EReason::eUnknown) return {};
  const std::wstring reason = entry.text.localized(), detail = data.extraData(entry.reason);
  // Puts the detail in the place of %1%: with userName "user1", eContentUnavailable gives "user1
  // saved the design, but their upload may not have finished".
  const std::wstring action = formatText(entry.action.localized(), detail);
  switch (entry.reason) {
    case EReason::eArchivedProject:
      if (data.getCommunityType() == L"CONTROLLED") return joined(twoLines, reason, controlledProject.localized());
      [[fallthrough]];
    // For this reason and the next, `detail` is projectType. With "OPEN" and the project name P1,
    // eNoProjectAccess gives "Insufficient project access: P1" and the action on a second line;
    // with another type the name is left out.
    case EReason::eNoProjectAccess:
    case EReason::eAccessRequested:
      if (detail == L"OPEN") return joined(withColon, reason, joined(twoLines, data.getProjectName(), action));
      return joined(twoLines, reason, action);
    case EReason::eSoftDeleted:
    case EReason::eNoFolderAccess: return joined(twoSentences, reason, action);
    case EReason::eContentUnavailable:
    case EReason::eViewerAccess: return joined(twoLines, reason, action);
    case EReason::eContentUnavailableConfig: return joined(withColon, reason, action);
    // The remaining reasons show their action alone. A reason that gets a row in the table but no
    // case here ends up here too, so its action must make sense by itself.
    default: return action;
  }
}
}

MissingLinkData::MissingLinkData() : m_pJson(std::make_shared<JSONNode>()) {}

MissingLinkData::MissingLinkData(const std::wstring& json) : m_pJson(std::make_shared<JSONNode>(ToHString(json))) {
  // Being valid JSON is not enough, since [1] or 5 would pass. Only the text of an object begins
  // with a brace, and the other functions need an object to read and set members.
  if (!m_pJson->isValid() || !convertToStr().starts_with('{')) m_pJson->reset("{}");
}

std::string MissingLinkData::convertToStr() const { return m_pJson->stringify(/*indented*/ false); }
std::wstring MissingLinkData::getAttribute(const std::string& key) const { return (*m_pJson)[key].asIString(); }
void MissingLinkData::setAttribute(const std::string& key, const std::wstring& value) { (*m_pJson)[key] = value; }
void MissingLinkData::setReason(EReason reason) { setAttribute("reason", entryOf(reason).code); }

// An absent code and an unfamiliar one are told apart: an empty record gives eNoReason, while a
// code such as "moved", which is in no row, gives eUnknown.
EReason MissingLinkData::getReason() const {
  const std::wstring code = getAttribute("reason");
  for (const ReasonEntry& entry : reasonEntries)
    if (entry.code == code) return entry.reason;
  return code.empty() ? EReason::eNoReason : EReason::eUnknown;
}

// The reason is the caller's choice and needn't be the one in the record: eNoProjectAccess reads
// projectType, eArchivedProject reads projectName, and eSoftDeleted, which has no member, gives an
// empty text.
std::wstring MissingLinkData::extraData(EReason reason) const {
  const char* const member = entryOf(reason).detail;
  return member ? getAttribute(member) : std::wstring();
}

std::wstring missingReasonUIString(EReason reason) { return entryOf(reason).text.localized(); }

std::wstring missingReasonAndActionUIString(const MissingLinkData& data) {
  const std::wstring text = reasonAndAction(data);
  return text.empty() ? missingReasonUIString(EReason::eUnknown) : text;
}

// A null link fails both tests and gives an empty text. A link can't be returning and missing at
// once, so the order of the two tests doesn't matter.
std::wstring missingReasonAndActionUIString(const std::shared_ptr<LinkInfo>& link) {
  if (isReturningXRefLink(link))
    return (link->isLinkedToConfiguration() ? reloadRequired : componentAvailable).localized();
  if (!isMissingXRefLink(link)) return {};
  const std::wstring text = reasonAndAction(link->unresolvedLinkReasonAndDetails());
  // The text is empty when the record's reason is absent or unknown. That is accepted for other
  // path types, but a link to a cloud file item is expected to have a known reason.
  QV_CHECK(!text.empty() || link->pathType() != LinkMgmtType::EPathType::eCloudFileItem, "false");
  return text;
}
}
