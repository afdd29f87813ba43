// Cloud identifiers:  lineage = ... "dm.lineage:" id      version = ... "fs.file:vf." id "?version=" number
#include "DataModel/Links/LinkInfo.h"
#include "DataModel/Links/LinkUtility.h"
#include "Platform/Base/Text.h"
#include "Platform/Graph/Graph.h"

#include <boost/algorithm/string/replace.hpp>
#include <boost/lexical_cast/try_lexical_convert.hpp>
#include <charconv>
#include <stdexcept>

namespace Qv {
namespace {
constexpr const char* lineageMarker = "dm.lineage:";
constexpr const char* versionMarker = "fs.file:vf.";
}

bool LinkUtility::isLineageURI(const std::string& uri) { return uri.find(lineageMarker) != std::string::npos; }
bool LinkUtility::isVersionURI(const std::string& uri) { return uri.find(versionMarker) != std::string::npos; }
bool LinkUtility::isLineageURIOrVersionURI(const std::string& uri) { return isLineageURI(uri) || isVersionURI(uri); }

// "x.dm.lineage:abc" with version 3 becomes "x.fs.file:vf.abc?version=3". The suffix is added even
// if the marker does not occur.
std::string LinkUtility::lineageURItoVersionURI(const std::string& uri, const int& version) {
  return boost::algorithm::replace_all_copy(uri, lineageMarker, versionMarker) + "?version=" + std::to_string(version);
}

std::string LinkUtility::versionURItoLineageURI(const std::string& uri) { return GDXUtility::lineageOf(uri); }

std::wstring LinkUtility::versionURItoLineageURI(const std::wstring& uri) {
  return ToIString(versionURItoLineageURI(ToHString(uri)));
}

std::uint32_t LinkUtility::versionNumFromVersionURI(const std::string& uri) {
  constexpr std::string_view key = "version=";
  const std::size_t digits = uri.find_last_not_of("0123456789") + 1;  // this is 0 when the URI has only digits
  // For "vf.abc?version=12", `digits` is 15 and the size is 17, so the number is "12". Something
  // must stand before the key: "version=12" alone gives 8, which is not greater than the key's
  // size, and is refused.
  const bool isVersion = digits > key.size() && digits < uri.size() &&
                         std::string_view(uri).substr(0, digits).ends_with(key) &&
                         uri.find_first_of(" \t\n\v\f\r") == uri.npos;
  if (!isVersion) throw std::invalid_argument("Invalid Version URI.");
  std::uint32_t number = 0;
  // At least one digit is certain here, so only a number above 4294967295 can fail.
  if (std::from_chars(uri.data() + digits, uri.data() + uri.size(), number).ec != std::errc())
    throw std::out_of_range("stoul argument out of range");
  return number;
}

// The number follows the last '=', but the text ends before the first one: "a=b=7" gives "a" and
// 7. The number is read as signed, so 2147483648 is refused. On failure both outputs are reset, to
// an empty text and 0.
bool LinkUtility::getVersionStrAndNumber(const std::string& text, std::string& versionText, std::uint32_t& number) {
  const std::size_t last = text.rfind('=');
  std::int32_t value = 0;
  const bool hasNumber =
      last != std::string::npos && boost::conversion::try_lexical_convert(text.substr(last + 1), value);
  versionText = hasNumber ? text.substr(0, text.find('=')) : std::string();
  number = hasNumber ? static_cast<std::uint32_t>(value) : 0;
  return hasNumber;
}

// A link with the display name "Wheel" and cloud version 3 gives "Wheel v3".
std::wstring LinkUtility::getDisplayNameWithVersion(const std::shared_ptr<LinkInfo>& link) {
  return formatText(L"%1% v%2%", getDisplayNameWithoutVersion(link), link->cloudFileVersion());
}

std::wstring LinkUtility::getDisplayNameWithoutVersion(const std::shared_ptr<LinkInfo>& link) {
  return link->attributeValue(DocDisplayNameAttribute);
}
}
