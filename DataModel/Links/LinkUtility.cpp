#include "DataModel/Links/LinkUtility.h"

#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/PathInfo.h"

#include <charconv>
#include <stdexcept>

namespace Qv {
namespace {
constexpr std::wstring_view xRefFolder = L"_XRef_";

bool containsIgnoreCase(std::wstring_view text, std::wstring_view part) {
  return std::search(text.begin(), text.end(), part.begin(), part.end(),
                     [](wchar_t a, wchar_t b) { return foldCase(a) == foldCase(b); }) != text.end();
}

// Takes the last component off the path and returns it.
std::wstring_view popComponent(std::wstring_view& path) {
  const auto slash = path.find_last_of(L"/\\");
  const auto name = slash == path.npos ? path : path.substr(slash + 1);
  path = slash == path.npos ? std::wstring_view() : path.substr(0, slash);
  return name;
}
}

bool LinkUtility::isReferencedFilePath(const std::wstring& path) {
  bool computed;
  return isReferencedFilePath(path, computed);
}

bool LinkUtility::isReferencedFilePath(const std::wstring& path, bool& computed) {
  computed = false;
  if (!containsIgnoreCase(path, xRefFolder)) return false;
  std::wstring_view rest = path;
  popComponent(rest);
  if (containsIgnoreCase(popComponent(rest), xRefFolder)) return true;
  const auto second = popComponent(rest);
  if (containsIgnoreCase(second, xRefFolder)) return true;
  computed = containsIgnoreCase(second, L"Computed");
  return computed && containsIgnoreCase(popComponent(rest), xRefFolder);
}

std::wstring LinkUtility::getContextFolderFilePath(const std::wstring& path) {
  if (!containsIgnoreCase(path, xRefFolder)) return {};
  std::wstring_view rest = path;
  popComponent(rest);
  const auto folder = popComponent(rest);
  return containsIgnoreCase(popComponent(rest), xRefFolder) ? std::wstring(folder) : std::wstring();
}

std::uint32_t LinkUtility::versionNumFromVersionURI(const std::string& uri) {
  constexpr std::string_view key = "version=";
  const std::size_t digits = uri.find_last_not_of("0123456789") + 1;  // 0 for an address of digits alone
  const bool isVersion = digits > key.size() && digits < uri.size() &&
                         std::string_view(uri).substr(0, digits).ends_with(key) &&
                         uri.find_first_of(" \t\n\v\f\r") == uri.npos;
  if (!isVersion) throw std::invalid_argument("Invalid Version URI.");
  std::uint32_t number = 0;
  if (std::from_chars(uri.data() + digits, uri.data() + uri.size(), number).ec != std::errc())
    throw std::out_of_range("The version number is too large.");
  return number;
}

std::uint64_t LinkUtility::filePathHash(const std::wstring& path) {
  if (path.empty()) return 0;
  std::uint64_t hash = 14695981039346656037u;  // FNV-1a over UTF-16, low byte first
  const auto addUnit = [&](std::uint32_t unit) {
    hash = (hash ^ (unit & 0xff)) * 1099511628211u;
    hash = (hash ^ (unit >> 8)) * 1099511628211u;
  };
  for (const wchar_t c : path) {
    const auto code = static_cast<std::uint32_t>(foldCase(c));
    if (code < 0x10000) {
      addUnit(code);
    } else {
      addUnit(0xd800 + ((code - 0x10000) >> 10 & 0x3ff));
      addUnit(0xdc00 + (code & 0x3ff));
    }
  }
  return hash;
}

std::wstring LinkUtility::trimmedPath(const std::wstring& path) {
  if (!PathInfo::subDirectoryOf(PathInfo::cloudCacheDirectory(/*create*/ false), path)) return path;
  for (std::size_t end = path.size(); end != std::wstring::npos && end > 0;) {
    const auto slash = path.find_last_of(L"/\\", end - 1);
    const auto begin = slash == std::wstring::npos ? 0 : slash + 1;
    if (path.compare(begin, end - begin, L"F") == 0) return end < path.size() ? path.substr(end + 1) : std::wstring();
    end = slash;
  }
  return path;
}
}
