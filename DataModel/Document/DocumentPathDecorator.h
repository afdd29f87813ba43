#pragma once
// Virtual paths tell the versions of a file apart. They have the form folder/stem__vp__SECONDS.extension.
#include <string>

namespace Qv {
class DocumentPathDecorator {
public:
  static DocumentPathDecorator* get();

  // Adds the time to the path. The path doesn't change when it is virtual already, or when the time is empty or not in
  // ISO 8601 form.
  std::wstring encode(const std::wstring& path, const std::wstring& utcTime) const;
  std::wstring decode(const std::wstring& path) const;  // removes all markers, also those in the names of folders
  bool isVirtualPath(const std::wstring& path) const;   // only a marker in the file's stem counts
};
}
