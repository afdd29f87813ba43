// Splits a command line, and makes texts fit for one. An item starts at each character that is not blank:
//
//   item   = quoted | json | flag | plain
//   quoted = '"' { '\"' | '\\' | any } '"'           a parameter, also when empty
//   json   = '{' or '[' ... the matching bracket     a parameter, kept as typed
//   flag   = '/' { any but '/' }                     up to a blank or a quote; with another '/' in it, it is a path
//   plain  = { any }                                 up to a blank or a quote
//
//   group  = '(' text { ';' text } ')'               one plain item; special characters as '%' and two hex digits
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TextCommand.h"

#include <algorithm>
#include <string_view>

namespace Qv {
namespace {
constexpr const wchar_t* blanks = L" \t\r\n\f\v";
constexpr const wchar_t* itemEnds = L" \t\r\n\f\v\"";
constexpr std::string_view groupSpecials = "%;()[]{}\"/\\ \t\r\n\f\v";

// Reads the item whose opening quote stands at `begin`. Returns the place of the closing quote, or the end of the text.
std::size_t readQuoted(const std::wstring& text, std::size_t begin, std::wstring& content) {
  std::size_t i = begin + 1;
  for (; i < text.size() && text[i] != L'"'; ++i) {
    if (text[i] == L'\\' && i + 1 < text.size() && (text[i + 1] == L'"' || text[i + 1] == L'\\')) ++i;
    content += text[i];
  }
  return i;
}

// Returns the place behind the bracket that matches the one at `begin`, or the end of the text.
std::size_t jsonEnd(const std::wstring& text, std::size_t begin) {
  int depth = 0;
  std::wstring skipped;
  for (std::size_t i = begin; i < text.size(); ++i) {
    const wchar_t c = text[i];
    if (c == L'"') i = readQuoted(text, i, skipped);
    if (c == L'{' || c == L'[') ++depth;
    if ((c == L'}' || c == L']') && --depth == 0) return i + 1;
  }
  return text.size();
}

bool isOneQuotedItem(const std::wstring& text) {
  std::wstring content;
  return text.size() > 1 && text.front() == L'"' && readQuoted(text, 0, content) == text.size() - 1;
}

int hexDigit(char c) {
  const auto digit = std::string_view("0123456789ABCDEF").find(c >= 'a' && c <= 'f' ? static_cast<char>(c - 32) : c);
  return digit == std::string_view::npos ? -1 : static_cast<int>(digit);
}

bool decodeGroupItem(const std::string& text, std::wstring& item) {
  std::string decoded;
  for (std::size_t i = 0; i < text.size(); ++i) {
    if (text[i] == '%') {
      const int high = i + 2 < text.size() ? hexDigit(text[i + 1]) : -1;
      const int low = high < 0 ? -1 : hexDigit(text[i + 2]);
      if (low < 0) return false;
      decoded += static_cast<char>(high * 16 + low);
      i += 2;
    } else if (groupSpecials.find(text[i]) != std::string_view::npos) {
      return false;
    } else {
      decoded += text[i];
    }
  }
  item = ToIString(decoded);
  return true;
}
}

TextCommandParameters TextCommandParameters::parse(const std::wstring& text) {
  TextCommandParameters result;
  std::size_t begin = 0;
  while ((begin = text.find_first_not_of(blanks, begin)) != std::wstring::npos) {
    std::size_t end;
    if (text[begin] == L'"') {
      std::wstring content;
      end = std::min(readQuoted(text, begin, content) + 1, text.size());
      result.addParameter(std::move(content));
    } else if (text[begin] == L'{' || text[begin] == L'[') {
      end = jsonEnd(text, begin);
      result.addParameter(text.substr(begin, end - begin));
    } else {
      end = std::min(text.find_first_of(itemEnds, begin), text.size());
      std::wstring item = text.substr(begin, end - begin);
      if (item.size() > 1 && item.rfind(L'/') == 0)
        result.addFlag(item.substr(1));
      else
        result.addParameter(std::move(item));
    }
    begin = end;
  }
  return result;
}

std::wstring Strings::quoteForSpace(const std::wstring& text) {
  if (isOneQuotedItem(text)) return text;  // callers also pass paths that are quoted already
  if (!text.empty() && text.front() != L'/' && text.find_first_of(L" \t\r\n\f\v\"[]{}()") == std::wstring::npos)
    return text;
  std::wstring quoted = L"\"";
  for (wchar_t c : text) {
    if (c == L'"' || c == L'\\') quoted += L'\\';
    quoted += c;
  }
  return quoted + L'"';
}

std::wstring Strings::groupStrings(const std::vector<std::wstring>& items) {
  std::string group;
  for (const std::wstring& item : items) {
    group += group.empty() ? '(' : ';';
    for (char c : ToHString(item)) {
      if (groupSpecials.find(c) == std::string_view::npos) {
        group += c;
      } else {
        constexpr const char* digits = "0123456789ABCDEF";
        group += {'%', digits[c >> 4], digits[c & 15]};  // all of them are ASCII
      }
    }
  }
  return ToIString(group.empty() ? "()" : group + ')');
}

bool Strings::ungroupStrings(const std::wstring& text, std::vector<std::wstring>& items) {
  if (text.size() < 2 || text.front() != L'(' || text.back() != L')') return false;
  std::vector<std::wstring> found;
  const std::string inner = ToHString(text.substr(1, text.size() - 2));
  for (std::size_t begin = 0; !inner.empty() && begin <= inner.size();) {
    const std::size_t end = std::min(inner.find(';', begin), inner.size());
    if (!decodeGroupItem(inner.substr(begin, end - begin), found.emplace_back())) return false;
    begin = end + 1;
  }
  items = std::move(found);
  return true;
}
}
