#include "DataModel/AutoSave/Impl/RecoveryFolder.h"

#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/AutoSave/Impl/RunningInstances.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/FolderLock.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Zip/AsideFile.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <cerrno>
#include <cstdio>
#include <ctime>
#include <fstream>
#include <mutex>
#include <set>

namespace Qv {
namespace {
namespace fs = boost::filesystem;
using namespace std::chrono_literals;
constexpr const wchar_t* announcementEnding = L".entry";
constexpr const wchar_t* newPathEnding = L".path";

// The threads of this process take turns first, so that only another process can make the wait for the lock fail.
class ListLock {
public:
  explicit ListLock(const fs::path& folder) : m_turn(mutex()), m_lock(made(folder), 2s) {
    if (!isHeld()) AppLogMgr::appLog(AppLogMgr::eWarning, formatText(L"The folder %1% is in use", folder.wstring()));
  }
  bool isHeld() const { return m_lock.isHeld(); }

private:
  static std::mutex& mutex() {
    static auto& mutex = *new std::mutex;
    return mutex;
  }
  static const fs::path& made(const fs::path& folder) {
    boost::system::error_code ignored;
    fs::create_directories(folder, ignored);
    return folder;
  }
  const std::lock_guard<std::mutex> m_turn;
  const FolderLock m_lock;
};

std::vector<fs::path> folderContent(const fs::path& folder) {
  std::vector<fs::path> paths;
  boost::system::error_code error;
  for (fs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
    paths.push_back(entry->path());
  return paths;
}

// If the path is a symbolic link, this removes the link, not its target.
bool removeLogged(const fs::path& path) {
  boost::system::error_code error;
  fs::remove_all(path, error);
  if (error)
    AppLogMgr::appLog(AppLogMgr::eFailure, formatText(L"%1% cannot be removed: %2%", path.wstring(), error.message()));
  return !error;
}

// False when the file is still there. This is a single system call, since each close of a document deletes several
// files.
bool deleteFile(const std::wstring& path) {
  return std::remove(ToHString(path).c_str()) == 0 || errno == ENOENT || errno == ENOTDIR;
}

bool isNoteOnCopy(const fs::path& path) {
  return path.extension() == announcementEnding || path.extension() == newPathEnding;
}

// Whether the file may belong to a copy that isn't listed yet: a running instance lists a copy only after it has
// written the copy and its blobs.
bool mayAwaitItsEntry(const fs::path& path) {
  const fs::path ending = path.extension();
  if (ending != ".backup" && ending != ".Blobs" && !isNoteOnCopy(path)) return false;
  boost::system::error_code error;
  if (fs::is_symlink(fs::symlink_status(path, error))) return false;
  const std::time_t written = fs::last_write_time(path, error);
  return !error && std::difftime(std::time(nullptr), written) < 3600;
}

// Whether this is a blobs folder or a note whose copy is gone.
bool hasLostItsCopy(const fs::path& path) {
  boost::system::error_code error;
  if (isNoteOnCopy(path)) return !fs::exists(fs::path(path).replace_extension(), error);
  return fs::is_directory(fs::symlink_status(path, error)) &&
         !fs::exists(fs::path(path).replace_extension(".backup"), error);
}

// Includes the announcements of copies in context folders.
std::vector<fs::path> announcementsIn(const fs::path& folder) {
  std::vector<fs::path> announcements;
  for (const fs::path& path : folderContent(folder)) {
    boost::system::error_code error;
    if (path.extension() == announcementEnding)
      announcements.push_back(path);
    else if (!path.has_extension() && fs::is_directory(fs::symlink_status(path, error)))
      for (const fs::path& below : announcementsIn(path)) announcements.push_back(below);
  }
  return announcements;
}

// Looks at the announcements too, since a copy may have got its context folder after the list was written.
bool isAnnouncedContext(const fs::path& recoveryFolder, std::wstring name) {
  if (name.ends_with(L'_')) name.pop_back();
  for (const fs::path& path : announcementsIn(recoveryFolder)) {
    RecoveryList announcement(path);
    announcement.load(recoveryFolder);
    for (const auto& [copy, record] : announcement.records())
      if (record.contextFolderName() == name || path.parent_path().filename() == name) return true;
  }
  return false;
}

// The owner of a context folder holds the lock of its staging folder. An owner that was killed a moment ago may have
// announced a copy with that context after the announcements were read, so the announcements are read again.
bool removeUnlessInUse(const fs::path& folder, const fs::path& staging, bool withAnnounced) {
  boost::system::error_code error;
  const FolderLock lock(staging, 0ms);
  if (!lock.isHeld() && fs::is_directory(staging, error)) return true;
  if (!withAnnounced && isAnnouncedContext(folder.parent_path(), folder.filename().wstring())) return true;
  return removeLogged(folder);
}

void addNamesOf(const AutoSavedFileInfo& record, std::set<std::wstring>& names) {
  const fs::path copy(record.autoSavedFile());
  const std::wstring name = copy.filename().wstring(), context = record.contextFolderName();
  names.insert({name, name + L"._xx", name + announcementEnding, name + newPathEnding,
                RecoveryFolder::blobsFolderOf(copy).filename().wstring(), copy.parent_path().filename().wstring()});
  if (!context.empty()) names.insert({context, context + L"_"});
}

bool copyListsAndMetaFiles(const fs::path& source, const fs::path& target) try {
  // Listed before the target is made, since that may lie in the source.
  const std::vector<fs::path> content = folderContent(source);
  bool isWhole = true;
  fs::create_directory(target);
  for (const fs::path& path : content) {
    const fs::file_status status = fs::symlink_status(path);
    if (fs::is_directory(status) && path.extension() != ".Blobs")
      isWhole &= copyListsAndMetaFiles(path, target / path.filename());
    else if (fs::is_regular_file(status) && (path.extension() == ".xml" || path.extension() == "._xx"))
      fs::copy_file(path, target / path.filename());
  }
  return isWhole;
} catch (const std::exception&) {
  AppLogMgr::appLog(AppLogMgr::eFailure,
                    "Exception happened while copying the files from Crash Recovery folder for diagnostics");
  return false;
}
}

RecoveryFolder::RecoveryFolder() : m_path(AutoSaveOptionsGroup::get()->crashRecoveryLocation()) {}

fs::path RecoveryFolder::crashRecoveryListPath(const std::wstring& subFolder) const {
  return (subFolder.empty() ? m_path : m_path / subFolder) / RecoveryList::fileName;
}

AutoSavedFiles RecoveryFolder::readList(const std::wstring& subFolder, const RecoveryList::IsOwn& isOwn) const {
  RecoveryList list(crashRecoveryListPath(subFolder));
  list.load(m_path, isOwn);
  return list.records();
}

bool RecoveryFolder::changeList(const RecoveryList::IsOwn& isOwn,
                                const std::function<bool(RecoveryList&)>& edit) const {
  Status reason;
  return changeList(isOwn, edit, reason);
}

bool RecoveryFolder::changeList(const RecoveryList::IsOwn& isOwn, const std::function<bool(RecoveryList&)>& edit,
                                Status& status) const {
  const auto fail = [&](const wchar_t* reason) {
    status.addError(formatText(reason, m_path.wstring()));
    return false;
  };
  const ListLock lock(m_path);
  if (!lock.isHeld()) return fail(L"The recovery folder %1% is missing, or another program keeps it locked");
  RecoveryList list(crashRecoveryListPath());
  const RecoveryList::EState state = list.load(m_path, isOwn);
  if (state == RecoveryList::eUnreadable) return fail(L"The list in the recovery folder %1% cannot be read");
  if (state != RecoveryList::eRead || hasCopiesOfEnded(list)) enterAnnounced(list);
  return edit(list) && list.save(status);
}

fs::path RecoveryFolder::blobsFolderOf(const fs::path& copy) { return fs::path(copy).replace_extension(".Blobs"); }

bool RecoveryFolder::deleteCopy(const std::wstring& recoveryPath) {
  if (!deleteFile(recoveryPath)) {
    AppLogMgr::appLog(AppLogMgr::eFailure, L"Exception thrown while deleting recovery file: " + recoveryPath);
    return false;
  }
  deleteFile(recoveryPath + L"._xx");
  withdrawAnnouncement(recoveryPath);
  removeLogged(blobsFolderOf(recoveryPath));
  return true;
}

bool RecoveryFolder::announceCopy(const AutoSavedFileInfo& record, bool flush) {
  RecoveryList announcement(record.autoSavedFile() + announcementEnding);
  announcement.putDocumentEntry(record);
  return announcement.saveQuietly(flush);
}

bool RecoveryFolder::isAnnounced(const std::wstring& recoveryPath) {
  boost::system::error_code error;
  return fs::exists(recoveryPath, error) && fs::file_size(recoveryPath + announcementEnding, error) > 0 && !error;
}

void RecoveryFolder::withdrawAnnouncement(const std::wstring& recoveryPath) {
  for (const wchar_t* const ending : {announcementEnding, newPathEnding}) deleteFile(recoveryPath + ending);
}

void RecoveryFolder::noteNewPath(const std::wstring& recoveryPath, const std::wstring& path) {
  std::ofstream(fs::path(recoveryPath + newPathEnding).string(), std::ios::binary) << ToHString(path);
}

std::wstring RecoveryFolder::newPathOf(const std::wstring& recoveryPath) {
  const fs::path path(recoveryPath + newPathEnding);
  boost::system::error_code error;
  if (!fs::is_regular_file(path, error)) return {};
  std::ifstream file(path.string(), std::ios::binary);
  return ToIString({std::istreambuf_iterator<char>(file), {}});
}

// The list is written some time after the copy and its announcement. So if a process has ended in between, the list may
// have the entry of an earlier backup.
std::vector<AutoSavedFileInfo> RecoveryFolder::copiesNewToList(const RecoveryList& list, OtherInstances& others) const {
  std::vector<AutoSavedFileInfo> records;
  for (const fs::path& path : announcementsIn(m_path)) {
    const AutoSavedFileInfo* listed = list.findByEntryName(fs::path(path).replace_extension().wstring());
    if (listed && (ThisInstance::owns(*listed) || others.own(*listed))) continue;
    RecoveryList announcement(path);
    announcement.load(m_path);
    for (const auto& [copy, record] : announcement.records()) {
      listed = list.findByEntryName(copy);
      if (!listed || (listed->autoSavedFile() == copy && *listed != record)) records.push_back(record);
    }
  }
  return records;
}

// Only a copy of an ended process can have been claimed while the list doesn't know of it.
bool RecoveryFolder::hasCopiesOfEnded(const RecoveryList& list) const {
  OtherInstances others(m_path);
  return std::ranges::any_of(list.records(), [&](const auto& entry) {
    return !ThisInstance::owns(entry.second) && !others.own(entry.second);
  });
}

// Running processes list their copies themselves. When one has claimed a copy of an ended process, the old entry stays
// in the list until then.
bool RecoveryFolder::enterAnnounced(RecoveryList& list) const {
  OtherInstances others(m_path);
  std::vector<AutoSavedFileInfo> records = copiesNewToList(list, others);
  std::erase_if(records, [&](const AutoSavedFileInfo& record) {
    return !list.find(record.autoSavedFile()) && (ThisInstance::owns(record) || others.own(record));
  });
  for (const AutoSavedFileInfo& record : records) list.putDocumentEntry(record);
  return !records.empty();
}

// The lock is taken only when there is something to enter. The search is repeated under it, since another instance may
// have listed and deleted a copy meanwhile.
AutoSavedFiles RecoveryFolder::readMainList(const RecoveryList::IsOwn& isOwn) const {
  RecoveryList list(crashRecoveryListPath());
  list.load(m_path, isOwn);
  if (!enterAnnounced(list)) return list.records();
  changeList(isOwn, [this](RecoveryList& present) {
    enterAnnounced(present);
    return true;
  });
  return readList({}, isOwn);
}

// Only the announcement is changed. If the list were read and written for each of many copies, the time would grow with
// the square of their number.
RecoveryFolder::EClaim RecoveryFolder::claimAnnounced(AutoSavedFileInfo& record) const {
  const std::wstring path = record.autoSavedFile();
  const ListLock lock(m_path);
  RecoveryList announcement(path + announcementEnding);
  if (!lock.isHeld() || announcement.load(m_path) != RecoveryList::eRead || !announcement.find(path))
    return eNotAnnounced;
  if (OtherInstances(m_path).own(*announcement.find(path))) return eTaken;
  announcement.claim(path);
  if (!announcement.saveQuietly(/*flush*/ false)) return eNotAnnounced;
  record = *announcement.find(path);
  return eClaimed;
}

// While the list can't be read, nobody can tell which folders are in use, so none is removed.
void RecoveryFolder::cleanUp() const {
  const ListLock lock(m_path);
  if (!lock.isHeld()) return;
  RecoveryList list(crashRecoveryListPath());
  const RecoveryList::EState state = list.load(m_path);
  Status ignored;
  if (state == RecoveryList::eDamaged) list.save(ignored);
  if (state == RecoveryList::eRead || state == RecoveryList::eMissing) removeLeftovers(list, /*withFiles*/ false);
}

bool RecoveryFolder::removeUnlisted(const RecoveryList& list) const {
  return removeLeftovers(list, /*withFiles*/ true);
}

bool RecoveryFolder::removeLeftovers(const RecoveryList& list, bool withFiles) const {
  std::set<std::wstring> inUse{L".lock"};  // see FolderLock.h
  if (!withFiles || !list.records().empty()) inUse.insert(ToIString(RecoveryList::fileName));
  for (const auto& [path, record] : list.records()) addNamesOf(record, inUse);
  OtherInstances others(m_path);
  for (const AutoSavedFileInfo& record : copiesNewToList(list, others))
    if (!withFiles || others.own(record)) addNamesOf(record, inUse);
  bool removed = true;
  for (const fs::path& path : folderContent(m_path)) {
    const std::wstring name = path.filename().wstring();
    if (inUse.contains(name)) continue;
    boost::system::error_code error;
    const bool isFolder = fs::is_directory(fs::symlink_status(path, error));
    if (isFolder && path.extension() != ".Blobs") {
      removed &= removeUnlessInUse(path, name.ends_with(L'_') ? path : m_path / (name + L"_"), withFiles);
    } else if (OtherInstances::isRunningFile(path)) {
      OtherInstances::removeIfEnded(path);
    } else if (name.find(L".saving-") != std::wstring::npos) {
      Zip::AsideFile::removeIfAbandoned(path.string());
    } else if (withFiles) {
      if (!mayAwaitItsEntry(path) || !others.exist()) removed &= removeLogged(path);
    } else if (hasLostItsCopy(path) && !mayAwaitItsEntry(path)) {
      removed &= removeLogged(path);
    }
  }
  return removed;
}

bool RecoveryFolder::copyDiagnosticFiles(const fs::path& destination) const {
  boost::system::error_code error;
  return !fs::is_directory(m_path, error) || copyListsAndMetaFiles(m_path, destination / m_path.filename());
}
}
