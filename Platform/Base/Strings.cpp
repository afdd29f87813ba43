#include "Platform/Base/Strings.h"

#include "Platform/Base/Text.h"

#include <algorithm>
#include <map>
#include <mutex>
#include <shared_mutex>
#include <string_view>

namespace Qv {
namespace Strings {
namespace {
constexpr std::size_t kMaxLines = 50;  // of each text in a difference

std::vector<std::wstring_view> lines(std::wstring_view text) {
  std::vector<std::wstring_view> result;
  while (!text.empty()) {
    const std::size_t end = std::min(text.find(L'\n'), text.size());
    result.push_back(text.substr(0, end));
    text.remove_prefix(std::min(end + 1, text.size()));
  }
  return result;
}

void append(std::wstring& result, const wchar_t* mark, const std::vector<std::wstring_view>& lines, std::size_t begin,
            std::size_t end) {
  for (std::size_t i = begin; i < std::min(end, begin + kMaxLines); ++i) {
    std::wstring_view line = lines[i];
    if (line.ends_with(L'\r')) line.remove_suffix(1);
    result.append(mark).append(line).append(L"\r\n");
  }
}
}

std::wstring differences(const std::wstring& first, const std::wstring& second, const DifferenceOptions&) {
  if (first == second) return {};
  const std::vector<std::wstring_view> a = lines(first), b = lines(second);
  std::size_t begin = 0, endA = a.size(), endB = b.size();
  while (begin < endA && begin < endB && a[begin] == b[begin]) ++begin;
  while (endA > begin && endB > begin && a[endA - 1] == b[endB - 1]) --endA, --endB;
  std::wstring result;
  append(result, L"- ", a, begin, endA);
  append(result, L"+ ", b, begin, endB);
  return result.empty() ? L"+ \r\n" : result;  // they differ in the last line break alone
}

std::wstring sanitizeName(const std::wstring& name) {
  std::wstring result = name;
  for (wchar_t& c : result)
    if (c < 0x20 || (c >= 0x7F && c < 0xA0) || c == 0x2028 || c == 0x2029) c = L' ';
  return result;
}

namespace {
bool isOneQuotedItem(const std::wstring& text) {
  if (text.size() < 2 || text.front() != L'"') return false;
  std::size_t i = 1;
  for (; i < text.size() && text[i] != L'"'; ++i)
    if (text[i] == L'\\' && i + 1 < text.size() && (text[i + 1] == L'"' || text[i + 1] == L'\\')) ++i;
  return i == text.size() - 1;
}
}

std::wstring quoteForSpace(const std::wstring& text) {
  const bool plain = !text.empty() && text.front() != L'/' && text.find_first_of(L" \t\r\n\"()[]{}") == text.npos;
  if (plain || isOneQuotedItem(text)) return text;
  std::wstring quoted = L"\"";
  for (wchar_t c : text) {
    if (c == L'"' || c == L'\\') quoted += L'\\';
    quoted += c;
  }
  return quoted + L'"';
}

namespace {
// Written as '%' and two hex digits inside an item of a group, so that the group is one plain item of a command line.
constexpr std::string_view kEscaped = "%;()[]{}\"'/\\ \t\r\n\v\f";
constexpr std::string_view kHex = "0123456789ABCDEF";

bool unescape(std::string_view item, std::string& result) {
  for (std::size_t i = 0; i < item.size(); ++i) {
    if (item[i] != '%') {
      if (kEscaped.find(item[i]) != kEscaped.npos) return false;
      result += item[i];
      continue;
    }
    if (item.size() - i < 3) return false;
    const std::size_t high = kHex.find(item[i + 1]), low = kHex.find(item[i + 2]);
    if (high == kHex.npos || low == kHex.npos) return false;
    result += static_cast<char>(high << 4 | low);
    i += 2;
  }
  return true;
}
}

std::wstring groupStrings(const std::vector<std::wstring>& items) {
  std::string group;
  for (const std::wstring& item : items) {
    group += group.empty() ? '(' : ';';
    for (char c : ToHString(item)) {
      if (kEscaped.find(c) == kEscaped.npos) {
        group += c;
      } else {
        group.append({'%', kHex[c >> 4], kHex[c & 15]});
      }
    }
  }
  return ToIString(group.empty() ? "()" : group + ')');
}

bool ungroupStrings(const std::wstring& text, std::vector<std::wstring>& items) {
  const std::string narrow = ToHString(text);
  if (narrow.size() < 2 || narrow.front() != '(' || narrow.back() != ')') return false;
  std::string_view rest(narrow.data() + 1, narrow.size() - 2);
  std::vector<std::wstring> found;
  for (std::size_t end = 0; end != rest.npos && narrow != "()"; rest.remove_prefix(end == rest.npos ? 0 : end + 1)) {
    end = rest.find(';');
    std::string item;
    if (!unescape(rest.substr(0, end), item)) return false;
    found.push_back(ToIString(item));
  }
  items = std::move(found);
  return true;
}
}

namespace {
struct Translations {
  std::shared_mutex mutex;
  std::map<std::pair<std::string, std::string>, std::wstring> texts;  // by table and key
};
Translations& translations() {
  static Translations& translations = *new Translations;
  return translations;
}
}

std::wstring StringTable::getLocalizedString(const std::string& table, const std::string& key,
                                             const std::string& defaultText, bool) {
  {
    const std::shared_lock lock(translations().mutex);
    const auto& texts = translations().texts;
    if (!texts.empty())
      if (auto found = texts.find({table, key}); found != texts.end()) return found->second;
  }
  return ToIString(defaultText);
}

void StringTable::add(const std::string& table, const std::string& key, const std::wstring& text) {
  const std::unique_lock lock(translations().mutex);
  translations().texts[{table, key}] = text;
}
}
