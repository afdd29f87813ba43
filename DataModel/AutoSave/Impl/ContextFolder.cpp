#include "DataModel/AutoSave/Impl/ContextFolder.h"

#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/FolderLock.h"
#include "Platform/Base/NetworkDrive.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Base/Uuid.h"
#include "Platform/Streams/Files.h"

#include <boost/filesystem/operations.hpp>
#include <cerrno>

namespace Qv {
namespace {
namespace fs = boost::filesystem;
using namespace std::chrono_literals;

bool isRealFolder(const fs::path& path) {
  boost::system::error_code error;
  return fs::is_directory(fs::symlink_status(path, error));
}

// Anything else with this name is deleted, since nothing may be written or deleted through a link.
void makeRealFolder(const fs::path& path) {
  if (isRealFolder(path)) return;
  fs::remove(path);
  fs::create_directories(path);
}

bool removeBothFolders(const fs::path& committed, const fs::path& staging) {
  boost::system::error_code error;
  fs::remove_all(committed, error);
  if (!error) fs::remove_all(staging, error);
  if (error)
    AppLogMgr::appLogEx(AppLogMgr::eFailure, error.message(),
                        "Qv::AutoSaveController::ContextFolder::deleteContextFolder");
  return !error;
}

// Files in the staging folder are replaced, never rewritten, so both folders can share them.
void promoteFile(const fs::path& source, const fs::path& target) {
  boost::system::error_code error;
  if (!fs::exists(source, error) || fs::equivalent(source, target, error)) return;
  const fs::path beside = target.string() + ".promoting";
  fs::remove(beside);
  fs::create_hard_link(source, beside, error);
  if (error)
    copyFileAside(source, target, error);
  else if (!NetworkDrive::replace(beside.string(), target.string()))
    error.assign(errno, boost::system::generic_category());
  if (error) throw fs::filesystem_error("Promoting a recovery copy failed", target, error);
}

void promoteCopy(const fs::path& source, const fs::path& target) {
  const fs::path blobs = RecoveryFolder::blobsFolderOf(source), targetBlobs = RecoveryFolder::blobsFolderOf(target);
  if (isRealFolder(blobs)) {
    makeRealFolder(targetBlobs);
    for (const fs::directory_entry& blob : fs::directory_iterator(blobs))
      promoteFile(blob.path(), targetBlobs / blob.path().filename());
  }
  promoteFile(source.string() + "._xx", target.string() + "._xx");
  promoteFile(source, target);
}
}

ContextFolder::ContextFolder(const RecoveryFolder& folder, const std::wstring& name)
    : m_name(name), m_committed(folder.path() / name), m_staging(folder.path() / (name + L"_")) {}

ContextFolder::~ContextFolder() = default;

// The clean-up of another instance may remove the staging folder before it is locked.
void ContextFolder::takeFolders() try {
  for (int attempt = 0; attempt < 3 && !(m_pLock && m_pLock->isHeld()); ++attempt) {
    makeRealFolder(m_staging);
    m_pLock = std::make_unique<FolderLock>(m_staging, 100ms);
  }
  makeRealFolder(m_committed);
} catch (const std::exception& exception) {
  AppLogMgr::appLogEx(AppLogMgr::eFailure, exception.what(), "Qv::AutoSaveController::ContextFolder::_createNew");
}

std::shared_ptr<ContextFolder> ContextFolder::createNew(const RecoveryFolder& folder) {
  const auto context = std::make_shared<ContextFolder>(folder, fromUuid(UuidGenerator::generateRandomUuid()));
  context->takeFolders();
  return context;
}

// Copies that the killed process had not promoted yet are dropped, since they belong to no backup of the top-level
// document.
std::shared_ptr<ContextFolder> ContextFolder::loadFromDisk(const RecoveryFolder& folder, const std::wstring& name) {
  const auto context = std::make_shared<ContextFolder>(folder, name);
  QV_CHECK(isRealFolder(context->m_staging),
           formatText(L"Context folder does not exist at location %1%", context->m_staging.wstring()));
  context->takeFolders();
  for (const AutoSavedFileInfo& record : readCopies(folder, name)) {
    const std::wstring& path = record.autoSavedFile();
    const std::wstring fileName = fs::path(path).filename().wstring();
    context->m_entries.emplace(fileName, record);
    boost::system::error_code error;
    if (!fs::equivalent(context->m_staging / fileName, path, error))
      RecoveryFolder::deleteCopy((context->m_staging / fileName).wstring());
  }
  return context;
}

// The two lists have the same content. So when one is damaged, the other is read.
std::vector<AutoSavedFileInfo> ContextFolder::readCopies(const RecoveryFolder& folder, const std::wstring& name) {
  if (name.empty()) return {};
  for (const std::wstring& place : {name, name + L"_"}) {
    RecoveryList list(folder.crashRecoveryListPath(place));
    if (list.load(folder.path()) != RecoveryList::eRead) continue;
    std::vector<AutoSavedFileInfo> records = list.recordsInOrder();
    // A copy that moves to the main list keeps its name. A kill may have left the former one here.
    std::erase_if(records, [&](const AutoSavedFileInfo& record) {
      return RecoveryFolder::isAnnounced((folder.path() / fs::path(record.autoSavedFile()).filename()).wstring());
    });
    return records;
  }
  return {};
}

std::wstring ContextFolder::committedPath(const std::wstring& copy) {
  const fs::path path(copy);
  std::wstring folder = path.parent_path().wstring();
  if (folder.ends_with(L'_')) folder.pop_back();
  return (folder / path.filename()).generic_wstring();
}

bool ContextFolder::deleteContextFolder(const RecoveryFolder& folder, const std::wstring& name) {
  if (name.empty()) return true;
  const ContextFolder context(folder, name);
  const FolderLock lock(context.m_staging, 0ms);
  if (!isValidUUID(name) || (!lock.isHeld() && isRealFolder(context.m_staging))) return false;
  return removeBothFolders(context.m_committed, context.m_staging);
}

std::optional<AutoSavedFileInfo> ContextFolder::keepCopy(const std::wstring& fileName) try {
  const std::lock_guard lock(m_mutex);
  const auto entry = m_entries.find(fileName);
  if (m_bDeleted || entry == m_entries.end()) return std::nullopt;
  promoteCopy(m_staging / fileName, m_committed / fileName);
  if (!fs::exists(m_committed / fileName)) return std::nullopt;
  m_kept.insert(fileName);
  return entry->second;
} catch (const std::exception& exception) {
  AppLogMgr::appLog(AppLogMgr::eFailure, std::string("A recovery copy cannot be kept: ") + exception.what());
  return std::nullopt;
}

void ContextFolder::deleteFolders() {
  const std::lock_guard lock(m_mutex);
  m_bDeleted = true;
  if (m_kept.empty()) {
    removeBothFolders(m_committed, m_staging);
    return;
  }
  for (const auto& [name, entry] : m_entries) {
    if (!m_kept.contains(name)) RecoveryFolder::deleteCopy((m_committed / name).wstring());
    RecoveryFolder::deleteCopy((m_staging / name).wstring());
  }
}

std::vector<std::wstring> ContextFolder::copies() const {
  const std::lock_guard lock(m_mutex);
  std::vector<std::wstring> names;
  for (const auto& [name, entry] : m_entries) names.push_back(name);
  return names;
}

bool ContextFolder::saveList(const fs::path& folder, const std::vector<std::wstring>& order, bool allAsChanged) const {
  RecoveryList list(folder / RecoveryList::fileName);
  const auto put = [&](AutoSavedFileInfo entry) {
    if (allAsChanged) entry.hasUnsavedChanges(true);
    list.putDocumentEntry(entry);
  };
  for (const auto& [name, entry] : m_entries) put(entry);
  for (const std::wstring& name : order)  // when an entry is put in again, it moves to the end
    if (const auto entry = m_entries.find(name); entry != m_entries.end()) put(entry->second);
  Status ignored;
  return list.save(ignored);
}

bool ContextFolder::addCopy(AutoSavedFileInfo entry) {
  const std::lock_guard lock(m_mutex);
  if (m_bDeleted) {
    if (m_kept.empty()) removeBothFolders(m_committed, m_staging);  // the backup may have made them again
    return false;
  }
  const fs::path name = fs::path(entry.autoSavedFile()).filename();
  entry.autoSavedFile((m_committed / name).generic_wstring());
  m_entries.insert_or_assign(name.wstring(), std::move(entry));
  return true;
}

// The lists keep the entry until the next promotion. Their readers ignore entries of missing files.
void ContextFolder::removeCopy(const std::wstring& fileName) {
  const std::lock_guard lock(m_mutex);
  const bool wasKept = m_kept.erase(fileName) != 0;
  if ((m_bDeleted && !wasKept) || m_entries.erase(fileName) == 0) return;
  RecoveryFolder::deleteCopy((m_committed / fileName).wstring());
  RecoveryFolder::deleteCopy((m_staging / fileName).wstring());
  if (m_bDeleted && m_kept.empty()) removeBothFolders(m_committed, m_staging);
}

// A document whose copy is listed as unchanged becomes clean in a recovery. So the list calls all copies changed while
// they are replaced: a kill or a failure may leave it like that.
bool ContextFolder::finishedTopLevelDocumentAutoSave(const std::vector<std::wstring>& order) try {
  const std::lock_guard lock(m_mutex);
  if (m_bDeleted || !saveList(m_committed, order, /*allAsChanged*/ true)) return false;
  for (const auto& [name, entry] : m_entries) promoteCopy(m_staging / name, m_committed / name);
  return saveList(m_staging, order) && saveList(m_committed, order);
} catch (const std::exception& exception) {
  QV_ALERT(std::string(exception.what()));
  return false;
}
}
