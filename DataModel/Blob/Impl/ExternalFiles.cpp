#include "DataModel/Blob/Impl/ExternalFiles.h"

#include "Platform/Base/AppLog.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/Zip/AsideFile.h"
#include "Platform/Streams/ZipPackage.h"

#include <algorithm>
#include <boost/filesystem/operations.hpp>
#include <fstream>
#include <optional>

namespace Qv {
namespace {
namespace bfs = boost::filesystem;
constexpr std::wstring_view markSuffix = L"%wip";  // No record has it: a percent sign in a name is escaped.

std::wstring markOf(const std::wstring& place) { return place + std::wstring(markSuffix); }

bool mayBePackage(const std::wstring& file) {
  boost::system::error_code error;
  if (!bfs::is_regular_file(file, error)) return false;
  std::ifstream stream(ToHString(file), std::ios::binary);
  char start[2] = {};
  stream.read(start, sizeof start);
  return !stream.is_open() || (start[0] == 'P' && start[1] == 'K');
}

// None when there may be some that can't be read.
std::optional<std::vector<ExternalRecord>> recordsOf(const std::wstring& file) {
  if (!mayBePackage(file)) return std::vector<ExternalRecord>();
  Status ignored;
  const std::unique_ptr<ZipPackage> package = ZipPackage::open(file, ignored);
  return package ? std::optional(ExternalRecord::allIn(*package->getRoot())) : std::nullopt;
}

template <class Step>
void forEachFile(const bfs::path& folder, Step step) {
  boost::system::error_code error;
  for (bfs::directory_iterator file(folder, error), end; !error && file != end; file.increment(error))
    step(file->path().generic_wstring());
}

// What can't be deleted stays, as does a folder that isn't empty.
void remove(const std::wstring& path) {
  boost::system::error_code error;
  bfs::remove(path, error);
}

// What the packages in the folder name. None when one of them can't be read.
std::optional<std::set<std::wstring>> placesInUse(const std::wstring& base) {
  std::optional<std::set<std::wstring>> places(std::in_place);
  forEachFile(bfs::path(base).parent_path(), [&](const std::wstring& file) {
    const auto records = places ? recordsOf(file) : std::nullopt;
    if (!records) return places.reset();
    for (const ExternalRecord& record : *records) places->insert(record.place(base));
  });
  return places;
}
}

ExternalFiles::~ExternalFiles() {
  for (const auto& [place, marked] : m_marked) {
    if (marked.isNew) remove(place);
    if (marked.mark) remove(markOf(place));
    remove(ExternalRecord::blobsFolder(marked.base));
  }
}

// New files

ExternalRecord ExternalFiles::reserve(const ExternalRecord& wanted, const std::wstring& base) {
  boost::system::error_code error;
  bfs::create_directories(ExternalRecord::blobsFolder(base), error);
  if (!wanted.staysBeside(base)) return wanted;  // It can't be stored.
  try {
    for (unsigned number = 1;; ++number) {
      const ExternalRecord record = number == 1 ? wanted : wanted.numbered(number);
      const std::wstring place = record.place(base);
      Zip::File mark = Zip::AsideFile::createLocked(ToHString(markOf(place)));
      if (!mark) continue;
      if (bfs::exists(bfs::symlink_status(place, error))) {
        remove(markOf(place));
        continue;
      }
      const std::lock_guard lock(m_mutex);
      m_marked[place] = {base, std::move(mark), /*isNew*/ true};
      return record;
    }
  } catch (const std::exception& exception) {
    AppLogMgr::appLog(AppLogMgr::eWarning, formatText(L"Exception Copying Blob: %1%", exception.what()));
    return wanted;
  }
}

bool ExternalFiles::store(const std::wstring& source, const ExternalRecord& reserved, const std::wstring& base) {
  std::unique_lock lock(m_mutex);
  const auto found = m_marked.find(reserved.place(base));
  const bool isReserved = found != m_marked.end() && found->second.isNew;
  lock.unlock();
  return isReserved && reserved.copyIn(source, base);
}

bool ExternalFiles::store(const ExternalCopy& copy, Status& status) {
  if (store(copy.source, copy.record, copy.base)) return true;
  status.addError(formatText(L"The external file \"%1%\" could not be written.", copy.record.place(copy.base)));
  return false;
}

// Files that lose their use

bool ExternalFiles::releaseUnsaved(const ExternalRecord& record, const std::wstring& base) {
  const std::lock_guard lock(m_mutex);
  const auto found = m_marked.find(record.place(base));
  if (found == m_marked.end() || !found->second.isNew) return false;
  remove(found->first);
  remove(markOf(found->first));
  m_marked.erase(found);
  return true;
}

void ExternalFiles::release(const ExternalRecord& record, const std::wstring& base) {
  if (releaseUnsaved(record, base) || !record.isBeside(base) || record.file(base).empty()) return;
  const std::wstring place = record.place(base);
  const std::lock_guard lock(m_mutex);
  if (m_marked.contains(place)) return;
  Marked& marked = m_marked[place];
  marked.base = base;
  try {
    marked.mark = Zip::AsideFile::createLocked(ToHString(markOf(place)));
  } catch (const std::exception&) {  // Only a process that is killed would need it.
  }
}

void ExternalFiles::releaseAllOf(const std::wstring& base) {
  boost::system::error_code error;
  if (!bfs::is_directory(ExternalRecord::blobsFolder(base), error)) return;
  for (const ExternalRecord& record : recordsOf(base).value_or(std::vector<ExternalRecord>())) release(record, base);
}

void ExternalFiles::commit(const std::wstring& base) {
  std::unique_lock lock(m_mutex);
  MarkedFiles marked;
  for (auto file = m_marked.begin(); file != m_marked.end();) {
    const auto next = std::next(file);
    if (file->second.base == base) marked.insert(m_marked.extract(file));
    file = next;
  }
  lock.unlock();
  if (marked.empty()) return;
  MarkedFiles all = leftByKilledProcesses(base);  // First: it has the marks that could not be made anew.
  all.merge(marked);
  deleteUnused(all, base);
}

// Whoever has a document open has its files locked, and may be saving a package that names them. They stay with their
// marks then. Those who have a copy for references open, which has hard links, don't need this name.
void ExternalFiles::deleteUnused(const MarkedFiles& files, const std::wstring& base) {
  const auto isNew = [](const auto& file) { return file.second.isNew; };
  const auto inUse = std::all_of(files.begin(), files.end(), isNew) ? std::nullopt : placesInUse(base);
  for (const auto& [place, marked] : files) {
    const bool isUsed = marked.isNew || (inUse && inUse->contains(place));
    boost::system::error_code error;
    if (!isUsed && inUse) {
      const Zip::File locked = Zip::AsideFile::lockIfFree(ToHString(place));
      if (locked || bfs::hard_link_count(place, error) > 1) remove(place);
    }
    if (marked.mark && (isUsed || !bfs::exists(place, error))) remove(markOf(place));
  }
  remove(ExternalRecord::blobsFolder(base));
}

ExternalFiles::MarkedFiles ExternalFiles::leftByKilledProcesses(const std::wstring& base) {
  MarkedFiles files;
  forEachFile(ExternalRecord::blobsFolder(base), [&](const std::wstring& file) {
    if (!file.ends_with(markSuffix)) return;
    if (Zip::File mark = Zip::AsideFile::lockIfFree(ToHString(file)))
      files[file.substr(0, file.size() - markSuffix.size())] = {base, std::move(mark)};
  });
  for (const auto& [place, marked] : files) Zip::AsideFile::removeAbandonedBeside(ToHString(place));
  return files;
}
}
