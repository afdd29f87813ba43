#include "DataModel/Document/Impl/XRefContext.h"

#include "DataModel/Blob/Impl/ExternalFiles.h"
#include "DataModel/Blob/Impl/ExternalRecord.h"
#include "DataModel/Blob/Impl/FilesOfCopy.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/Package/ClosedFileEditor.h"
#include "DataModel/Document/Impl/Writing/DocumentSaveContext.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/NetworkDrive.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/Operations.h"
#include "Platform/Streams/Files.h"
#include "Platform/Streams/MadeFiles.h"
#include "Platform/Streams/Zip/AsideFile.h"
#include "Platform/Streams/ZipPackage.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <chrono>
#include <filesystem>
#include <sys/stat.h>

namespace Qv {
namespace {
bool failInContext(Status& status, const std::string& key, const std::string& text, const std::wstring& path) {
  status.addError(formatText(StringTable::getLocalizedString("QvDataModel", key, text), path), key);
  return false;
}

bool failToCopy(Status& status, const std::wstring& path) {
  return failInContext(status, "ContextCopyFailed", "%1% could not be copied for editing in context.", path);
}

// Whether the file contains saved work that the original lacks. Each save appends its version to the list of versions
// in the file. So if the original contains the work, its list has the last version of the file.
bool lacksWorkOf(const std::wstring& original, const std::wstring& file) {
  if (haveSameBytes(file, original)) return false;
  ClosedFileEditor savedFile(file), originalFile(original);
  const DocumentManifest *const saved = savedFile.anyManifest(), *const present = originalFile.anyManifest();
  if (!saved || !present) return true;
  const auto& ofFile = saved->m_previousVersions;
  const auto& ofOriginal = present->m_previousVersions;
  return ofFile.empty() || ofOriginal.empty() || ofOriginal.back() == ofFile.back() ||
         !std::ranges::count(ofOriginal, ofFile.back());
}

// Whether the copy belongs to an original in another folder. Earlier releases put the copies of parts from several
// folders into the temporary folder.
bool isOfAnotherFolder(const std::wstring& file, const std::wstring& original) {
  if (LinkUtility::folderOfOriginal(file) != PathInfo::temporaryDirectory(/*create*/ false).wstring()) return false;
  ClosedFileEditor savedFile(file), originalFile(original);
  const DocumentManifest *const saved = savedFile.anyManifest(), *const present = originalFile.anyManifest();
  return !saved || !present || saved->m_docIdentifier != present->m_docIdentifier;
}

// Prepares the copying of a file that lies beside a part. Returns false if an existing copy must stay. An earlier
// context may have changed that copy, perhaps in a process that was killed. If the original is newer, the changed copy
// is kept under another name.
bool makeRoomForNeighbour(const boost::filesystem::path& copy, const boost::filesystem::path& source) {
  boost::system::error_code error;
  if (boost::filesystem::symlink_status(copy, error).type() != boost::filesystem::regular_file ||
      MadeFiles::areAsMade(copy) || haveSameBytes(copy, source))
    return true;
  std::error_code ignored;
  return std::filesystem::last_write_time(copy.string(), ignored) <=
             std::filesystem::last_write_time(source.string(), ignored) &&
         runLogged("Keeping a file that was changed in a context",
                   [&] { DocumentSaveContext::keepAsOtherVersion(copy.wstring(), copy.wstring()); });
}

bool isPackage(const boost::filesystem::path& file) {
  boost::system::error_code error;
  return boost::filesystem::symlink_status(file, error).type() == boost::filesystem::regular_file &&
         !Zip::AsideFile::isOne(file.string()) && !NetworkDrive::isOfDeletedFile(file.filename().string()) &&
         ZipPackage::IsZipPackage(file.wstring());
}

// Removes a copy. All work saved in it must exist in its original or in another version.
void removeKept(const boost::filesystem::path& copy) {
  MadeFiles::note(copy);
  MadeFiles::remove(copy);
  FilesOfCopy::remove(copy.wstring());
}

// Deletes the external files of copies that no longer exist, and unfinished files of saves that were killed. Files that
// another copy needs stay.
void removeRest(const boost::filesystem::path& folder) {
  std::vector<boost::filesystem::path> files;
  boost::system::error_code error;
  for (boost::filesystem::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
    files.push_back(entry->path());
  for (const boost::filesystem::path& file : files)
    if (file.extension() == ".Blobs")
      ExternalFiles::removeFolder(file.generic_wstring(), /*isInCache*/ false);
    else if (file.extension() == ".Files")
      FilesOfCopy::remove((folder / file.stem()).wstring());
    else if (Zip::AsideFile::isOne(file.string()))
      Zip::AsideFile::removeIfAbandoned(file.string());
    else if (NetworkDrive::findReplaced((folder / file.stem()).string()) == file.string())
      removeKept(file);  // the save was killed after the new file had replaced this one
}

std::vector<boost::filesystem::path> closedPackagesIn(const boost::filesystem::path& folder) {
  Zip::AsideFile::putBackAll(folder.string());
  std::vector<boost::filesystem::path> packages;
  boost::system::error_code error;
  for (boost::filesystem::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error))
    if (isPackage(entry->path()) && !DocumentMgr::get()->document(entry->path().wstring()))
      packages.push_back(entry->path());
  return packages;
}

// Returns null when the folder is in use. Each context, also one in another process, holds the lock while it uses the
// folder.
std::unique_ptr<const FolderLock> lockIfFree(const boost::filesystem::path& folder) {
  auto lock = std::make_unique<const FolderLock>(folder, std::chrono::milliseconds(0), FolderLock::eRefuse);
  return lock->isHeld() ? std::move(lock) : nullptr;
}
}

bool XRefContext::keepSavedWork(const std::wstring& file, const std::wstring& original, bool amongCopies) {
  if (!lacksWorkOf(original, file)) return true;
  // Another program may be keeping work beside the same original. With the lock, only one at a time looks for a free
  // name. If the lock isn't available, the work is kept nevertheless.
  const FolderLock turn(Path(original).parent_path(), std::chrono::seconds(10));
  std::wstring other;
  bool isKept = false;
  runLogged("Keeping what was saved in a copy", [&] {
    other = DocumentSaveContext::pathForOtherVersion(amongCopies ? file : original);
    isKept = ExternalRecord::copyWithFiles(file, other);
  });
  AppLogMgr::appLog(AppLogMgr::eWarning,
                    formatText(L"What was saved in a copy of %1% is kept as %2%.", original, isKept ? other : file));
  return isKept;
}

void XRefContext::rescueSavedWork(const std::wstring& folderOfCopies, const Originals& originals) {
  const Path copies(folderOfCopies);
  struct stat info {};
  if (::lstat(copies.c_str(), &info) != 0 || !S_ISDIR(info.st_mode)) return;
  // On a local disk, the number of links shows whether the folder has subfolders. Then the names of all shared copies
  // needn't be read.
  if (info.st_nlink == 2 && !NetworkDrive::holds(copies.string())) return;
  boost::system::error_code error;
  for (boost::filesystem::directory_iterator entry(copies, error), end; !error && entry != end; entry.increment(error))
    if (isFolderName(entry->path().filename().wstring())) rescueFrom(entry->path(), originals);
}

void XRefContext::rescueFrom(const Path& folder, const Originals& originals) {
  const auto isAnyKnown = [&](const std::vector<Path>& files) {
    return std::ranges::any_of(files, [&](const Path& file) { return originals.contains(file.filename().wstring()); });
  };
  // Locks the folder only if it contains such files. Another context may be about to lock a new folder.
  if (!isAnyKnown(closedPackagesIn(folder))) return;
  const std::unique_ptr<const FolderLock> lock = lockIfFree(folder);
  if (!lock) return;
  for (const Path& file : closedPackagesIn(folder)) {
    const auto original = originals.find(file.filename().wstring());
    if (original == originals.end() || isOfAnotherFolder(file.wstring(), original->second)) continue;
    if (MadeFiles::areAsMade(file) || keepSavedWork(file.wstring(), original->second)) removeKept(file);
  }
  removeRest(folder);
  MadeFiles::remove(folder);
}

XRefContext::FileState XRefContext::stateOf(const Path& file) {
  struct stat found;
  if (::lstat(file.c_str(), &found) != 0) return {};
  return {found.st_ino, static_cast<std::uint64_t>(found.st_size), found.st_mtim.tv_sec, found.st_mtim.tv_nsec};
}

std::wstring XRefContext::placeCopy(const std::wstring& source, const std::wstring& original, Status& status) {
  // If the context has a copy already, the copy keeps its place, even if the original has become read-only since.
  for (const auto& [file, copy] : m_copies)
    if (copy.original == original && file.filename() == Path(source).filename()) return file.generic_wstring();
  const std::wstring shared = LinkUtility::getLocalFileVersion(
      original, DocumentMetaDataMgr::get()->isCloudFile(original), LinkUtility::contextFolderNameDefault);
  if (shared.empty()) {
    failToCopy(status, original);
    return {};
  }
  // The path must not contain symbolic links. Otherwise, the same folder could have two paths.
  const Path copies = LinkUtility::realPath(Path(shared).parent_path().wstring());
  const Path name = Path(source).filename();
  const bool canKeepWork = isWritableFolder(Path(original).parent_path());
  const auto hasRoom = [&](const Path& folder) {
    return canKeepWork || m_copies.contains(folder / name) || !mayHoldSavedWork(folder / name, source);
  };
  const auto locked = std::ranges::find_if(
      m_folders, [&](const auto& entry) { return entry.first.parent_path() == copies && hasRoom(entry.first); });
  const Path folder = locked == m_folders.end() ? lockFolderIn(copies, hasRoom, status) : locked->first;
  return folder.empty() ? std::wstring() : (folder / name).generic_wstring();
}

XRefContext::Path XRefContext::lockFolderIn(const Path& copies, const std::function<bool(const Path&)>& hasRoom,
                                            Status& status) {
  Path folder;
  // Another program may lock a folder that was just made here. That hardly happens three times in a row.
  for (int number = m_number, made = 0; made < 3; ++number) {
    folder = copies / std::to_string(number);
    if (::mkdir(folder.c_str(), 0777) == 0) {
      MadeFiles::note(folder);
      ++made;
    } else if (errno != EEXIST) {
      break;
    }
    if (std::unique_ptr<const FolderLock> lock = lockIfFree(folder); lock && hasRoom(folder)) {
      m_folders.emplace(folder, Folder{std::move(lock), MadeFiles::isNoted(folder)});
      return folder;
    }
  }
  failInContext(status, "ContextFolderFailed", "The folder %1% could not be made.", folder.wstring());
  return {};
}

bool XRefContext::copy(const std::wstring& source, const std::wstring& copy, const std::wstring& original,
                       Status& status) {
  boost::system::error_code error;
  if (mayHoldSavedWork(copy, source) && !keepSavedWork(copy, original))
    return failInContext(status, "ContextHoldsSavedWork",
                         "%1% holds work that was saved in a context, and can't be kept beside its original.", copy);
  if (!FilesOfCopy::copyDocumentFile(source, copy, original, error)) return failToCopy(status, original);
  m_copies[copy] = {stateOf(copy), original};
  copyNeighbours(source, Path(copy).parent_path());
  return true;
}

void XRefContext::copyNeighbours(const Path& source, const Path& folder) {
  const std::wstring stem = source.stem().wstring();
  boost::system::error_code error, ignored;
  for (boost::filesystem::directory_iterator entry(source.parent_path(), error), end; !error && entry != end;
       entry.increment(error)) {
    const Path copy = folder / entry->path().filename();
    if (!startsWithIgnoreCase(copy.filename().wstring(), stem) || m_copies.contains(copy) ||
        entry->symlink_status(ignored).type() != boost::filesystem::regular_file ||
        DocumentMgr::get()->document(copy.wstring()) || mayHoldSavedWork(copy, entry->path()) ||
        !makeRoomForNeighbour(copy, entry->path()))
      continue;
    if (copyFileKeepingTime(entry->path(), copy, ignored)) m_copies[copy] = {stateOf(copy), {}};
  }
}

bool XRefContext::wasSavedSinceCopied(const std::wstring& copy) const {
  const auto found = m_copies.find(copy);
  if (found == m_copies.end() || found->second.original.empty()) return false;
  const FileState state = stateOf(copy);
  return state != found->second.state && state != FileState();
}

bool XRefContext::hasUnpublishedWork(const std::wstring& copy) const {
  return wasSavedSinceCopied(copy) && lacksWorkOf(m_copies.at(copy).original, copy);
}

// Whether the file may contain saved work. If this context hasn't made the file, it may come from a process that was
// killed.
bool XRefContext::mayHoldSavedWork(const Path& file, const Path& source) const {
  if (m_copies.contains(file)) return wasSavedSinceCopied(file.wstring());
  return isPackage(file) && !MadeFiles::areAsMade(file) && !haveSameBytes(file, source);
}

void XRefContext::removeFiles() {
  const auto isOpen = [](const auto& entry) { return DocumentMgr::get()->document(entry.first.wstring()) != nullptr; };
  const bool isInUse = std::any_of(m_copies.begin(), m_copies.end(), isOpen);
  std::erase_if(m_copies, [&](const auto& entry) {
    const auto& [file, copy] = entry;
    // The neighbour may belong to a copy that is open.
    if (isInUse && (copy.original.empty() || isOpen(entry))) return false;
    remove(file, copy);
    return true;
  });
  if (m_copies.empty()) removeFolders();
}

void XRefContext::documentLeft(const std::wstring& copy) {
  const auto found = m_copies.find(copy);
  if (found != m_copies.end()) {
    remove(found->first, found->second);
    m_copies.erase(found);
  }
  if (std::all_of(m_copies.begin(), m_copies.end(), [](const auto& other) { return other.second.original.empty(); }))
    removeFiles();
}

void XRefContext::remove(const Path& file, const Copy& copy) {
  if (copy.original.empty())
    MadeFiles::remove(file);  // a file that the application has changed stays
  else if (!wasSavedSinceCopied(file.wstring()) || keepSavedWork(file.wstring(), copy.original))
    removeKept(file);
  else
    m_folders.at(file.parent_path()).holdsSavedWork = true;
}

void XRefContext::removeFolders() {
  std::erase_if(m_folders, [](const auto& entry) {
    const auto& [path, folder] = entry;
    if (!folder.isOfLibrary || folder.holdsSavedWork) return true;
    if (FilesOfCopy::areInUse(path.wstring())) return false;
    removeFolder(path);
    return true;
  });
}

// Deletes the folder, unless it contains files of others. New documents may have been saved in the folder. Their work
// is kept beside the original. This is impossible in the temporary folder, because nothing there tells where the
// original is. So the documents stay there, and an assembly with such a part finds them.
void XRefContext::removeFolder(const Path& folder) {
  const Path temporary = LinkUtility::realPath(PathInfo::temporaryDirectory(/*create*/ false).wstring());
  const bool isBesideOriginals = !PathInfo::subDirectoryOf(temporary, folder);
  for (const Path& made : closedPackagesIn(folder))
    if (MadeFiles::areAsMade(made) ||
        (isBesideOriginals && keepSavedWork(made.wstring(), LinkUtility::originalOfCopy(made.wstring()))))
      removeKept(made);
    else
      return;
  removeRest(folder);
  MadeFiles::remove(folder);
}
}
