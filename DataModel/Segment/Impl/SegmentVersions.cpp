#include "DataModel/Segment/Impl/SegmentVersions.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "Platform/Base/SoftwareVersion.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"

namespace Qv {
void refuseVersion(std::wstring message, const VersionDetails& details, const std::string& code) {
  message += L"\r\n";
  for (const auto& [pattern, value] : details) message += L"\r\n" + formatText(std::wstring(pattern), value);
  throw Exception(message, code);
}

void refuseNewerVersion(const wchar_t* message, const VersionDetails& details, const std::string& softwareVersion) {
  ErrorCodeDefMgr::get()->setErrorCode(ErrorCodeDefMgr::DATA_MODEL_UNSUPPORTED_NEW_SCHEMA);
  refuseVersion(message, details, "Forward compatibility is not supported:" + softwareVersion);
}

VersionDetails withSoftwareVersions(VersionDetails details, const std::string& persistedVersion) {
  details.emplace_back(L"Persisted Software version: %1%", ToIString(persistedVersion));
  details.emplace_back(L"Current Software version: %1%", ToIString(SoftwareVersion::currentSoftwareVersion()));
  return details;
}
}
