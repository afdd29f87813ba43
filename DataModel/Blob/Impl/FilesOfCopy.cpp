#include "DataModel/Blob/Impl/FilesOfCopy.h"

#include "DataModel/Blob/Impl/ExternalFolder.h"
#include "DataModel/Blob/Impl/ExternalRecord.h"
#include "Platform/Base/NetworkDrive.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Files.h"
#include "Platform/Streams/MadeFiles.h"
#include "Platform/Streams/Zip/AsideFile.h"
#include "Platform/Streams/ZipPackage.h"

#include <boost/filesystem/operations.hpp>
#include <sys/stat.h>

namespace Qv {
namespace {
namespace bfs = boost::filesystem;

std::wstring keptFolderOf(const std::wstring& copy) { return copy + L".Files"; }

// Each version of the copy has a folder of its own, because an open document may still read the files of an older
// version.
std::wstring versionFolderOf(const std::wstring& copy, const std::wstring& package) {
  struct stat info {};
  ::lstat(ToHString(package).c_str(), &info);
  return formatText(L"%1%/%2%.%3%", keptFolderOf(copy), info.st_mtim.tv_sec, info.st_mtim.tv_nsec);
}

// False for a symbolic link. In a project from somebody else, a link may lead anywhere.
bool isRealFolder(const bfs::path& folder) {
  boost::system::error_code error;
  return bfs::is_directory(bfs::symlink_status(folder, error));
}

// The base for the records of a version of the copy. Empty when no files are kept for that version. `package` is that
// version, or a file with the same size and time.
std::wstring keptBaseOf(const std::wstring& copy, const std::wstring& package) {
  const std::wstring folder = versionFolderOf(copy, package), base = folder + L"/package";
  const bool isKept = isRealFolder(keptFolderOf(copy)) && isRealFolder(folder) && hasSizeAndTimeOf(base, package);
  return isKept ? base : std::wstring();
}

// The base for one record. This can be the kept files, the files beside the copy, or the files beside the original.
// Files beside the copy are used only if the copy has been saved. Otherwise they belong to an earlier copy.
std::wstring baseOfVersion(const ExternalRecord& record, const std::wstring& copy, const std::wstring& package,
                           const std::wstring& original) {
  const std::wstring kept = keptBaseOf(copy, package), base = kept.empty() ? copy : kept;
  const bool isBeside = (!kept.empty() || !hasSizeAndTimeOf(package, original)) && !record.file(base).empty();
  return isBeside ? base : fileBehindLink(original);
}

// Notes that the library has made the files of a version. The notes are missing when an earlier release has made the
// version, or another process on a file system that can't store them. If the folder is named after the time of its
// package, the files that the package names belong to the version.
void noteKeptVersion(const std::wstring& copy, const bfs::path& version) {
  const std::wstring base = (version / "package").wstring();
  if (MadeFiles::isNoted(version) || versionFolderOf(copy, base) != version.wstring()) return;
  Status ignored;
  const std::unique_ptr<ZipPackage> package = ZipPackage::open(base, ignored);
  if (!package) return;
  MadeFiles::note(version);
  MadeFiles::note(base);
  for (const ExternalRecord& record : ExternalRecord::allIn(*package->getRoot())) {
    const bfs::path file = record.file(base);
    if (file.empty()) continue;
    for (const bfs::path& made : {file, file.parent_path(), file.parent_path() / ".lock"}) MadeFiles::note(made);
  }
}

// Makes the folder and holds it. It tries several times, since a clean-up may remove the empty folder before it is
// held.
std::optional<ExternalFolder> makeKeptFolder(const std::wstring& copy) {
  std::optional<ExternalFolder> held;
  for (int attempt = 0; attempt < 3; ++attempt) {
    boost::system::error_code error;
    if (bfs::create_directory(keptFolderOf(copy), error)) MadeFiles::note(keptFolderOf(copy));
    if (!isRealFolder(keptFolderOf(copy))) break;
    if (held.emplace(keptFolderOf(copy)).isHeld()) return held;
  }
  return std::nullopt;
}

// Copies the document file and keeps its external files. The copy appears only when all files are in their place. Until
// then the held lock protects them.
bool copyWithFiles(const std::wstring& source, const std::wstring& copy, const std::wstring& original) {
  const std::optional<ExternalFolder> held = makeKeptFolder(copy);
  if (!held) return false;
  boost::system::error_code error;
  const std::wstring filled = formatText(L"%1%/%2%", keptFolderOf(copy), bfs::unique_path().wstring());
  const std::wstring base = filled + L"/package";
  if (!bfs::create_directory(filled, error)) return false;
  MadeFiles::note(filled);
  if (!copyFileKeepingTime(source, base, error)) return false;
  Status ignored;
  if (const std::unique_ptr<ZipPackage> package = ZipPackage::open(base, ignored))
    for (const ExternalRecord& record : ExternalRecord::allIn(*package->getRoot()))
      if (const std::wstring file = record.file(baseOfVersion(record, source, base, original));
          !file.empty() && !record.linkIn(file, base))
        return false;
  const std::wstring next = filled + L".copy";
  bfs::create_hard_link(base, next, error);
  if (error && !copyFileKeepingTime(base, next, error)) return false;
  MadeFiles::note(next);
  MadeFiles::note(filled, versionFolderOf(copy, base));
  // This fails when another process has kept the same version. Then the files of that process are used.
  bfs::rename(filled, versionFolderOf(copy, base), error);
  MadeFiles::note(next, copy);
  return NetworkDrive::replace(ToHString(next), ToHString(copy));
}
}

// Locks the source's folders meanwhile, so that no save deletes external files before they are copied.
bool FilesOfCopy::copyDocumentFile(const std::wstring& path, const std::wstring& copy, const std::wstring& original,
                                   boost::system::error_code& error) {
  const std::wstring source = fileBehindLink(path);
  std::optional<ExternalFolder> held, heldKept;
  if (ExternalRecord::hasBlobsFolder(source)) held.emplace(ExternalRecord::blobsFolder(source));
  if (source != original && isRealFolder(keptFolderOf(source))) heldKept.emplace(keptFolderOf(source));
  const bool mayHaveFiles = held || heldKept;
  const bool isCopied =
      (mayHaveFiles && copyWithFiles(source, copy, original)) || copyFileKeepingTime(source, copy, error);
  if (mayHaveFiles) remove(copy);
  return isCopied;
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
  ExternalFolder kept(keptFolderOf(copy));
  if (!kept.takeAlone()) return;
  const bfs::path present = versionFolderOf(copy, copy);
  boost::system::error_code error, ignored;
  for (bfs::directory_iterator entry(keptFolderOf(copy), error), end; !error && entry != end; entry.increment(error)) {
    const bfs::path& path = entry->path();
    if (path == present || path.filename() == ".lock" || (isRealFolder(path) && areInUse(path.wstring()))) continue;
    Zip::AsideFile::removeAbandonedBeside((path / "package").string());
    noteKeptVersion(copy, path);
    if (!MadeFiles::areAsMade(path)) continue;
    // The folder is renamed first. If the deletion stops halfway, the rest must not look like a complete version.
    const bfs::path unused = path.parent_path() / bfs::unique_path();
    MadeFiles::note(path, unused);
    bfs::rename(path, unused, ignored);
    MadeFiles::remove(unused);
  }
  kept.removeIfEmpty();
}

std::wstring FilesOfCopy::baseOf(const ExternalRecord& record, const std::wstring& copy, const std::wstring& original) {
  return baseOfVersion(record, copy, copy, original);
}
}
