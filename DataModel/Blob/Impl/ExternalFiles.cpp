#include "DataModel/Blob/Impl/ExternalFiles.h"

#include "DataModel/AutoSave/AutoSaveOptionsGroup.h"
#include "DataModel/Blob/Impl/ExternalFolder.h"
#include "DataModel/Blob/Impl/FilesOfRecovery.h"
#include "DataModel/Document/Document.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/Status.h"
#include "Platform/Base/Text.h"
#include "Platform/Streams/MadeFiles.h"
#include "Platform/Streams/Zip/AsideFile.h"
#include "Platform/Streams/ZipPackage.h"

#include <boost/filesystem/operations.hpp>
#include <cerrno>
#include <fcntl.h>

namespace Qv {
namespace {
namespace bfs = boost::filesystem;

// The endings of marks. No record can have a name with these endings, since a percent sign in a name is escaped.
const std::wstring newEnding = L"%wip", oldEnding = L"%old";

// Returns 0, or the error number. That is EEXIST when the mark exists already.
int makeMark(const std::wstring& path) {
  const Zip::File mark(::open(ToHString(path).c_str(), O_WRONLY | O_CREAT | O_EXCL | O_CLOEXEC, 0666));
  if (!mark) return errno;
  MadeFiles::note(path);
  return 0;
}

bool exists(const std::wstring& path) {
  boost::system::error_code error;
  return bfs::exists(bfs::symlink_status(path, error));
}

// A mark that can't be deleted stays.
void removeMark(const std::wstring& path) {
  boost::system::error_code ignored;
  bfs::remove(path, ignored);
}

// The part of the path that records and packages contain: "DOCUMENT.Blobs/ASSET-PART".
std::wstring relativeOf(const std::wstring& place) {
  return place.substr(place.rfind(L'/', place.rfind(L'/') - 1) + 1);
}

bool hasMark(const std::wstring& place) { return exists(place + newEnding) || exists(place + oldEnding); }
}

ExternalFiles::ExternalFiles() = default;

ExternalFiles::~ExternalFiles() {
  for (const auto& [files, base] : CleanUps::get().withdraw(this)) m_toCleanUp.insert(base);
  for (const auto& [place, base] : std::exchange(m_new, {})) {
    MadeFiles::remove(place);
    removeMark(place + newEnding);
  }
  m_released.clear();
  m_setAside.clear();
  m_needed.clear();
  for (const std::wstring& base : std::set<std::wstring>(m_toCleanUp))
    if (!leaveCleanUp(base)) CleanUps::run({{this, base}});
}

// ---- Folders ----

std::shared_ptr<ExternalFolder> ExternalFiles::hold(const std::wstring& folder, ExternalFolder::Time end) {
  std::shared_ptr<ExternalFolder>& held = m_folders[folder];
  if (!held || !held->isHeld()) held = std::make_shared<ExternalFolder>(folder, end);
  return held;
}

// Makes the folder, and holds it. It tries several times, since a clean-up in another process may delete the empty
// folder before it is held. The user may also have deleted a folder that was held before.
bool ExternalFiles::makeFolder(const std::wstring& base) {
  const std::wstring folder = ExternalRecord::blobsFolder(base);
  for (int attempt = 0; attempt < 3; ++attempt) {
    boost::system::error_code error;
    if (bfs::create_directories(folder, error)) {
      MadeFiles::note(folder);
      m_folders.erase(folder);
    }
    if (hold(folder)->isHeld()) return true;
  }
  return false;
}

bool ExternalFiles::holdFilesOf(const Document* document, const ZipPackage& package) {
  const std::vector<ExternalRecord> records = ExternalRecord::allIn(*package.getRoot());
  if (records.empty()) return false;
  if (AutoSaveOptionsGroup::get()->isInCrashRecoveryLocation(document->absolutePath())) {
    m_pRecovered = std::make_unique<FilesOfRecovery>(records, document->absolutePath());
    return true;
  }
  const std::lock_guard lock(m_mutex);
  std::set<std::pair<std::wstring, std::wstring>> seen;
  for (const ExternalRecord& record : records) {
    const std::wstring base = record.storedBaseOf(document);
    if (document->openedForReference()) m_stored.emplace(record.relativePlace(), base);
    if (const std::wstring file = record.file(base); !file.empty()) holdOpen(file);
    if (!seen.emplace(base, record.folderName()).second || !record.staysBeside(base)) continue;
    const std::wstring folder = bfs::path(record.place(base)).parent_path().wstring();
    if (!m_folders.contains(folder)) hold(folder);
  }
  return true;
}

std::wstring ExternalFiles::storedBaseOf(const ExternalRecord& record, const Document* document) const {
  const std::lock_guard lock(m_mutex);
  const auto found = m_stored.find(record.relativePlace());
  return found == m_stored.end() ? record.storedBaseOf(document) : found->second;
}

void ExternalFiles::holdOpen(const std::wstring& place) {
  if (std::shared_ptr<const HeldFile> file = HeldFile::open(place)) m_open.insert_or_assign(place, std::move(file));
}

ExternalSource ExternalFiles::sourceOf(const ExternalRecord& record, const std::wstring& base) const {
  const std::wstring place = record.place(base);
  std::unique_lock lock(m_mutex);
  const auto found = m_open.find(place);
  const std::shared_ptr<const HeldFile> held = found == m_open.end() ? nullptr : found->second;
  lock.unlock();
  if (held && !held->isAt(place)) return {held->path(), held};
  return {record.file(base), nullptr};
}

// ---- New files ----

bool ExternalFiles::take(const std::wstring& place, const std::wstring& base) {
  std::unique_lock lock(m_mutex);
  if (!makeFolder(base)) throw Zip::Error("The folder can't be written");
  // While a file is held open, somebody may have deleted it from its place. The place stays taken until a save has
  // stored the file again.
  if (m_released.contains(place) || m_open.contains(place) || !m_new.emplace(place, base).second) return false;
  m_toCleanUp.insert(base);
  lock.unlock();
  const int failure = makeMark(place + newEnding);
  if (!failure && !exists(place) && !exists(place + oldEnding)) return true;
  if (!failure) removeMark(place + newEnding);
  lock.lock();
  m_new.erase(place);
  if (failure && failure != EEXIST) throw std::system_error(failure, std::generic_category());
  return false;
}

ExternalRecord ExternalFiles::reserve(const ExternalRecord& wanted, const std::wstring& base) {
  boost::system::error_code error;
  bfs::create_directories(bfs::path(base).parent_path(), error);
  if (!wanted.staysBeside(base)) return wanted;  // store() will refuse this record
  try {
    for (ExternalRecord record = wanted;; record = wanted.renamed())
      if (take(record.place(base), base)) return record;
  } catch (const std::exception& exception) {
    AppLogMgr::appLog(AppLogMgr::eWarning, formatText(L"Exception Copying Blob: %1%", exception.what()));
    return wanted;
  }
}

bool ExternalFiles::store(const std::wstring& source, const ExternalRecord& reserved, const std::wstring& base) {
  const std::wstring place = reserved.place(base);
  std::unique_lock lock(m_mutex);
  // If reserve() has failed, a file may lie at this place already.
  const bool isReserved = m_new.contains(place) && !exists(place);
  lock.unlock();
  if (!isReserved || !reserved.copyIn(source, base)) return false;
  lock.lock();
  holdOpen(place);
  return true;
}

bool ExternalFiles::store(const ExternalCopy& copy, Status& status) {
  if (store(copy.source.path, copy.record, copy.base)) return true;
  status.addError(formatText(L"The external file \"%1%\" could not be written.", copy.record.place(copy.base)));
  return false;
}

// ---- Files that lose their use ----

bool ExternalFiles::releaseUnsaved(const ExternalRecord& record, const std::wstring& base) {
  const std::wstring place = record.place(base);
  const std::lock_guard lock(m_mutex);
  m_setAside.erase(place);
  if (!m_new.contains(place)) return false;
  MadeFiles::remove(place);
  removeMark(place + newEnding);
  m_new.erase(place);
  m_open.erase(place);
  return true;
}

void ExternalFiles::release(const ExternalRecord& record, const std::wstring& base) {
  if (!releaseUnsaved(record, base)) releaseSaved(record, base);
}

// Marks a file that the next package will not name. A missing file gets the mark too, so that no new file takes its
// place. If a new file has taken the place already, nothing is done. The files of a copied project have no notes that
// the library made them. But if a file has not changed since this document opened it, it belongs to the document, and
// gets a note here.
void ExternalFiles::releaseSaved(const ExternalRecord& record, const std::wstring& base) {
  const std::wstring place = record.place(base);
  const std::lock_guard lock(m_mutex);
  if (m_new.contains(place) || !record.isBeside(base) || !record.staysBeside(base)) return;
  // Even when another process holds the folder alone, the file gets its mark. Without the mark it would stay for ever.
  makeFolder(base);
  m_toCleanUp.insert(base);
  m_released[place] = base;
  makeMark(place + oldEnding);
  const auto opened = m_open.find(place);
  if (opened != m_open.end() && opened->second->isAt(place) && opened->second->isUnchanged()) MadeFiles::note(place);
}

void ExternalFiles::setAside(const std::vector<ExternalRecord>& records, const std::wstring& base) {
  std::unique_lock lock(m_mutex);
  // An undo may have brought some of these assets back. Their files are needed, although only the next package will
  // name them.
  for (const auto& [place, own] : m_setAside) m_needed.insert(relativeOf(place));
  m_setAside.clear();
  for (const ExternalRecord& record : records) m_setAside.emplace(record.place(base), base);
  lock.unlock();
  for (const ExternalRecord& record : records) releaseSaved(record, base);
}

bool ExternalFiles::releaseAllOf(const std::wstring& base) {
  if (!exists(base)) {
    const std::lock_guard lock(m_mutex);
    return m_folders.contains(ExternalRecord::blobsFolder(base));
  }
  if (!ExternalRecord::hasBlobsFolder(base)) return true;
  Status ignored;
  if (const std::unique_ptr<ZipPackage> package = ZipPackage::open(base, ignored))
    for (const ExternalRecord& record : ExternalRecord::allIn(*package->getRoot())) releaseSaved(record, base);
  return true;
}

void ExternalFiles::commit(const std::wstring& base, const ZipPackage& package) {
  const auto isOfBase = [&](const auto& file) { return file.second == base; };
  const auto isSetAside = [this](const auto& file) { return m_setAside.contains(file.first); };
  PackagesBeside::Places needed = PackagesBeside::namedIn(package);
  std::unique_lock lock(m_mutex);
  ++m_nCommits;
  m_needed.swap(needed);
  m_stored.clear();
  // Files that the package doesn't name keep their mark. A failed save may have left them, and nobody needs them.
  for (const auto& [place, own] : m_new)
    if (own == base && m_needed.contains(relativeOf(place))) removeMark(place + newEnding);
  std::erase_if(m_new, [&](const auto& file) { return isOfBase(file) && !isSetAside(file); });
  for (const auto& [place, own] : m_released)
    if (own == base) makeMark(place + oldEnding);  // earlier the disk may have been too full for the mark
  std::erase_if(m_released, isOfBase);
  std::erase_if(m_open, [&](const auto& file) {
    return !isSetAside(file) && !m_new.contains(file.first) && !m_needed.contains(relativeOf(file.first));
  });
  lock.unlock();
  // A thread does the clean-up: there may be thousands of packages in the folder, and the user is waiting for the save.
  if (ExternalRecord::hasBlobsFolder(base) && !markedBeside(base).empty()) CleanUps::get().start(this, base);
}

void ExternalFiles::removeFolder(const std::wstring& path, bool isInCache) {
  boost::system::error_code error;
  if (bfs::symlink_status(path, error).type() != bfs::directory_file) return;
  ExternalFolder folder(path);
  if (!folder.takeAlone()) return;
  PackagesBeside::Places places;
  for (bfs::directory_iterator file(path, error), end; !error && file != end; file.increment(error))
    if (file->path().filename() != ".lock") places.insert(relativeOf(file->path().generic_wstring()));
  const std::optional<PackagesBeside::Places> named =
      places.empty() ? places : PackagesBeside::at(path)->whichAreNamed(places);
  if (!named) return;
  for (const std::wstring& place : places) {
    const bfs::path file = bfs::path(path).parent_path() / place;
    if (named->contains(place)) continue;
    if (isInCache)
      bfs::remove_all(file, error);
    else if (Zip::AsideFile::isOne(file.string()))
      Zip::AsideFile::removeIfAbandoned(file.string());
    else
      MadeFiles::remove(file);
  }
  folder.removeIfEmpty();
}

// ---- Cleaning up ----

std::set<std::wstring> ExternalFiles::markedBeside(const std::wstring& base) const {
  const std::wstring folder = ExternalRecord::blobsFolder(base);
  std::set<std::wstring> places;
  boost::system::error_code error;
  for (bfs::directory_iterator file(folder, error), end; !error && file != end; file.increment(error)) {
    const std::wstring name = file->path().filename().wstring();
    if (name.ends_with(newEnding) || name.ends_with(oldEnding))
      places.insert(folder + L"/" + name.substr(0, name.size() - newEnding.size()));
  }
  const std::lock_guard lock(m_mutex);
  std::erase_if(places, [this](const std::wstring& place) { return m_new.contains(place); });
  return places;
}

void ExternalFiles::waitForCleanUp() {
  for (const auto& waiting : CleanUps::get().withdraw(this)) CleanUps::run({waiting});
}

// Leaves the clean-up of a closed document to the clean-up thread, but only when it would take long: otherwise the
// caller may expect that the folder is clean at once.
bool ExternalFiles::leaveCleanUp(const std::wstring& base) {
  if (!PackagesBeside::at(base)->areMany() || markedBeside(base).empty()) return false;
  m_folders.erase(ExternalRecord::blobsFolder(base));  // the clean-up must be able to hold the folder alone
  return CleanUps::get().start(nullptr, base);
}

void ExternalFiles::cleanUp(const CleanUps::Waiting& waiting) {
  const std::shared_ptr<PackagesBeside> packages = PackagesBeside::at(waiting.begin()->second);
  ExternalFiles ofClosed;
  std::vector<CleanUp> cleanUps;
  // All folders share one time limit, since another process that holds them may be stopped.
  const ExternalFolder::Time end = ExternalFolder::endOfPatience();
  // These steps may take long, so they come before the folder is held alone.
  for (const auto& [files, base] : waiting) {
    cleanUps.push_back((files ? *files : ofClosed).prepareCleanUp(base, end));
    if (!cleanUps.back().marked.empty()) packages->readOnce();
  }
  std::erase_if(cleanUps, [](CleanUp& cleanUp) { return !cleanUp.files->beginCleanUp(cleanUp); });
  std::map<std::wstring, PackagesBeside::Places> marked;
  for (const CleanUp& cleanUp : cleanUps)
    for (const std::wstring& place : cleanUp.marked) marked[cleanUp.base].insert(relativeOf(place));
  const std::map<std::wstring, PackagesBeside::Named> named = packages->whichAreNamed(marked);
  for (const CleanUp& cleanUp : cleanUps) {
    const auto found = named.find(cleanUp.base);
    if (found != named.end()) cleanUp.files->deleteUnused(cleanUp, found->second);
    cleanUp.files->endCleanUp(cleanUp, /*isDone*/ cleanUp.marked.empty() || found != named.end());
  }
}

ExternalFiles::CleanUp ExternalFiles::prepareCleanUp(const std::wstring& base, ExternalFolder::Time end) {
  std::set<std::wstring> marked = markedBeside(base);
  const std::lock_guard lock(m_mutex);
  return {this, base, hold(ExternalRecord::blobsFolder(base), end), std::move(marked), m_nCommits};
}

bool ExternalFiles::beginCleanUp(CleanUp& cleanUp) {
  if (!cleanUp.folder->takeAlone()) return false;
  // Files that are saved from now on are safe: the packages are asked later, and will name them.
  cleanUp.marked = markedBeside(cleanUp.base);
  const std::lock_guard lock(m_mutex);
  cleanUp.nCommits = m_nCommits;
  return true;
}

void ExternalFiles::deleteUnused(const CleanUp& cleanUp, const PackagesBeside::Named& named) {
  for (const std::wstring& place : cleanUp.marked) {
    const std::wstring relative = relativeOf(place);
    const std::lock_guard working(m_mutex);
    if (m_new.contains(place)) continue;  // a new file has taken the place since
    if (named.ofDocument.contains(relative)) {
      removeMark(place + newEnding);
      // If the document was saved again meanwhile, the clean-up after that save decides about the mark.
      if (cleanUp.nCommits == m_nCommits && !m_released.contains(place)) removeMark(place + oldEnding);
    } else if (!named.ofOthers.contains(relative) && !m_needed.contains(relative) && !m_setAside.contains(place) &&
               hasMark(place)) {
      Zip::AsideFile::removeAbandonedBeside(ToHString(place));
      // The file could not be deleted. The next clean-up tries again.
      if (!MadeFiles::remove(place) && MadeFiles::areAsMade(place)) continue;
      removeMark(place + newEnding);
      removeMark(place + oldEnding);
    }
  }
}

void ExternalFiles::endCleanUp(const CleanUp& cleanUp, bool isDone) {
  const std::lock_guard lock(m_mutex);
  const auto isOfBase = [&](const auto& file) { return file.second == cleanUp.base; };
  if (isDone && std::none_of(m_setAside.begin(), m_setAside.end(), isOfBase)) m_toCleanUp.erase(cleanUp.base);
  if (std::any_of(m_new.begin(), m_new.end(), isOfBase) || !cleanUp.folder->removeIfEmpty())
    cleanUp.folder->shareAgain();
}
}
