#pragma once
#include <string>

namespace Qv::CloudBrowser {
class User {  // of the cloud storage; the application derives from it
public:
  User();
  virtual ~User();
  // "AL" for Ada Lovelace. When one of the names is missing, the initials are taken from the display name.
  static std::wstring calc_initials(const std::wstring& givenName, const std::wstring& familyName,
                                    const std::wstring& displayName);
};
}
