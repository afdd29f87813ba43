#pragma once
#include <string>

namespace Qv::CloudBrowser {
class User {  // of the cloud storage; the application derives from it
public:
  User();
  virtual ~User();
  // "AL" of Ada Lovelace; the display name serves when one of the names is missing.
  static std::wstring calc_initials(const std::wstring& givenName, const std::wstring& familyName,
                                    const std::wstring& displayName);
};
}
