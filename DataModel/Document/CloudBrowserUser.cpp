/*
 * Derives a user's initials from the given and family names, then from the display name, and at
 * last from a localized "?".
 */
#include "DataModel/Document/CloudBrowserUser.h"

#include "Platform/Base/Strings.h"

#include <cwctype>

namespace Qv::CloudBrowser {
namespace {
// The first letter, in upper case. Empty for a blank text.
std::wstring initial(const std::wstring& text) {
  const auto first = text.find_first_not_of(L' ');
  return first == text.npos ? std::wstring() : std::wstring(1, static_cast<wchar_t>(std::towupper(text[first])));
}
}

User::User() = default;
User::~User() = default;

std::wstring User::calc_initials(const std::wstring& givenName, const std::wstring& familyName,
                                 const std::wstring& displayName) {
  const std::wstring first = initial(givenName), second = initial(familyName);
  if (!first.empty() && !second.empty()) return first + second;
  // Without trailing blanks, the last blank can only stand before a word. A blank name becomes
  // empty, since npos + 1 is 0.
  const std::wstring name = displayName.substr(0, displayName.find_last_not_of(L' ') + 1);
  if (name.empty()) return StringTable::getLocalizedString("QvDataModel", "calc_initials_unknownUser", "?");
  const auto lastBlank = name.rfind(L' ');
  // In "Ada King Lovelace" the last blank is at 8, after the first letter at 0, which gives "AL".
  const bool hasWords = lastBlank != name.npos && lastBlank > name.find_first_not_of(L' ');
  return hasWords ? initial(name) + initial(name.substr(lastBlank)) : initial(name);
}
}
