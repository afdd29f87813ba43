// The functions of LinkInfo that describe a link as text, and check whether it is valid.
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Offline/OfflineFileCache.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Text.h"

namespace Qv {
namespace {
// The enumerator's number is the position in the list, so the texts must follow the enumeration
// without gaps. With four texts, 3 gives the last one and 4 gives `otherwise`.
template <class Enum>
std::wstring enumeratorText(Enum value, std::initializer_list<const wchar_t*> texts, const wchar_t* otherwise) {
  const auto index = static_cast<std::size_t>(value);
  return index < texts.size() ? texts.begin()[index] : otherwise;
}
}

bool LinkInfo::isValid(std::wstring& reason) const {
  // The findings are gathered apart from `reason`, which may already hold text from the caller, so
  // that the result depends only on the faults found here.
  std::wstring findings;
  if (useCount() == 0) findings += L"LinkInfo: Zero use count. ";
  if (name().empty()) findings += L"LinkInfo: Empty name. ";
  // A link in any other state skips the path and cloud checks, since it need not have a resolved
  // path.
  if (status() == ELinkStatus::eFullyResolved) {
    const std::wstring resolved = resolvedToPath();
    if (resolved.empty()) {
      findings += L"LinkInfo: Status is fully resolved, but resolvedToPath is empty. ";
    } else {
      if (LinkUtility::fileName(resolved) == LinkUtility::fileName(fromPath()))
        findings += L"LinkInfo: ResolvedToPath same as owning document's path. ";
      if (pathType() == EPathType::eCloudFileItem) checkCloudLink(findings, reason);
    }
  }
  reason += findings;
  return findings.empty();
}

void LinkInfo::checkCloudLink(std::wstring& findings, std::wstring& reason) const {
  const IOfflineFileStatus* const offline = IOfflineFileStatus::instance();
  // Missing URNs are a fault only while the offline status object exists and doesn't report
  // eOffline.
  if (offline && offline->offlineStatus() != IOfflineFileStatus::eOffline &&
      (lineageUrn().empty() || versionUrn().empty()))
    findings += L"LinkInfo: Status is fully resolved but lineageURN/versionURN is empty. ";
  const std::wstring resolved = resolvedToPath();
  // getSharedPtrToSelf() isn't const, hence the cast. A back reference may lie outside the folder
  // of referenced files.
  if (!LinkUtility::isEIPBackReferenceLink(const_cast<LinkInfo*>(this)->getSharedPtrToSelf()) &&
      !LinkUtility::isReferencedFilePath(resolved)) {
    // This finding replaces the earlier ones and the caller's text, which is why `reason` is
    // passed in. The comparisons below still append to it.
    reason.clear();
    findings = L"ResolvedToPath is not in the XRef folder";
  }
  // The metadata of the file at the resolved path must name the same lineage and version as the
  // link's own attributes.
  if (DocumentMetaDataMgr::get()->lineageUri(resolved) != lineageUrn())
    findings += L"LinkInfo: LineageURI in the meta xx file does not match lineageURN in LinkInfo. ";
  if (DocumentMetaDataMgr::get()->versionUri(resolved) != versionUrn())
    findings += L"LinkInfo: VersionURI in the meta xx file does not match versionURN in LinkInfo. ";
}

std::wstring LinkInfo::linkTypeStr() const {
  return enumeratorText(linkType(), {L"eUnknown", L"eAuxiliary", L"eAssociative", L"eRequired", L"eDerived"},
                        L"Invalid Link Type");
}

std::wstring LinkInfo::linkStatusStr() const {
  return enumeratorText(status(), {L"Unknown", L"Fully Resolved", L"Partially Resolved", L"Unresolved"},
                        L"Invalid Link Status");
}

std::wstring LinkInfo::toString() const {
  QV_CHECK(pathType() != EPathType::eUnknown);
  std::wstring reason;
  const bool valid = isValid(reason);
  // One copy serves both the count and the list below, so they agree even if another thread
  // changes the attributes meanwhile.
  const Attributes all = attributes();
  std::wstring text = L"Name: " + name();
  const auto add = [&](const wchar_t* label, const std::wstring& value) { text += L"\n\t" + (label + value); };
  add(L"Valid: ", valid ? L"true" : L"false. " + reason);
  add(L"From Path: ", fromPath());
  add(L"To Path: ", toPath());
  add(L"Resolved To Path: ", resolvedToPath());
  add(L"Link Type: ", linkTypeStr());
  // eAbsolutePath has the same number as eAbsolute and so needs no text of its own: eRelative is 2
  // and finds the third text.
  add(L"Path Type: ", enumeratorText(pathType(), {L"Unknown", L"Absolute", L"Relative", L"No Path", L"Cloud"}, L""));
  add(L"Status: ", linkStatusStr());
  add(L"Time stamp: ", timeStamp());
  add(L"Use Count: ", std::to_wstring(useCount()));
  add(L"Persistent: ", m_bPersistent ? L"Yes" : L"No");
  add(L"Is Latest Version: ", m_bLatestVersion ? L"Yes" : L"No");
  add(L"Linked Document Current Version: ", std::to_wstring(cloudFileVersion()));
  add(L"Lastest Version Ready: ", m_bLatestVersionReady ? L"true" : L"false");
  add(L"Number of Attribues: ", std::to_wstring(all.size()));
  for (const auto& [key, value] : all) add(L"\t", formatText(L"%1%:, %2%", key, value));
  add(L"Is NonOrvidaDoc Link: ", m_bNonVelkornDocLink ? L"true" : L"false");
  return text + L"\r\n";
}
}
