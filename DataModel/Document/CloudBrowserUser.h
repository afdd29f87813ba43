#pragma once
#include <string>

namespace Qv::CloudBrowser {
// A user of the cloud storage. The application derives its own class from this one.
class User {
public:
  User();
  virtual ~User();
  // "AL" for Ada Lovelace. If one of the names is missing, the initials are taken from the display name.
  static std::wstring calc_initials(const std::wstring& givenName, const std::wstring& familyName,
                                    const std::wstring& displayName);
};
}
