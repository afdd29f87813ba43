/*
 * Turns the name of a folder or part into one step of an entry path and back. toEntryName escapes
 * separators, control characters, colons and '%' itself, so a step never holds a '/' that would
 * split it. fromEntryName undoes just that and keeps other text as it stands.
 */
#include "Platform/Streams/ZipNames.h"

#include "Platform/Base/Text.h"

#include <algorithm>

namespace Qv {
namespace {
constexpr char digits[] = "0123456789ABCDEF";

bool isSpecial(char c) { return (c >= 0 && c < ' ') || c == '\x7f' || c == '/' || c == '\\' || c == ':' || c == '%'; }

void escape(std::string& to, char c) {
  to += '%';
  to += digits[(c >> 4) & 15];
  to += digits[c & 15];
}

int digit(char c) {
  const auto at = std::string_view(digits).find(c);
  return at == std::string_view::npos || c == '\0' ? -1 : static_cast<int>(at);
}
}

// The names "." and ".." are escaped dot by dot, so ".." becomes "%2E%2E", while "a.b" stays. "1/2
// inch" becomes "1%2F2 inch".
std::string toEntryName(const std::wstring& name) {
  std::string text = ToHString(name);
  const bool dots = text == "." || text == "..";
  if (!dots && std::none_of(text.begin(), text.end(), isSpecial)) return text;
  std::string escaped;
  for (char c : text) {
    if (dots || isSpecial(c)) {
      escape(escaped, c);
    } else {
      escaped += c;
    }
  }
  return escaped;
}

std::wstring fromEntryName(std::string_view step) {
  if (step == "%2E") return L".";
  if (step == "%2E%2E") return L"..";
  if (step.find('%') == step.npos) return ToIString(std::string(step));
  std::string text;
  for (std::size_t i = 0; i < step.size(); ++i) {
    const bool escaped = step[i] == '%' && i + 2 < step.size();
    const int high = escaped ? digit(step[i + 1]) : -1, low = escaped ? digit(step[i + 2]) : -1;
    const char c = static_cast<char>(high * 16 + low);
    // "%2F" becomes '/', but "%41" stays, since 'A' is never escaped.
    if (high >= 0 && low >= 0 && isSpecial(c)) {
      text += c;
      i += 2;
    } else {
      text += step[i];
    }
  }
  return ToIString(text);
}
}
