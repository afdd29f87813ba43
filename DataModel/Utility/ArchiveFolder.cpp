#include "DataModel/Utility/ArchiveFolder.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/PathInfo.h"

#include <boost/filesystem/operations.hpp>
#include <unordered_set>

namespace Qv {
ArchiveFolder::~ArchiveFolder() {
  if (m_bKept) return;
  boost::system::error_code error;
  boost::filesystem::remove_all(m_path, error);
  if (!QV_CHECK(!error, "numberOfFilesRemoved > 0 && !boost::filesystem::exists(parentPath)"))
    AppLogMgr::appLogEx(AppLogMgr::eTrace, error.message(), "Qv::DocumentImpl::documentClosed");
}

void ArchiveFolder::keepReferencedBy(const std::vector<Asset*>& assets) {
  const std::unordered_set<const Asset*> written(assets.begin(), assets.end());
  for (const Asset* const asset : assets)
    for (unsigned i = 0; i < asset->refdAssets(); ++i)
      if (const Asset* const target = asset->refdAsset(i); target && !written.contains(target))
        if (ArchiveFolder* const folder = target->document()->impl()->archiveFolder()) folder->keep();
}

bool ArchiveFolder::holds(const std::wstring& folder, const std::wstring& path) {
  namespace bfs = boost::filesystem;
  if (folder.empty() || path.empty() || path.find(L'\0') != std::wstring::npos) return false;
  boost::system::error_code error;
  const bfs::path realFolder = bfs::canonical(folder, error);
  const bfs::path real = error ? bfs::path() : bfs::weakly_canonical(bfs::absolute(path), error);
  return !error && PathInfo::subDirectoryOf(realFolder, real);
}
}
