#pragma once
// New values for a link in a file on disk. An empty value replaces the old one, too.
#include <string>

namespace Qv {
struct UpdateLinkInfo {
  std::wstring linkName;
  std::wstring fromPath;
  std::wstring toPath;
  std::wstring resolvedToPath;
  std::wstring versionUrn;
  std::wstring lineageUrn;
  std::wstring displayName;  // the display name of the target
  bool operator==(const UpdateLinkInfo&) const = default;
};

struct LinkInfoDelta {
  std::wstring documentPath;  // for the caller; the function that changes the file ignores it
  std::wstring linkName;
  std::wstring fromPath;
  std::wstring toPath;
  std::wstring resolvedToPath;
  std::wstring versionUrn;
  std::wstring lineageUrn;
  std::wstring displayName;
};
}

template <>
struct std::hash<Qv::UpdateLinkInfo> {
  std::size_t operator()(const Qv::UpdateLinkInfo& update) const { return std::hash<std::wstring>()(update.linkName); }
};
