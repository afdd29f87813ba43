/*
 * Compares texts by line, cleans names and looks up translated texts. A comparison splits both
 * texts into views of their lines, strips what they share at both ends and prints the rest.
 * Translations live in one table for the whole process, which many threads may read at once while
 * an addition waits for sole access.
 */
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
constexpr std::size_t kMaxLines = 50;  // the limit for each text in a difference

// The views point into the given text, which must outlive them. A final line break adds no empty
// line: "a\n" gives one line, "a\n\nb" gives three. A carriage return stays in its line, so a
// change of line endings counts as a difference.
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
  return result.empty() ? L"+ \r\n" : result;  // the texts differ only in the last line break
}

// Each control character or line separator becomes one space, so the length stays the same.
std::wstring sanitizeName(const std::wstring& name) {
  std::wstring result = name;
  for (wchar_t& c : result)
    if (c < 0x20 || (c >= 0x7F && c < 0xA0) || c == 0x2028 || c == 0x2029) c = L' ';
  return result;
}
}

namespace {
struct Translations {
  std::shared_mutex mutex;
  std::map<std::pair<std::string, std::string>, std::wstring> texts;  // each text is found by its table and its key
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
    // While no translation has been added, this saves building a key from two string copies.
    if (!texts.empty())
      if (auto found = texts.find({table, key}); found != texts.end()) return found->second;
  }
  return ToIString(defaultText);
}

// A later text for the same table and key replaces the earlier one.
void StringTable::add(const std::string& table, const std::string& key, const std::wstring& text) {
  const std::unique_lock lock(translations().mutex);
  translations().texts[{table, key}] = text;
}
}
