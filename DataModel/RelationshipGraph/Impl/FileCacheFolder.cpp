#include "DataModel/RelationshipGraph/Impl/FileCacheFolder.h"

#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
bool FileCacheFolder::contains(const std::wstring& path) {
  if (!path.starts_with(L'/')) return false;
  std::wstring_view folder = path;
  if (!folder.ends_with(L"/..")) folder = folder.substr(0, folder.rfind(L'/') + 1);
  auto known = m_folders.find(folder);
  if (known == m_folders.end()) known = m_folders.emplace(folder, containsFolder(std::wstring(folder))).first;
  return known->second;
}

// Boost resolves the paths here, since it tells the reason of a failure, which goes to the log. The base "/" spares it
// a look at the working folder.
bool FileCacheFolder::containsFolder(const boost::filesystem::path& folder) {
  try {
    if (m_cache.empty()) {
      const std::wstring cache = DocumentMetaDataMgr::get()->fileCacheDirectory();
      if (cache.empty()) return false;
      m_cache = boost::filesystem::weakly_canonical(absolutePathOf(cache), "/");
    }
    const boost::filesystem::path resolved = boost::filesystem::weakly_canonical(folder, "/");
    return PathInfo::twoPathsEqual(m_cache, resolved) || PathInfo::subDirectoryOf(m_cache, resolved);
  } catch (const std::exception& error) {
    AppLogMgr::appLog(AppLogMgr::eWarning, formatText("File system error in isPathWithinDirectory: %1%", error.what()));
    return false;
  }
}
}
