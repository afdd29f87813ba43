#include "DataModel/Blob/Impl/FilesOfCopy.h"

#include "DataModel/Blob/Impl/ExternalFolder.h"
#include "DataModel/Blob/Impl/ExternalRecord.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Files.h"
#include "Platform/Streams/ZipPackage.h"

#include <boost/filesystem/operations.hpp>
#include <sys/stat.h>

namespace Qv {
namespace {
namespace bfs = boost::filesystem;

std::wstring keptFolderOf(const std::wstring& copy) { return copy + L".Files"; }

// A document may go on reading the files of a version that has been replaced.
std::wstring versionFolderOf(const std::wstring& copy) {
  struct stat info {};
  ::lstat(ToHString(copy).c_str(), &info);
  return formatText(L"%1%/%2%.%3%", keptFolderOf(copy), info.st_mtim.tv_sec, info.st_mtim.tv_nsec);
}

std::wstring keptBaseOf(const std::wstring& copy) { return versionFolderOf(copy) + L"/package"; }

// A received project may bring a folder as a symbolic link that leads anywhere.
bool isRealFolder(const bfs::path& folder) {
  boost::system::error_code error;
  return bfs::is_directory(bfs::symlink_status(folder, error));
}

bool keepsItsFiles(const std::wstring& copy) {
  return isRealFolder(keptFolderOf(copy)) && isRealFolder(versionFolderOf(copy)) &&
         hasSizeAndTimeOf(keptBaseOf(copy), copy);
}

bool mayHaveFiles(const std::wstring& source, const std::wstring& original) {
  boost::system::error_code error;
  return bfs::is_directory(ExternalRecord::blobsFolder(source), error) || (source != original && keepsItsFiles(source));
}

void keepFiles(const std::wstring& source, const std::wstring& copy, const std::wstring& original) {
  Status ignored;
  boost::system::error_code error;
  const std::wstring base = keptBaseOf(copy);
  const std::unique_ptr<ZipPackage> package = ZipPackage::open(copy, ignored);
  bfs::create_directory(keptFolderOf(copy), error);
  if (!package || !isRealFolder(keptFolderOf(copy)) || !bfs::create_directory(versionFolderOf(copy), error)) return;
  bfs::create_hard_link(copy, base, error);
  if (error && !copyFileKeepingTime(copy, base, error)) return;
  for (const ExternalRecord& record : ExternalRecord::allIn(*package->getRoot()))
    if (const std::wstring file = record.file(FilesOfCopy::baseOf(record, source, original)); !file.empty())
      record.linkIn(file, base);
}

}

// No save deletes the files of the source before they are kept.
bool FilesOfCopy::copyDocumentFile(const std::wstring& path, const std::wstring& copy, const std::wstring& original,
                                   boost::system::error_code& error) {
  const std::wstring source = fileBehindLink(path);
  std::optional<ExternalFolder> held;
  if (ExternalRecord::hasBlobsFolder(source)) held.emplace(ExternalRecord::blobsFolder(source));
  if (!copyFileKeepingTime(source, copy, error)) return false;
  if (mayHaveFiles(source, original)) {
    remove(copy);
    keepFiles(source, copy, original);
  }
  return true;
}

bool FilesOfCopy::areInUse(const std::wstring& folder) {
  boost::system::error_code error;
  for (bfs::directory_iterator entry(folder, error), end; !error && entry != end; entry.increment(error)) {
    const std::wstring path = entry->path().wstring();
    if (!isRealFolder(path)) continue;
    if (path.ends_with(L".Blobs") ? !ExternalFolder(path).takeAlone() : areInUse(path)) return true;
  }
  return false;
}

void FilesOfCopy::remove(const std::wstring& copy) {
  if (!isRealFolder(keptFolderOf(copy))) return;
  boost::system::error_code error, ignored;
  for (bfs::directory_iterator version(keptFolderOf(copy), error), end; !error && version != end;
       version.increment(error))
    if (!isRealFolder(version->path()) || !areInUse(version->path().wstring()))
      bfs::remove_all(version->path(), ignored);
  bfs::remove(keptFolderOf(copy), ignored);
}

// What lies beside a copy that has not been saved is that of an earlier one.
std::wstring FilesOfCopy::baseOf(const ExternalRecord& record, const std::wstring& copy, const std::wstring& original) {
  const bool isKept = keepsItsFiles(copy);
  const std::wstring base = isKept ? keptBaseOf(copy) : copy;
  const bool isBeside = (isKept || !hasSizeAndTimeOf(copy, original)) && !record.file(base).empty();
  return isBeside ? base : fileBehindLink(original);
}
}
