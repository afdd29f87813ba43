#pragma once
// Paths and names that links are made of.
#include <cstdint>
#include <string>

namespace Qv {
class LinkUtility {
public:
  static std::uint64_t filePathHash(const std::wstring& path);  // the same for any letter case; 0 for an empty path
  // Copies of referenced files lie in the folder "_XRef_", some in a folder below it: a context's, or "Computed"/hash.
  static bool isReferencedFilePath(const std::wstring& path);
  static bool isReferencedFilePath(const std::wstring& path, bool& computed);
  static std::wstring getContextFolderFilePath(const std::wstring& path);  // the context folder's name, or empty
  static std::uint32_t versionNumFromVersionURI(const std::string& uri);   // throws when it doesn't end in a version
  static std::wstring trimmedPath(const std::wstring& path);  // in the cloud cache: what follows the folder "F"
};
}
