// Free texts as XML names. A character that XML doesn't allow at its place is written as a group: "_x0020_", or
// "_x0001F527_" beyond 16 bits. An underscore that would read like the start of a group is written as a group itself.
#include "Platform/Streams/XmlNames.h"

#include "Platform/Base/Text.h"
#include "Platform/Streams/Xml.h"

#include <algorithm>
#include <cstdint>
#include <iterator>

namespace Qv {
namespace {
constexpr struct {
  std::uint32_t first, last;
} kNameStarts[] = {{0xC0, 0xD6},     {0xD8, 0xF6},     {0xF8, 0x2FF},    {0x370, 0x37D},
                   {0x37F, 0x1FFF},  {0x200C, 0x200D}, {0x2070, 0x218F}, {0x2C00, 0x2FEF},
                   {0x3001, 0xD7FF}, {0xF900, 0xFDCF}, {0xFDF0, 0xFFFD}, {0x10000, 0xEFFFF}};

bool startsName(std::uint32_t c) {
  if (c < 0x80) return (c | 32) - 'a' < 26 || c == '_' || c == ':';
  return std::any_of(std::begin(kNameStarts), std::end(kNameStarts),
                     [c](const auto& range) { return c >= range.first && c <= range.last; });
}
bool continuesName(std::uint32_t c) {
  return startsName(c) || c - '0' < 10 || c == '-' || c == '.' || c == 0xB7 || (c >= 0x300 && c <= 0x36F) ||
         (c >= 0x203F && c <= 0x2040);
}

// The length of the group like "_x0020_" that begins at this place, and the character for which it stands. 0 when there
// is no group.
std::size_t groupAt(const std::wstring& text, std::size_t place, wchar_t& character) {
  if (text.compare(place, 2, L"_x") != 0) return 0;
  const std::size_t end = text.find(L'_', place + 1), digits = end - place - 2;
  if (end == text.npos || (digits != 4 && digits != 8)) return 0;
  std::uint32_t value = 0;
  for (std::size_t i = place + 2; i < end; ++i) {
    const std::size_t digit = std::wstring_view(L"0123456789ABCDEF").find(text[i]);
    if (digit == std::wstring_view::npos) return 0;
    value = value << 4 | static_cast<std::uint32_t>(digit);
  }
  character = static_cast<wchar_t>(value);
  return end + 1 - place;
}

bool isAllowed(const std::wstring& text, std::size_t place) {
  wchar_t ignored;
  const auto c = static_cast<std::uint32_t>(text[place]);
  return (place ? continuesName(c) : startsName(c)) && (c != '_' || groupAt(text, place, ignored) == 0);
}
}

bool isXmlName(const std::wstring& text) {
  return !text.empty() && startsName(static_cast<std::uint32_t>(text[0])) &&
         std::all_of(text.begin(), text.end(), [](wchar_t c) { return continuesName(static_cast<std::uint32_t>(c)); });
}

bool isSimpleXmlName(const std::string& text) {
  const auto isLetter = [](unsigned char c) { return (c | 32u) - 'a' < 26; };
  return !text.empty() && isLetter(text[0]) &&
         std::all_of(text.begin(), text.end(), [&](unsigned char c) { return isLetter(c) || c - unsigned{'0'} < 10; });
}

bool isPlainXmlName(const std::wstring& text) {
  for (std::size_t i = 0; i < text.size(); ++i)
    if (!isAllowed(text, i)) return false;
  return true;
}

std::wstring xmlName(const std::wstring& text) {
  std::wstring name;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (isAllowed(text, i)) {
      name += text[i];
      continue;
    }
    const auto c = static_cast<std::uint32_t>(text[i]);
    name += L"_x";
    for (int shift = c > 0xFFFF ? 28 : 12; shift >= 0; shift -= 4) name += L"0123456789ABCDEF"[c >> shift & 15];
    name += L'_';
  }
  return name;
}

std::string xmlName(const std::string& text) {
  return isSimpleXmlName(text) ? text : ToHString(xmlName(ToIString(text)));
}

std::wstring fromXmlName(const std::wstring& name) {
  std::wstring text;
  for (std::size_t i = 0; i < name.size();) {
    wchar_t c = name[i];
    i += std::max<std::size_t>(groupAt(name, i, c), 1);
    text += c;
  }
  return text;
}
}
