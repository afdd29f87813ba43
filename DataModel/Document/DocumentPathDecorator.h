#pragma once
// Virtual paths, which tell the versions of a file apart: folder/stem__vp__SECONDS.extension.
#include <string>

namespace Qv {
class DocumentPathDecorator {
public:
  static DocumentPathDecorator* get();

  // The path stays as it is when it is virtual already, or when the time is empty or no ISO 8601 time.
  std::wstring encode(const std::wstring& path, const std::wstring& utcTime) const;
  std::wstring decode(const std::wstring& path) const;  // Removes every marker, also from the names of folders.
  bool isVirtualPath(const std::wstring& path) const;   // Only a marker in the file's stem counts.
};
}
