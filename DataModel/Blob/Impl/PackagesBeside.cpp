#include "DataModel/Blob/Impl/PackagesBeside.h"

#include "DataModel/Blob/Impl/ExternalRecord.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Zip/AsideFile.h"
#include "Platform/Streams/ZipPackage.h"

#include <algorithm>
#include <cerrno>
#include <dirent.h>
#include <filesystem>
#include <fstream>
#include <sys/stat.h>
#include <unistd.h>
#include <utility>

namespace Qv {
namespace {
constexpr std::size_t mostLists = 16, many = 500;

bool mayBePackage(const std::string& file) {
  std::ifstream stream(file, std::ios::binary);
  char start[2] = {};
  stream.read(start, sizeof start);
  return !stream.is_open() || (start[0] == 'P' && start[1] == 'K');
}

// Splits a place into the name of its folder and the name of the file.
std::pair<std::wstring, std::wstring> split(const std::wstring& place) {
  const std::size_t slash = place.find(L'/');
  return {place.substr(0, slash), place.substr(slash + 1)};
}

// Empty when the file may be a package but can't be read.
std::optional<PackagesBeside::Places> namedInFile(const std::string& file) {
  if (!mayBePackage(file)) return PackagesBeside::Places();
  Status ignored;
  const std::unique_ptr<ZipPackage> package = ZipPackage::open(ToIString(file), ignored);
  return package ? std::optional(PackagesBeside::namedIn(*package)) : std::nullopt;
}
}

PackagesBeside::Places PackagesBeside::namedIn(const ZipPackage& package) {
  Places places;
  for (const ExternalRecord& record : ExternalRecord::allIn(*package.getRoot())) places.insert(record.relativePlace());
  return places;
}

std::shared_ptr<PackagesBeside> PackagesBeside::at(const std::wstring& documentFile) {
  const std::wstring folder = documentFile.substr(0, documentFile.rfind(L'/') + 1);
  static auto& mutex = *new std::mutex;
  static auto& lists = *new std::map<std::wstring, std::shared_ptr<PackagesBeside>>;
  const std::lock_guard lock(mutex);
  if (lists.size() >= mostLists && !lists.contains(folder)) lists.clear();
  std::shared_ptr<PackagesBeside>& list = lists[folder];
  if (!list) list = std::make_shared<PackagesBeside>(ToHString(folder));
  return list;
}

PackagesBeside::Stamp PackagesBeside::stampOf(const struct stat& info) {
  return {info.st_ino,          info.st_size,        info.st_mtim.tv_sec,
          info.st_mtim.tv_nsec, info.st_ctim.tv_sec, info.st_ctim.tv_nsec};
}

void PackagesBeside::readOnce() {
  const std::lock_guard lock(m_mutex);
  if (m_nLooks == 0) look();
}

bool PackagesBeside::areMany() {
  const std::lock_guard lock(m_mutex);
  return m_packages.size() >= many;
}

// Looks twice, since a single look may miss a package that is being renamed: it may come to the new name before the
// rename and to the old name after it. The second look can't be spared by comparing the folder's time: two changes
// within a few milliseconds may leave the same time, and often a save in this folder has just ended.
std::map<std::wstring, PackagesBeside::Named> PackagesBeside::whichAreNamed(
    const std::map<std::wstring, Places>& wanted) {
  const std::lock_guard lock(m_mutex);
  std::map<std::wstring, Named> before = whichAreNamedNow(wanted);
  std::map<std::wstring, Named> named = before.empty() ? before : whichAreNamedNow(wanted);
  std::erase_if(named, [&](const auto& one) { return !before.contains(one.first); });
  for (auto& [documentFile, places] : named) places.ofOthers.merge(before[documentFile].ofOthers);
  return named;
}

std::map<std::wstring, PackagesBeside::Named> PackagesBeside::whichAreNamedNow(
    const std::map<std::wstring, Places>& wanted) {
  std::map<std::wstring, Named> named;
  if (wanted.empty() || !look()) return named;
  for (const auto& [documentFile, places] : wanted) {
    const auto document = m_packages.find(ToHString(documentFile.substr(documentFile.rfind(L'/') + 1)));
    if (document != m_packages.end()) named.emplace(documentFile, whichAreNamed(places, document->second));
  }
  return named;
}

PackagesBeside::Named PackagesBeside::whichAreNamed(const Places& places, const Package& document) {
  Named named;
  for (const std::wstring& place : places) {
    const bool isOfDocument = document.places.contains(place);
    if (isOfDocument) named.ofDocument.insert(place);
    if (countNaming(place) > (isOfDocument ? 1u : 0u) || isMissed(place)) named.ofOthers.insert(place);
  }
  return named;
}

unsigned PackagesBeside::countNaming(const std::wstring& place) const {
  const auto [folder, file] = split(place);
  const auto files = m_namingPackages.find(folder);
  if (files == m_namingPackages.end()) return 0;
  const auto naming = files->second.find(file);
  return naming == files->second.end() ? 0 : naming->second;
}

bool PackagesBeside::isMissed(const std::wstring& place) {
  return std::ranges::any_of(m_namingPackages, [file = split(place).second, this](const auto& naming) {
    return naming.second.contains(file) && missingIn(naming.first, naming.second).contains(file);
  });
}

// Returns the named files that are missing in the folder. Reading the list of the folder is faster than looking for
// each file. But where letter case doesn't matter, the list may spell a name differently. So names that aren't in the
// list are looked up one by one.
const std::set<std::wstring>& PackagesBeside::missingIn(const std::wstring& folder, const NamedFiles& named) {
  const auto [missing, isNew] = m_missing.try_emplace(folder);
  if (!isNew) return missing->second;
  const std::string path = m_folder + ToHString(folder) + "/";
  std::set<std::string> present;
  std::error_code error;
  for (std::filesystem::directory_iterator entry(path, error), end; !error && entry != end; entry.increment(error))
    present.insert(entry->path().filename().string());
  for (const auto& [file, count] : named)
    if (const std::string name = ToHString(file); !present.contains(name) && ::access((path + name).c_str(), F_OK) != 0)
      missing->second.insert(file);
  return missing->second;
}

std::optional<PackagesBeside::Places> PackagesBeside::whichAreNamed(const Places& places) {
  const std::lock_guard lock(m_mutex);
  Places named;
  for (int looks = 0; looks < 2; ++looks) {  // a single look may miss a package that is being renamed
    if (!look()) return std::nullopt;
    for (const std::wstring& place : places)
      if (countNaming(place) > 0) named.insert(place);
  }
  return named;
}

// Reads new and changed packages in the folder. False when a package couldn't be read.
bool PackagesBeside::look() {
  const std::unique_ptr<DIR, int (*)(DIR*)> folder(::opendir(m_folder.c_str()), ::closedir);
  if (!folder) return false;
  ++m_nLooks;
  m_nFound = 0;
  m_missing.clear();
  bool isKnown = true;
  errno = 0;
  for (const dirent* entry; (entry = ::readdir(folder.get())); errno = 0)
    if (entry->d_type != DT_DIR) isKnown &= lookAt(::dirfd(folder.get()), entry->d_name);
  isKnown &= errno == 0;
  if (m_nFound == m_packages.size()) return isKnown;
  // The folder's list may omit a file that is being replaced at this moment. So each file that seems to be missing is
  // looked up again.
  std::vector<std::string> missing;
  for (const auto& [name, package] : m_packages)
    if (package.look != m_nLooks) missing.push_back(name);
  for (const std::string& name : missing) {
    isKnown &= lookAt(::dirfd(folder.get()), name);
    const auto package = m_packages.find(name);
    if (package->second.look == m_nLooks) continue;
    forget(package->second);
    m_packages.erase(package);
  }
  return isKnown;
}

// False when the file may be a package but can't be read.
bool PackagesBeside::lookAt(int folder, const std::string& name) {
  struct stat info;
  if (::fstatat(folder, name.c_str(), &info, 0) != 0 || !S_ISREG(info.st_mode)) return true;
  const Stamp stamp = stampOf(info);
  auto package = m_packages.find(name);
  if (package == m_packages.end()) {
    if (Zip::AsideFile::isOne(name)) return true;
    package = m_packages.emplace(name, Package()).first;
  }
  package->second.look = m_nLooks;
  ++m_nFound;
  if (package->second.stamp == stamp) return true;
  if (!readPackage(name, package->second)) return false;
  package->second.stamp = stamp;
  return true;
}

bool PackagesBeside::readPackage(const std::string& name, Package& package) {
  forget(package);
  package.stamp.reset();
  package.places.clear();
  std::optional<Places> places = namedInFile(m_folder + name);
  if (!places) return false;
  package.places = std::move(*places);
  for (const std::wstring& place : package.places) {
    const auto [folder, file] = split(place);
    ++m_namingPackages[folder][file];
  }
  return true;
}

void PackagesBeside::forget(const Package& package) {
  for (const std::wstring& place : package.places) {
    const auto [folder, file] = split(place);
    auto& files = m_namingPackages[folder];
    if (--files[file] == 0) files.erase(file);
    if (files.empty()) m_namingPackages.erase(folder);
  }
}
}
