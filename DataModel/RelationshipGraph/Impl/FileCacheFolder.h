#pragma once
#include <boost/filesystem/path.hpp>
#include <map>
#include <string>

namespace Qv {
// Tells whether files lie in the application's file cache, following symbolic links. It asks the file system once for
// each folder, so it is meant to live for one operation.
class FileCacheFolder {
public:
  // False for a relative path, without a file cache, and when the file system fails.
  bool contains(const std::wstring& path);

private:
  bool containsFolder(const boost::filesystem::path&);

  boost::filesystem::path m_cache;  // resolved at the first question that needs it
  std::map<std::wstring, bool, std::less<>> m_folders;
};
}
