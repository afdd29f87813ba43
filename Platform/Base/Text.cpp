/*
 * Converts between wide, UTF-8 and UTF-16 text, turns values into text for message patterns, and
 * holds small helpers for numbers and the locale. Pattern values are first made into UTF-8 strings
 * by the formatValue overloads and then put in place by format. The number conversions here don't
 * depend on the locale. Code that does can hold a LocaleSwitchToClassic, whose scopes share one
 * counter across the process.
 */
#include "Platform/Base/Text.h"

#include "Platform/Base/Ascii.h"

#include <algorithm>
#include <boost/lexical_cast/bad_lexical_cast.hpp>
#include <boost/nowide/convert.hpp>
#include <charconv>
#include <cmath>
#include <cstddef>
#include <cstdint>
#include <locale>
#include <mutex>
#include <system_error>

namespace Qv {
namespace {
constexpr wchar_t kReplacement = 0xFFFD;

// For functions whose loops are of unknown length: at -O2 the compiler uses vector instructions for them only if told.
#define QV_VECTORISED [[gnu::optimize("vect-cost-model=dynamic")]]

bool isHighSurrogate(std::uint32_t c) { return (c & 0xFFFFFC00) == 0xD800; }
bool isLowSurrogate(std::uint32_t c) { return (c & 0xFFFFFC00) == 0xDC00; }
}

// Plain ASCII has the same codes in both forms, so it is copied character by character; only other
// text pays for real UTF-8 decoding.
QV_VECTORISED std::wstring ToIString(const std::string& text) {
  return isAscii(text) ? std::wstring(text.begin(), text.end()) : boost::nowide::widen(text);
}

QV_VECTORISED std::string ToHString(const std::wstring& text) {
  return isAscii(text) ? std::string(text.begin(), text.end()) : boost::nowide::narrow(text);
}

std::u16string toUtf16(const std::wstring& text) {
  std::u16string result;
  result.reserve(text.size());
  for (wchar_t wide : text) {
    auto c = static_cast<std::uint32_t>(wide);
    if (c > 0x10FFFF) c = kReplacement;
    if (c < 0x10000) {
      result += static_cast<char16_t>(c);
    } else {
      // 0xD7C0 is 0xD800 less 0x40, which takes off the 0x10000 that surrogate pairs leave out.
      // U+1F600 gives 0xD7C0 + 0x7D = 0xD83D and then 0xDC00 | 0x200 = 0xDE00.
      result += static_cast<char16_t>(0xD7C0 + (c >> 10));
      result += static_cast<char16_t>(0xDC00 | (c & 0x3FF));
    }
  }
  return result;
}

std::wstring fromUtf16(const std::u16string& text) {
  std::wstring result;
  result.reserve(text.size());
  for (std::size_t i = 0; i < text.size(); ++i) {
    std::uint32_t c = text[i];
    // Joins a pair into one character and skips its second half: 0xD83D and 0xDE00 give 0x1F600. A
    // surrogate without its partner is passed on unchanged.
    if (isHighSurrogate(c) && i + 1 < text.size() && isLowSurrogate(text[i + 1]))
      c = 0x10000 + ((c & 0x3FF) << 10) + (text[++i] & 0x3FF);
    result += static_cast<wchar_t>(c);
  }
  return result;
}

namespace Detail {
std::string formatValue(const std::string& text) { return text; }
std::string formatValue(const std::wstring& text) { return ToHString(text); }
std::string formatValue(const char* text) { return text ? text : ""; }
std::string formatValue(const wchar_t* text) { return text ? ToHString(text) : std::string(); }
std::string formatValue(char c) { return {c}; }
std::string formatValue(wchar_t c) { return ToHString({c}); }

std::string formatValue(const void* address) {
  // Room for the prefix and two hex digits for each byte. There is no closing zero, since the
  // string is built from a start and an end.
  char text[2 + 2 * sizeof address] = {'0', 'x'};
  return {text, std::to_chars(text + 2, std::end(text), reinterpret_cast<std::uintptr_t>(address), 16).ptr};
}

std::string formatValue(double value) {
  char text[32];
  // Six significant digits, with an exponent for large numbers: 1234567 becomes 1.23457e+06.
  return {text, std::to_chars(text, std::end(text), value, std::chars_format::general, 6).ptr};
}

// "%1%" is the first value and "%%" a percent sign. Any other percent sign stands for itself.
std::string format(const std::string& pattern, std::initializer_list<std::string> values) {
  std::string text;
  const char *at = pattern.data(), *end = at + pattern.size();
  while (at != end) {
    const char* const next = std::find(at, end, '%');
    text.append(at, next);
    if (next == end) break;
    std::size_t number = 0;
    // Without digits, stop stays right behind the percent sign, which is how "%%" is told from
    // "%1%". In "50% off" no second sign follows, so the first is kept and reading goes on behind
    // it.
    const char* const stop = std::from_chars(next + 1, end, number).ptr;
    if (stop != end && *stop == '%') {
      if (stop == next + 1) text += '%';
      // A number without a value, such as "%3%" with two values, vanishes from the text. Inserted
      // values aren't searched for percent signs.
      if (number > 0 && number <= values.size()) text += values.begin()[number - 1];
      at = stop + 1;
    } else {
      text += '%';
      at = next + 1;
    }
  }
  return text;
}
}

namespace Utility {
unsigned int toUnsigned(const std::string& text) {
  const char* begin = text.data();
  const char* end = begin + text.size();
  const bool negative = begin != end && *begin == '-';
  if (begin != end && (*begin == '-' || *begin == '+')) ++begin;
  unsigned int value = 0;
  const auto [stop, error] = std::from_chars(begin, end, value);
  if (error != std::errc() || stop != end) throw boost::bad_lexical_cast(typeid(std::string), typeid(unsigned int));
  // A minus sign wraps around instead of failing: "-1" gives the largest unsigned value. Empty
  // text, trailing characters and numbers out of range have thrown by now.
  return negative ? 0 - value : value;
}

bool essentiallyEqual(double a, double b) {
  // Equal infinities must be caught here, because their difference is not a number.
  if (a == b) return true;
  const double difference = std::fabs(a - b);
  // The tolerance is 1e-12 up to magnitude 1 and grows with the values beyond that: at 1000000 it
  // is 1e-6. An infinity or NaN on just one side fails the finite check.
  return std::isfinite(difference) && difference <= 1e-12 * std::fmax(1, std::fmax(std::fabs(a), std::fabs(b)));
}

namespace {
// Scopes of several threads overlap: the first one switches the locale, and the last one to end restores it.
struct LocaleSwitch {
  std::mutex mutex;
  int scopes = 0;
  std::locale before;
};
LocaleSwitch& localeSwitch() {
  static LocaleSwitch& state = *new LocaleSwitch;
  return state;
}
}

LocaleSwitchToClassic::LocaleSwitchToClassic() {
  LocaleSwitch& state = localeSwitch();
  const std::lock_guard lock(state.mutex);
  // Only the outermost scope may save the locale; a later one would save the classic locale and
  // lose the one to restore.
  if (state.scopes++) return;
  state.before = std::locale();
  if (state.before != std::locale::classic()) std::locale::global(std::locale::classic());
}

LocaleSwitchToClassic::~LocaleSwitchToClassic() {
  LocaleSwitch& state = localeSwitch();
  const std::lock_guard lock(state.mutex);
  if (--state.scopes == 0 && state.before != std::locale::classic()) std::locale::global(state.before);
}
}
}
