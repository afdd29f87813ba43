#include "DataModel/Links/LinkUtility.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentMgrImpl.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"
#include "Platform/Streams/Zip/AsideFile.h"

#include <boost/filesystem/operations.hpp>
#include <cwchar>
#include <filesystem>

namespace Qv {
namespace {
constexpr std::wstring_view xRefFolder = L"_XRef_";

// Whether the path names a file in the same folder. A path through other folders may lead over symbolic links.
bool isPlainName(std::wstring_view name) {
  return !name.empty() && name.front() != L'.' && name.find_first_of(L"/\\:") == name.npos;
}

// Removes the last component from the path, and returns it. Only paths from other systems have backslashes as
// separators.
std::wstring_view popComponent(std::wstring_view& path) {
  const wchar_t otherSeparator = path.starts_with(L'/') ? L'/' : L'\\';
  std::size_t start = path.size();
  while (start != 0 && path[start - 1] != L'/' && path[start - 1] != otherSeparator) --start;
  const std::wstring_view name = path.substr(start);
  path = path.substr(0, start == 0 ? 0 : start - 1);
  return name;
}

struct PlaceOfCopy {
  std::wstring_view base;     // the folder that contains "_XRef_"
  std::wstring_view context;  // the name of the context's folder, if the copy is edited in a context
  bool isComputed = false;
};

bool isXRefFolder(std::wstring_view name) { return equalIgnoreCase(name, xRefFolder); }

// Finds out whether the path is that of a copy, and where it lies. Users may give their folders similar names, such as
// "Hall_XREF_2024". So only "_XRef_" itself is a folder of copies, and any folder inside it belongs to a context.
std::optional<PlaceOfCopy> placeOfCopy(std::wstring_view path) {
  PlaceOfCopy place{path, {}};
  popComponent(place.base);
  std::wstring_view folder = popComponent(place.base);
  if (isXRefFolder(folder)) return place;
  if (folder.empty()) return std::nullopt;
  place.context = folder;
  folder = popComponent(place.base);
  if (isXRefFolder(folder)) return place;
  if (!equalIgnoreCase(folder, LinkUtility::ComputedFolderName) || !isXRefFolder(popComponent(place.base)))
    return std::nullopt;
  place.context = {};
  place.isComputed = true;
  return place;
}
}

bool LinkUtility::isReferencedFilePath(const std::wstring& path) { return placeOfCopy(path).has_value(); }

bool LinkUtility::isReferencedFilePath(const std::wstring& path, bool& computed) {
  const std::optional<PlaceOfCopy> place = placeOfCopy(path);
  computed = place && place->isComputed;
  return place.has_value();
}

std::wstring LinkUtility::getContextFolderFilePath(const std::wstring& path) {
  const std::optional<PlaceOfCopy> place = placeOfCopy(path);
  return place ? std::wstring(place->context) : std::wstring();
}

std::wstring LinkUtility::folderOfOriginal(const std::wstring& path) {
  if (const std::optional<PlaceOfCopy> place = placeOfCopy(path)) return std::wstring(place->base);
  std::wstring_view folder = path;
  popComponent(folder);
  return std::wstring(folder);
}

std::wstring LinkUtility::originalFilePath(const std::wstring& path) {
  bool isComputed = false;
  if (!isReferencedFilePath(path, isComputed)) return path;
  const Document* const document = DocumentMgr::get()->document(path);
  if (document && !document->originalPath().empty() && document->originalPath() != document->path())
    return document->originalPath();
  return PersistenceOptionGroup::referenceSpecificVersion() && !isComputed ? originalOfCopy(path) : path;
}

// The name of a cloud file's copy contains the local version. That is removed here, unless a file with the full name
// exists.
std::wstring LinkUtility::originalOfCopy(const std::wstring& path) {
  const boost::filesystem::path copy(path), folder(folderOfOriginal(path));
  const std::wstring uncut = (folder / copy.filename()).generic_wstring();
  const std::wstring stem = copy.stem().wstring();
  const std::size_t marker = stem.rfind(xRefPrefix_LocalV), digits = stem.find_last_not_of(L"0123456789") + 1;
  const bool hasVersion =
      marker != std::wstring::npos && marker + xRefPrefix_LocalV.size() == digits && digits < stem.size();
  if (!hasVersion || fileExists(uncut)) return uncut;
  return (folder / (stem.substr(0, marker) + copy.extension().wstring())).generic_wstring();
}

// After a symbolic link, ".." leads to the parent of the folder to which the link points, not to the folder that
// contains the link.
std::wstring LinkUtility::absolutePath(const std::wstring& path) {
  std::wstring absolute = absolutePathOf(path);
  if (absolute.find(L"/.") == std::wstring::npos && absolute.find(L"//") == std::wstring::npos) return absolute;
  if (const auto up = (absolute + L'/').rfind(L"/../"); up != std::wstring::npos)
    absolute = realPath(absolute.substr(0, up + 3)) + absolute.substr(up + 3);
  return ToIString(std::filesystem::path(ToHString(absolute)).lexically_normal().string());
}

std::wstring LinkUtility::realPath(const std::wstring& path) { return DocumentMgrImpl::fileKey(path); }

// Whether a relative path leaves a folder of the base and leads back into it.
static bool leadsBack(std::wstring_view base, std::wstring_view path) {
  std::wstring_view folder = base.substr(0, base.rfind(L'/') + 1), left;
  while (path.starts_with(L"../") && folder.size() > 1) {
    const std::size_t parent = folder.rfind(L'/', folder.size() - 2) + 1;
    left = folder.substr(parent);
    folder = folder.substr(0, parent);
    path.remove_prefix(3);
  }
  return !left.empty() && path.starts_with(left);
}

// The path may contain symbolic links, even in the folders that it has in common with the base.
std::wstring LinkUtility::relativePath(const std::wstring& base, const std::wstring& path) {
  boost::filesystem::path full, relative;
  if (!path.starts_with(L'/')) {  // the base may have moved into a folder that is part of the path
    const bool isFound = leadsBack(base, path) && PathInfo::getFullPathTo(base, path, full) &&
                         PathInfo::getRelativePathTo(base, full, relative);
    return isFound ? relative.generic_wstring() : std::wstring();
  }
  const std::wstring_view folderOfBase(base.data(), base.rfind(L'/') + 1);
  if (path.starts_with(folderOfBase) && isPlainName(std::wstring_view(path).substr(folderOfBase.size())))
    return path.substr(folderOfBase.size());
  std::wstring target = path;
  for (auto end = path.rfind(L'/'); end != 0 && end != std::wstring::npos; end = path.rfind(L'/', end - 1)) {
    if (base.starts_with(path.substr(0, end + 1))) break;
    const std::wstring folder = realPath(path.substr(0, end)) + L'/';
    if (!base.starts_with(folder)) continue;
    target = folder + path.substr(end + 1);
    break;
  }
  return PathInfo::getRelativePathTo(base, target, relative) ? relative.generic_wstring() : std::wstring();
}

std::wstring LinkUtility::fileName(const std::wstring& path) {
  std::wstring_view rest = path;
  return std::wstring(popComponent(rest));
}

bool LinkUtility::fileExists(const std::wstring& path) {
  boost::system::error_code error;
  return !path.empty() && (boost::filesystem::exists(path, error) || Zip::AsideFile::putBack(ToHString(path)));
}

bool LinkUtility::isSameFile(const std::wstring& a, const std::wstring& b) {
  boost::system::error_code error;
  return !a.empty() && (a == b || boost::filesystem::equivalent(a, b, error));
}

std::wstring LinkUtility::filePathOf(const Document* document) { return absolutePath(document->absolutePath()); }

std::wstring LinkUtility::originalPathOf(const Document* document) {
  const std::wstring& original = document->originalPath();
  return original.empty() || original == document->path() ? filePathOf(document) : absolutePath(original);
}

std::uint64_t LinkUtility::filePathHash(const std::wstring& path) {
  if (path.empty()) return 0;
  std::uint64_t hash = 14695981039346656037u;  // the hash is FNV-1a over the UTF-16 units, low byte first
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
    if (path.compare(begin, end - begin, FfolderName) == 0)
      return end < path.size() ? path.substr(end + 1) : std::wstring();
    end = slash;
  }
  return path;
}
}
