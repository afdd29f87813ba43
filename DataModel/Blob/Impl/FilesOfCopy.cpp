#include "DataModel/Blob/Impl/FilesOfCopy.h"

#include "DataModel/Blob/Impl/ExternalRecord.h"
#include "Platform/Base/Status.h"
#include "Platform/Streams/Files.h"
#include "Platform/Streams/ZipPackage.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace {
namespace bfs = boost::filesystem;

std::wstring keptFolderOf(const std::wstring& copy) { return copy + L".Files"; }
std::wstring keptBaseOf(const std::wstring& copy) { return keptFolderOf(copy) + L"/package"; }

// A received project may bring the folder as a symbolic link that leads anywhere.
bool keepsItsFiles(const std::wstring& copy) {
  boost::system::error_code error;
  return hasSizeAndTimeOf(keptBaseOf(copy), copy) && bfs::is_directory(bfs::symlink_status(keptFolderOf(copy), error));
}

bool mayHaveFiles(const std::wstring& source, const std::wstring& original) {
  boost::system::error_code error;
  return bfs::is_directory(ExternalRecord::blobsFolder(source), error) || (source != original && keepsItsFiles(source));
}

bool makeHardLink(const bfs::path& file, const bfs::path& link) {
  boost::system::error_code error;
  bfs::create_directory(link.parent_path(), error);
  const bfs::path real = bfs::canonical(file, error);
  if (!error) bfs::create_hard_link(real, link, error);
  return !error;
}

void keepFiles(const std::wstring& source, const std::wstring& copy, const std::wstring& original) {
  Status ignored;
  boost::system::error_code error;
  const std::wstring base = keptBaseOf(copy);
  const std::unique_ptr<ZipPackage> package = ZipPackage::open(copy, ignored);
  if (!package || !bfs::create_directory(keptFolderOf(copy), error)) return;
  if (!makeHardLink(copy, base) && !copyFileKeepingTime(copy, base, error)) return;
  for (const ExternalRecord& record : ExternalRecord::allIn(*package->getRoot())) {
    const std::wstring file = record.file(FilesOfCopy::baseOf(record, source, original));
    if (!file.empty() && !makeHardLink(file, record.place(base))) record.copyIn(file, base);
  }
}
}

bool FilesOfCopy::copyDocumentFile(const std::wstring& source, const std::wstring& copy, const std::wstring& original,
                                   boost::system::error_code& error) {
  if (!copyFileKeepingTime(source, copy, error)) return false;
  if (mayHaveFiles(source, original)) {
    remove(copy);
    keepFiles(source, copy, original);
  }
  return true;
}

void FilesOfCopy::remove(const std::wstring& copy) {
  boost::system::error_code error;
  bfs::remove_all(keptFolderOf(copy), error);
}

// What lies beside a copy that has not been saved is that of an earlier one.
std::wstring FilesOfCopy::baseOf(const ExternalRecord& record, const std::wstring& copy, const std::wstring& original) {
  const bool isKept = keepsItsFiles(copy);
  if (!isKept && hasSizeAndTimeOf(copy, original)) return original;
  const std::wstring base = isKept ? keptBaseOf(copy) : copy;
  return record.file(base).empty() ? original : base;
}
}
