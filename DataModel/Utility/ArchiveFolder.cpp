/*
 * Keeps a register of all living archive folders, so that a path can be matched to the folder that
 * holds it, and deletes a folder from the disk when its object ends. Constructor and destructor
 * enter and remove the object under one mutex, which inUseAt also takes.
 */
#include "DataModel/Utility/ArchiveFolder.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/AutoSave/AutoSaveController.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/MadeFiles.h"

#include <mutex>
#include <unordered_set>

namespace Qv {
namespace {
// The pointers own nothing. Each is valid while the mutex is held, because a folder must take it
// to leave the set.
struct FoldersInUse {
  std::mutex mutex;
  std::unordered_set<ArchiveFolder*> folders;
};

FoldersInUse& foldersInUse() {
  // Never destroyed, so folders that end during the exit of the process still find it.
  static auto& inUse = *new FoldersInUse;
  return inUse;
}
}

ArchiveFolder::ArchiveFolder(std::wstring path) : m_path(std::move(path)) {
  const std::lock_guard lock(foldersInUse().mutex);
  foldersInUse().folders.insert(this);
}

ArchiveFolder::~ArchiveFolder() {
  std::unique_lock lock(foldersInUse().mutex);
  foldersInUse().folders.erase(this);
  // Removing files can take long, and other threads need not wait for it.
  lock.unlock();
  if (AutoSaveController::get()->remoteTermination()) return;  // recovery copies stay, and may reference files here
  if (m_bKept || MadeFiles::remove(m_path)) return;
  QV_CHECK(!MadeFiles::areAsMade(m_path), "numberOfFilesRemoved > 0 && !boost::filesystem::exists(parentPath)");
  AppLogMgr::appLog(AppLogMgr::eTrace, formatText(L"The folder %1% of an archive stays.", m_path));
}

// A folder takes the lock when its last reference goes. So these references are released only after the lock.
std::shared_ptr<ArchiveFolder> ArchiveFolder::inUseAt(const std::wstring& path) {
  std::vector<std::shared_ptr<ArchiveFolder>> folders;
  std::unique_lock lock(foldersInUse().mutex);
  // Gives null for a folder whose last reference has gone but whose destructor still waits for the
  // mutex.
  for (ArchiveFolder* const folder : foldersInUse().folders) folders.push_back(folder->weak_from_this().lock());
  lock.unlock();
  for (const std::shared_ptr<ArchiveFolder>& folder : folders)
    if (folder && folder->holds(path)) return folder;
  return nullptr;
}

void ArchiveFolder::keepReferencedBy(const std::vector<Asset*>& assets) {
  // References among the written assets don't need a folder, since their targets were written
  // along with them.
  const std::unordered_set<const Asset*> written(assets.begin(), assets.end());
  for (const Asset* const asset : assets)
    for (unsigned i = 0; i < asset->refdAssets(); ++i)
      if (const Asset* const target = asset->refdAsset(i); target && !written.contains(target))
        if (ArchiveFolder* const folder = target->document()->impl()->archiveFolder()) folder->keep();
}

bool ArchiveFolder::holds(const std::wstring& folder, const std::wstring& path) {
  // Both paths are resolved before they are compared. A path with an embedded null character lies
  // in no folder.
  return path.find(L'\0') == std::wstring::npos && PathInfo::subDirectoryOf(realPathOf(folder), realPathOf(path));
}
}
