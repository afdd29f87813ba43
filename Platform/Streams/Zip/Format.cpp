/*
 * Turns times and names into the form a package stores, and refuses lists of entries that
 * contradict each other. The reader sends names without the UTF-8 flag through utf8Name before
 * cleanName, while the writer only cleans them. Both run checkEntries once the offsets are known.
 */
#include "Platform/Streams/Zip/Format.h"

#include "Platform/Base/Ascii.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Zip/File.h"

#include <algorithm>
#include <ctime>
#include <string_view>
#include <unordered_set>

namespace Qv::Zip {
// Packs the local time into 32 bits, with the years since 1980 from bit 25 up and the seconds
// halved: a tm_year of 124 is stored as 44, and 45 seconds as 22.
std::uint32_t dosTime() {
  const std::time_t now = std::time(nullptr);
  std::tm time{};
  ::localtime_r(&now, &time);
  return static_cast<std::uint32_t>((time.tm_year - 80) << 25 | (time.tm_mon + 1) << 21 | time.tm_mday << 16 |
                                    time.tm_hour << 11 | time.tm_min << 5 | time.tm_sec / 2);
}

// Most tools write UTF-8 without saying so. A name that is no UTF-8 is in the format's own code page 437, which adds
// these characters to ASCII.
std::string utf8Name(std::string name) {
  constexpr std::wstring_view upper =
      L"ÇüéâäàåçêëèïîìÄÅÉæÆôöòûùÿÖÜ¢£¥₧ƒáíóúñÑªº¿⌐¬½¼¡«»░▒▓│┤╡╢╖╕╣║╗╝╜╛┐└┴┬├─┼╞╟╚╔╩╦╠═╬╧╨╤╥╙╘╒╓╫╪┘┌█▄▌▐▀"
      L"αßΓπΣσµτΦΘΩδ∞φε∩≡±≥≤⌠⌡÷≈°∙·√ⁿ²■\u00a0";
  static_assert(upper.size() == 128);
  if (isAscii(name) || ToHString(ToIString(name)) == name) return name;
  std::wstring text;
  // A negative char is a byte from 0x80 up: 0x81 is -127 and takes index 1, 'ü'.
  for (const char c : name) text += c < 0 ? upper[static_cast<std::size_t>(c + 128)] : static_cast<wchar_t>(c);
  return ToHString(text);
}

std::string cleanName(std::string name) {
  std::replace(name.begin(), name.end(), '\\', '/');
  name.erase(0, std::min(name.find_first_not_of('/'), name.size()));
  // Some tools pack the folder "." with all that is in it.
  while (name.starts_with("./") && name.size() > 2) name.erase(0, 2);
  if (name == "./") return name;
  const bool hasDrive = name.size() > 1 && name[1] == ':';
  if (name.empty() || name.size() > max16 || name.find('\0') != name.npos || hasDrive) throw Error("Bad part name");
  for (std::size_t begin = 0; begin < name.size();) {
    const std::size_t end = std::min(name.find('/', begin), name.size());
    const std::string_view step(name.data() + begin, end - begin);
    if (step.empty() || step == "." || step == "..") throw Error("Bad part name");
    // A '/' at the end moves `begin` past the size and ends the loop, so "docs/" passes, while
    // "a//b" has an empty step and throws.
    begin = end + 1;
  }
  return name;
}

void checkEntries(const std::vector<Entry>& entries) {
  std::vector<const Entry*> order;
  order.reserve(entries.size());
  for (const Entry& entry : entries) order.push_back(&entry);

  std::sort(order.begin(), order.end(), [](auto* a, auto* b) { return a->offset < b->offset; });
  for (std::size_t i = 1; i < order.size(); ++i) {
    // Sorting keeps this unsigned difference from wrapping. After a part at 0 with 70 packed
    // bytes, the next may start at 100 at the earliest; names and extra fields aren't counted.
    if (order[i]->offset - order[i - 1]->offset < partHeadSize + order[i - 1]->packed) throw Error("Parts overlap");
  }
  std::unordered_set<std::string_view> names(entries.size());
  for (const Entry& entry : entries) {
    if (!names.insert(entry.name).second) throw Error("Two parts have the name " + entry.name);
  }
}
}
