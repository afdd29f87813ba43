#include "DataModel/Blob/Impl/ExternalFiles.h"

#include "DataModel/Document/Document.h"
#include "DataModel/Document/Impl/DocumentImpl.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Commands/TestFiles.h"
#include "Platform/Streams/Files.h"
#include "Platform/Streams/ZipPackage.h"

#include <boost/filesystem/operations.hpp>

namespace Qv {
namespace {
namespace bfs = boost::filesystem;
constexpr const wchar_t* waitingSuffix = L"%new";  // No record has it: a percent sign in a name is escaped.

void addPlacesOfPackage(const std::wstring& path, const std::wstring& base, ExternalFiles::Places& places) {
  Status ignored;
  if (const std::unique_ptr<ZipPackage> package = ZipPackage::open(path, ignored))
    for (const ExternalRecord& record : ExternalRecord::allIn(*package->getRoot())) places.insert(record.place(base));
}

bool hasBlobsFolder(const std::wstring& base) {
  boost::system::error_code error;
  return bfs::is_directory(ExternalRecord::blobsFolder(base), error);
}

// A ".bak" file is the base itself, as a running save keeps it.
bool isNeighbour(const bfs::path& file, const bfs::path& base) {
  const std::wstring stem = file.stem().wstring(), ownStem = base.stem().wstring();
  if (stem != ownStem && !stem.starts_with(ownStem + L" (other version ")) return false;
  boost::system::error_code error;
  return file.extension() != ".bak" && !bfs::equivalent(file, base, error);
}
}

ExternalFiles::ExternalFiles(const Document* document) : m_pDocument(document) {}

ExternalFiles::~ExternalFiles() {
  boost::system::error_code error;
  for (const auto& [place, base] : m_waitingFor) bfs::remove(place + waitingSuffix, error);
}

// Places

ExternalFiles::Places ExternalFiles::placesOfNeighbours(const std::wstring& base) {
  Places places;
  if (!hasBlobsFolder(base)) return places;
  boost::system::error_code error;
  for (bfs::directory_iterator file(bfs::path(base).parent_path(), error), end; !error && file != end;
       file.increment(error))
    if (isNeighbour(file->path(), base)) addPlacesOfPackage(file->path().wstring(), base, places);
  return places;
}

// A file at the base that is not the document's own is replaced as a whole, so its places are free. But what another
// program has saved over the document's file is kept beside it as another version.
const ExternalFiles::Survey& ExternalFiles::survey(const std::wstring& base) {
  if (m_survey.base == base) return m_survey;
  m_survey = {base, placesOfNeighbours(base), {}};
  const ZipPackage* const own = m_pDocument && hasBlobsFolder(base) ? m_pDocument->impl()->zipPackage() : nullptr;
  if (own && own->fileChangedByOthers())
    addPlacesOfPackage(base, base, m_survey.ofOthers);
  else if (own && own->readsFileAt(base))
    addPlacesOfPackage(base, base, m_survey.ofOwnFile);
  return m_survey;
}

std::wstring ExternalFiles::temporaryBase() {
  const std::lock_guard lock(m_mutex);
  if (!m_pTemporaryFolder) m_pTemporaryFolder = std::make_unique<TemporaryFile>(L"files");
  return m_pTemporaryFolder->toString() + L"/Document";
}

void ExternalFiles::startSave() {
  const std::lock_guard lock(m_mutex);
  m_survey = {};
}

ExternalRecord ExternalFiles::reserve(const ExternalRecord& wanted, const std::wstring& base) {
  const std::lock_guard lock(m_mutex);
  const Survey& taken = survey(base);
  for (unsigned number = 1;; ++number) {
    const ExternalRecord record = number == 1 ? wanted : wanted.numbered(number);
    const std::wstring place = record.place(base);
    if (!taken.ofOthers.contains(place) && !taken.ofOwnFile.contains(place) && m_reserved.insert(place).second)
      return record;
  }
}

bool ExternalFiles::mayReplace(const ExternalRecord& record, const std::wstring& base) {
  const std::lock_guard lock(m_mutex);
  return record.isBeside(base) && !survey(base).ofOthers.contains(record.place(base));
}

// Files

bool ExternalFiles::store(const std::wstring& source, const ExternalRecord& record, const std::wstring& base) {
  const std::wstring place = record.place(base);
  boost::system::error_code error;
  if (!bfs::exists(place, error) || bfs::equivalent(source, place, error)) {
    if (!record.copyIn(source, base)) return false;
    const std::lock_guard lock(m_mutex);
    if (m_waitingFor.erase(place)) bfs::remove(place + waitingSuffix, error);
    return true;
  }
  if (record.file(base).empty() || OS::platformIsReadOnly(place) ||
      !record.withSuffix(waitingSuffix).copyIn(source, base))
    return false;
  const std::lock_guard lock(m_mutex);
  m_waitingFor[place] = base;
  return true;
}

bool ExternalFiles::store(const ExternalCopy& copy, Status& status) {
  if (store(copy.source, copy.record, copy.base)) return true;
  status.addError(
      formatText(L"The file \"%1%\" could not be copied to \"%2%\".", copy.source, copy.record.place(copy.base)));
  return false;
}

std::wstring ExternalFiles::file(const ExternalRecord& record, const std::wstring& base) const {
  const std::lock_guard lock(m_mutex);
  return (m_waitingFor.contains(record.place(base)) ? record.withSuffix(waitingSuffix) : record).file(base);
}

// A file that can't take its place goes on waiting, for the next save.
void ExternalFiles::commit(const std::wstring& base, Status& status) {
  const std::lock_guard lock(m_mutex);
  m_survey = {};
  m_reserved.clear();
  std::erase_if(m_waitingFor, [&](const auto& waiting) {
    const auto& [place, itsBase] = waiting;
    if (itsBase != base) return false;
    boost::system::error_code error;
    if (moveFileOver(place + waitingSuffix, place, error)) return true;
    status.addError(formatText(L"The file \"%1%\" could not be replaced. %2%", place, error.message()));
    return error == boost::system::errc::no_such_file_or_directory;
  });
}
}
