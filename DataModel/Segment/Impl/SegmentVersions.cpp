/*
 * Builds the texts and error codes shown when a stored segment can't be opened because of its
 * version, and throws them as exceptions. A caller first gathers details as pairs of pattern and
 * value, for the stream or for one meta type, and both kinds end with the two software versions.
 * The details then go to one of the refusing functions. The one for newer files also sets a global
 * error code and passes on to the general one.
 */
#include "DataModel/Segment/Impl/SegmentVersions.h"

#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/Utility/DataModelUtil.h"
#include "Platform/Base/SoftwareVersion.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/MetaType.h"

namespace Qv {
void refuseVersion(std::wstring message, const VersionDetails& details, const std::string& code) {
  message += L"\r\n";
  // Each detail gets a line of its own below a blank line. The message "M" with the pattern "Meta
  // Type: %1%" and the value "Wall" becomes "M", an empty line and "Meta Type: Wall".
  for (const auto& [pattern, value] : details) message += L"\r\n" + formatText(std::wstring(pattern), value);
  throw Exception(message, code);
}

void refuseNewerVersion(const wchar_t* message, const VersionDetails& details, const SegmentImpl& segment) {
  // The code is set before the call below, which doesn't return.
  ErrorCodeDefMgr::get()->setErrorCode(ErrorCodeDefMgr::DATA_MODEL_UNSUPPORTED_NEW_SCHEMA);
  refuseVersion(message, details, Utility::forwardCompatibilityPrefix + persistedSoftwareVersion(segment));
}

// The list is taken by value, so the caller's own list stays unchanged.
VersionDetails withSoftwareVersions(VersionDetails details, const std::string& persistedVersion) {
  details.emplace_back(L"Persisted Software version: %1%", ToIString(persistedVersion));
  details.emplace_back(L"Current Software version: %1%", ToIString(SoftwareVersion::currentSoftwareVersion()));
  return details;
}

VersionDetails streamerVersions(const SegmentImpl& segment, std::uint32_t currentVersion) {
  return withSoftwareVersions(
      {{L"Persisted Segment streamer version: %1%", std::to_wstring(segment.persistedVersion())},
       {L"Current Segment streamer version: %1%", std::to_wstring(currentVersion)}},
      persistedSoftwareVersion(segment));
}

VersionDetails metaTypeVersions(const SegmentImpl& segment, const MetaType& metaType, std::uint32_t persistedVersion) {
  return withSoftwareVersions({{L"Meta Type: %1%", ToIString(metaType.name())},
                               {L"Persisted Meta Type version: %1%", std::to_wstring(persistedVersion)},
                               {L"Current Meta Type version: %1%", std::to_wstring(metaType.version())}},
                              persistedSoftwareVersion(segment));
}

std::string persistedSoftwareVersion(const SegmentImpl& segment) {
  return SoftwareVersion::versionString(segment.lastSavedSoftwareVersion().versionNumber());
}
}
