#include "DataModel/Blob/Impl/PackagesBeside.h"

#include "DataModel/Blob/Impl/ExternalRecord.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Zip/AsideFile.h"
#include "Platform/Streams/ZipPackage.h"

#include <boost/filesystem/operations.hpp>
#include <fstream>
#include <sys/stat.h>

namespace Qv {
namespace {
namespace bfs = boost::filesystem;

bool mayBePackage(const std::string& file) {
  std::ifstream stream(file, std::ios::binary);
  char start[2] = {};
  stream.read(start, sizeof start);
  return !stream.is_open() || (start[0] == 'P' && start[1] == 'K');
}

// None when there may be some that can't be read.
std::optional<PackagesBeside::Places> namedInFile(const bfs::path& file) {
  if (!mayBePackage(file.string())) return PackagesBeside::Places();
  Status ignored;
  const std::unique_ptr<ZipPackage> package = ZipPackage::open(file.wstring(), ignored);
  return package ? std::optional(PackagesBeside::namedIn(*package)) : std::nullopt;
}
}

PackagesBeside::Places PackagesBeside::namedIn(const ZipPackage& package) {
  Places places;
  for (const ExternalRecord& record : ExternalRecord::allIn(*package.getRoot())) places.insert(record.relativePlace());
  return places;
}

std::optional<PackagesBeside::Named> PackagesBeside::namedBeside(const std::wstring& documentFile) {
  const bfs::path document(documentFile);
  std::map<std::wstring, Package> known = std::exchange(m_packages, {});
  Named named;
  boost::system::error_code error;
  for (bfs::directory_iterator file(document.parent_path(), error), end; !error && file != end; file.increment(error)) {
    const bfs::path& path = file->path();
    struct stat info;
    if (::stat(path.c_str(), &info) != 0 || !S_ISREG(info.st_mode) || Zip::AsideFile::isOne(path.string())) continue;
    const Stamp stamp(info.st_ino, info.st_size, info.st_mtim.tv_sec, info.st_mtim.tv_nsec, info.st_ctim.tv_sec,
                      info.st_ctim.tv_nsec);
    const std::wstring name = path.filename().wstring();
    auto package = known.extract(name);
    if (!package || package.mapped().stamp != stamp) {
      std::optional<Places> places = namedInFile(path);
      if (!places) return std::nullopt;
      m_packages[name] = {stamp, std::move(*places)};
    } else {
      m_packages.insert(std::move(package));
    }
    const Places& places = m_packages[name].places;
    (path.filename() == document.filename() ? named.ofDocument : named.ofOthers).insert(places.begin(), places.end());
  }
  if (error || !m_packages.contains(document.filename().wstring())) return std::nullopt;
  return named;
}
}
