#pragma once
// Comparisons of names that ignore letter case. Only A to Z count as letters, so that keys are the same on every
// machine.
#include <algorithm>
#include <string_view>

namespace Qv {
template <class C>
constexpr C foldCase(C c) noexcept {
  return c >= C('A') && c <= C('Z') ? c + C('a' - 'A') : c;
}

template <class Text>
Text foldedCase(Text text) {
  for (auto& c : text) c = foldCase(c);
  return text;
}

inline bool equalIgnoreCase(std::string_view a, std::string_view b) noexcept {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(), [](char x, char y) { return foldCase(x) == foldCase(y); });
}
inline bool equalIgnoreCase(std::wstring_view a, std::wstring_view b) noexcept {
  return std::equal(a.begin(), a.end(), b.begin(), b.end(),
                    [](wchar_t x, wchar_t y) { return foldCase(x) == foldCase(y); });
}
inline bool startsWithIgnoreCase(std::string_view text, std::string_view start) noexcept {
  return equalIgnoreCase(text.substr(0, start.size()), start);
}
inline bool startsWithIgnoreCase(std::wstring_view text, std::wstring_view start) noexcept {
  return equalIgnoreCase(text.substr(0, start.size()), start);
}
}
