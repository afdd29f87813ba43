#include "DataModel/Document/Impl/XRefContext.h"

#include "DataModel/Blob/Impl/ExternalRecord.h"
#include "DataModel/Blob/Impl/FilesOfCopy.h"
#include "DataModel/Document/DocumentMetaDataMgr.h"
#include "DataModel/Document/DocumentMgr.h"
#include "DataModel/Document/Impl/DocumentSaveContext.h"
#include "DataModel/Links/LinkUtility.h"
#include "DataModel/Utility/IgnoreCase.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Strings.h"
#include "Platform/Base/Text.h"
#include "Platform/Objects/Operations.h"
#include "Platform/Streams/Files.h"
#include "Platform/Streams/ZipPackage.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <fcntl.h>
#include <sys/file.h>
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

// False when the file holds work that is still only there. The application uploads that of cloud files itself.
bool keepSavedWork(const std::wstring& file, const std::wstring& original) {
  if (DocumentMetaDataMgr::get()->isCloudFile(original) || haveSameBytes(file, original)) return true;
  std::wstring other;
  const bool isKept = runLogged("Keeping what was saved in a context",
                                [&] { other = DocumentSaveContext::keepAsOtherVersion(file, original); }) &&
                      ExternalRecord::copyAllFiles(file, other);
  AppLogMgr::appLog(AppLogMgr::eWarning,
                    formatText(L"What was saved of %1% while it was edited in a context is kept as %2%.", original,
                               isKept ? other : file));
  return isKept;
}
}

XRefContext::FileState XRefContext::stateOf(const Path& file) {
  struct stat found;
  if (::lstat(file.c_str(), &found) != 0) return {};
  return {found.st_ino, static_cast<std::uint64_t>(found.st_size), found.st_mtim.tv_sec, found.st_mtim.tv_nsec};
}

std::wstring XRefContext::originalOf(const std::wstring& copy) {
  const Path path(copy);
  return (path.parent_path().parent_path().parent_path() / path.filename()).wstring();
}

std::wstring XRefContext::placeCopy(const std::wstring& source, const std::wstring& original, Status& status) {
  const std::wstring shared = LinkUtility::getLocalFileVersion(
      original, DocumentMetaDataMgr::get()->isCloudFile(original), LinkUtility::contextFolderNameDefault);
  if (shared.empty()) {
    failToCopy(status, original);
    return {};
  }
  // The real one: a project that is mounted by a symbolic link names the folder and its copies in two ways.
  const Path folder = Path(LinkUtility::realPath(Path(shared).parent_path().wstring())) / name();
  if (!m_folders.contains(folder) && !lockFolder(folder, ::mkdir(folder.c_str(), 0777) == 0, status)) return {};
  return (folder / Path(source).filename()).generic_wstring();
}

// A received project may bring the folder as a symbolic link that leads anywhere.
bool XRefContext::lockFolder(const Path& folder, bool isMadeHere, Status& status) {
  Zip::File lock(::open(folder.c_str(), O_RDONLY | O_DIRECTORY | O_NOFOLLOW | O_CLOEXEC));
  if (!lock) return failInContext(status, "ContextFolderFailed", "The folder %1% could not be made.", folder.wstring());
  if (::flock(lock.descriptor(), LOCK_EX | LOCK_NB) != 0 && errno == EWOULDBLOCK)
    return failInContext(status, "ContextFolderInUse", "Another program is editing in the folder %1%.",
                         folder.wstring());
  m_folders.emplace(folder, Folder{std::move(lock), isMadeHere});
  return true;
}

bool XRefContext::copy(const std::wstring& source, const std::wstring& copy, const std::wstring& original,
                       Status& status) {
  boost::system::error_code error;
  if ((mayHoldSavedWork(copy, source) && !keepSavedWork(copy, original)) ||
      !FilesOfCopy::copyDocumentFile(source, copy, original, error))
    return failToCopy(status, original);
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
        DocumentMgr::get()->document(copy.wstring()) || mayHoldSavedWork(copy, entry->path()))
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

// A package that this context did not put there was left by a process that was killed.
bool XRefContext::mayHoldSavedWork(const Path& file, const Path& source) const {
  if (m_copies.contains(file)) return wasSavedSinceCopied(file.wstring());
  boost::system::error_code error;
  return boost::filesystem::symlink_status(file, error).type() == boost::filesystem::regular_file &&
         !DocumentMetaDataMgr::get()->isCloudFile(source.wstring()) && !haveSameBytes(file, source) &&
         ZipPackage::IsZipPackage(file.wstring());
}

void XRefContext::removeFiles() {
  const auto isOpen = [](const auto& entry) { return DocumentMgr::get()->document(entry.first.wstring()) != nullptr; };
  const bool isInUse = std::any_of(m_copies.begin(), m_copies.end(), isOpen);
  std::erase_if(m_copies, [&](const auto& entry) {
    const auto& [file, copy] = entry;
    if (isInUse && (copy.original.empty() || isOpen(entry))) return false;  // A neighbour may belong to an open copy.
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
  boost::system::error_code error;
  if (wasSavedSinceCopied(file.wstring()) && !keepSavedWork(file.wstring(), copy.original)) {
    m_folders.at(file.parent_path()).holdsSavedWork = true;
    return;
  }
  boost::filesystem::remove(file, error);
  FilesOfCopy::remove(file.wstring());
}

void XRefContext::removeFolders() {
  std::erase_if(m_folders, [](const auto& entry) {
    const auto& [path, folder] = entry;
    if (!folder.isMadeHere || folder.holdsSavedWork) return true;
    if (FilesOfCopy::areInUse(path.wstring())) return false;
    boost::system::error_code error;
    boost::filesystem::remove_all(path, error);
    QV_CHECK(!error, "Exception when failed to clean contextFolder: " + error.message());
    return true;
  });
}
}
