#include "DataModel/Document/DocumentPathDecorator.h"

#include "Platform/Base/AppLog.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Time.h"

#include <algorithm>
#include <string_view>

namespace Qv {
namespace {
constexpr std::wstring_view virtualMarker = L"__vp__";

std::size_t startOfName(std::wstring_view path) { return path.find_last_of(L"/\\") + 1; }

std::size_t endOfStem(std::wstring_view path) {
  const std::wstring_view name = path.substr(startOfName(path));
  const std::size_t point = name == L"." || name == L".." ? name.npos : name.rfind(L'.');
  return point == name.npos ? path.size() : startOfName(path) + point;
}

std::wstring withoutMarkers(std::wstring_view text) {
  std::wstring result;
  while (!text.empty()) {
    const std::size_t end = text.starts_with(virtualMarker)
                                ? std::min(text.find_first_not_of(L"0123456789", virtualMarker.size()), text.size())
                                : 0;
    const bool isMarker = end > virtualMarker.size();
    if (!isMarker) result += text.front();
    text.remove_prefix(isMarker ? end : 1);
  }
  return result;
}
}

DocumentPathDecorator* DocumentPathDecorator::get() {
  static DocumentPathDecorator decorator;
  return &decorator;
}

std::wstring DocumentPathDecorator::encode(const std::wstring& path, const std::wstring& utcTime) const {
  if (utcTime.empty() || isVirtualPath(path)) return path;
  try {
    const std::int64_t seconds = Iso8601DateTime::epochTimeFromUTCString(ToHString(utcTime));
    std::wstring encoded = path;
    encoded.insert(endOfStem(path), std::wstring(virtualMarker) + std::to_wstring(seconds));
    std::replace(encoded.begin(), encoded.end(), L'\\', L'/');
    return encoded;
  } catch (const std::exception& e) {
    AppLogMgr::appLog(
        AppLogMgr::eFailure,
        std::string("[DocumentPathDecorator::encode] Exception while getting timestamps from time string") + e.what());
    return path;
  }
}

std::wstring DocumentPathDecorator::decode(const std::wstring& path) const { return withoutMarkers(path); }

bool DocumentPathDecorator::isVirtualPath(const std::wstring& path) const {
  const std::wstring stem = path.substr(startOfName(path), endOfStem(path) - startOfName(path));
  return withoutMarkers(stem) != stem;
}
}
