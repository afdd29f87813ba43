#pragma once
// The messages for users when a stored segment is of a version that can't be opened.
#include <cstdint>
#include <string>
#include <utility>
#include <vector>

namespace Qv {
class MetaType;
class SegmentImpl;

using VersionDetails = std::vector<std::pair<const wchar_t*, std::wstring>>;  // a pattern with "%1%", and its value

// Both throw. For a newer file, the error code ends with the software version that saved it.
[[noreturn]] void refuseVersion(std::wstring message, const VersionDetails& details, const std::string& code);
[[noreturn]] void refuseNewerVersion(const wchar_t* message, const VersionDetails& details, const SegmentImpl& segment);

// Appends the versions of the software that stored the segment and of this software.
VersionDetails withSoftwareVersions(VersionDetails details, const std::string& persistedVersion);
VersionDetails streamerVersions(const SegmentImpl& segment, std::uint32_t currentVersion);
VersionDetails metaTypeVersions(const SegmentImpl& segment, const MetaType& metaType, std::uint32_t persistedVersion);
std::string persistedSoftwareVersion(const SegmentImpl& segment);
}
