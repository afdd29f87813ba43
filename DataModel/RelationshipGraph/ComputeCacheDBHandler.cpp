// The file has one table: ComputeCacheTab (Hash TEXT PRIMARY KEY, Saved INTEGER DEFAULT 0).
#include "DataModel/RelationshipGraph/ComputeCacheDBHandler.h"

#include "DataModel/Links/LinkUtility.h"
#include "DataModel/RelationshipGraph/ScopedDatabase.h"
#include "Platform/Base/AppLog.h"
#include "Platform/Base/BugAlert.h"
#include "Platform/Base/OS.h"
#include "Platform/Base/PathInfo.h"
#include "Platform/Base/Text.h"
#include "Platform/Events/OptionGroups.h"

#include <boost/filesystem/operations.hpp>
#include <map>
#include <optional>
#include <sqlite3.h>

namespace Qv {
namespace {
using Hashes = std::vector<std::wstring>;
constexpr const char* noConnection = "[XRefBUComputeCache] Failed to establish DB connection";

void logDatabaseFailure(const std::string& text) { AppLogMgr::appLog(AppLogMgr::eFailure, text); }

void logDatabaseException(const std::exception& error) {
  logDatabaseFailure(std::string("[XRefBUComputeCache] Exception: ") + error.what());
}

void logFailedUpdate(const std::string& reason) {
  logDatabaseFailure("[XRefBUComputeCache] Failed to update database, SQL Error code: " + reason);
}

// Deletes a damaged database file. The next write makes a new one. Without the lost data, some results are computed
// again.
void removeUseless(const SQLite::ScopedDatabase& database, const boost::filesystem::path& file) {
  logDatabaseFailure("[XRefBUComputeCache] The damaged database is removed: " + database.errorMessage());
  boost::filesystem::remove(file);
}

// Deletes the file after a failed write, since there are many signs of damage. If the file was only locked, or the disk
// full, it stays, and the result is false.
bool removeIfUseless(const SQLite::ScopedDatabase& database, const boost::filesystem::path& file) {
  const int result = sqlite3_errcode(database.handle());
  if (result == SQLITE_BUSY || result == SQLITE_LOCKED || result == SQLITE_FULL) return false;
  removeUseless(database, file);
  return true;
}

// Whether the file says that the copy has results. A missing or damaged file says nothing. Throws when the file stays
// locked.
bool fileClaimsResults(const boost::filesystem::path& file, const std::wstring& hash) {
  if (boost::system::error_code error; !boost::filesystem::exists(file, error)) return false;
  SQLite::ScopedDatabase database(file, /*log*/ {});
  auto select = database.prepare("SELECT 1 FROM ComputeCacheTab WHERE Hash = ? AND Saved != 0");
  if (select.handle()) {
    sqlite3_bind_text(select.handle(), 1, ToHString(hash).c_str(), -1, SQLITE_TRANSIENT);
    if (select.step() == SQLITE_ROW) return true;
  }
  const int result = sqlite3_errcode(database.handle());
  if (result == SQLITE_NOTADB || result == SQLITE_CORRUPT) removeUseless(database, file);
  return false;
}

// Writes the rows, and returns the hashes whose rows are in the file now. No value when the file was damaged and has
// been deleted.
std::optional<Hashes> writeRows(const boost::filesystem::path& file, const Hashes& hashes, bool saved) {
  boost::filesystem::create_directories(file.parent_path());
  SQLite::ScopedDatabase database(file, /*log*/ {});
  if (!QV_CHECK(database.handle(), noConnection)) return Hashes();
  // Many copies may be recorded as new at once, so these writes don't wait for the disk. A crash of the machine may
  // then bring back an old row, but the bytes of the copy itself tell that it has no results.
  if (!saved) database.execute("PRAGMA synchronous = OFF");
  auto transaction = database.beginTransaction();
  if (!database.execute(
          "CREATE TABLE IF NOT EXISTS ComputeCacheTab (Hash TEXT PRIMARY KEY, Saved INTEGER DEFAULT 0)")) {
    if (removeIfUseless(database, file)) return std::nullopt;
    QV_ALERT("[XRefBUComputeCache] Failed to create table");
    return Hashes();
  }
  auto insert = database.prepare("INSERT OR REPLACE INTO ComputeCacheTab (Hash, Saved) VALUES (?, ?)");
  if (!insert.handle()) {
    if (removeIfUseless(database, file)) return std::nullopt;
    logFailedUpdate(database.errorMessage());
    return Hashes();
  }
  Hashes written;
  for (const std::wstring& hash : hashes) {
    sqlite3_bind_text(insert.handle(), 1, ToHString(hash).c_str(), -1, SQLITE_TRANSIENT);
    sqlite3_bind_int(insert.handle(), 2, saved);
    if (const int result = insert.step(); result == SQLITE_DONE)
      written.push_back(hash);
    else if (removeIfUseless(database, file))
      return std::nullopt;
    else
      logFailedUpdate(sqlite3_errstr(result));
    sqlite3_reset(insert.handle());
  }
  if (transaction.commit()) return written;
  if (removeIfUseless(database, file)) return std::nullopt;
  logFailedUpdate(database.errorMessage());
  return Hashes();
}
}

ComputeCacheDBHandler* ComputeCacheDBHandler::get() {
  static ComputeCacheDBHandler handler;
  return &handler;
}

ComputeCacheDBHandler::~ComputeCacheDBHandler() {
  if (m_loader.joinable()) m_loader.join();
}

boost::filesystem::path ComputeCacheDBHandler::databasePath() {
  const boost::filesystem::path cloudCache = PathInfo::cloudCacheDirectory(false);
  if (cloudCache.empty()) return {};
  return cloudCache / boost::filesystem::path("W").replace_extension(CloudOptionGroup::stackName()) /
         LinkUtility::FfolderName / LinkUtility::xRefFolderName / LinkUtility::ComputedFolderName /
         "ComputeCache.sqlite";
}

// ---- Loading ----

void ComputeCacheDBHandler::readDatabase() {
  const std::lock_guard lock(m_loadMutex);
  startLoad();
}

void ComputeCacheDBHandler::startLoad() {
  if (m_loader.joinable()) m_loader.join();
  m_loader = std::thread(OS::runNamedThread, "XRefBUComputeCache: dataloading", [this, file = databasePath()] {
    try {
      _readDatabase(file);
    } catch (const std::exception& error) {
      logDatabaseException(error);
    }
  });
  m_bLoadStarted = true;
}

void ComputeCacheDBHandler::waitForLoad() {
  const std::lock_guard lock(m_loadMutex);
  if (!m_bLoadStarted) startLoad();
  if (m_loader.joinable()) m_loader.join();
}

void ComputeCacheDBHandler::_readDatabase(const boost::filesystem::path& file) {
  if (boost::system::error_code error; file.empty() || !boost::filesystem::exists(file, error)) return;
  SQLite::ScopedDatabase database(file, /*log*/ {});
  if (!QV_CHECK(database.handle(), noConnection)) return;
  auto select = database.prepare("SELECT Hash, Saved FROM ComputeCacheTab");
  if (!select.handle()) return;  // there is no table yet
  int result = select.step();
  for (; result == SQLITE_ROW; result = select.step()) {
    const auto* const hash = reinterpret_cast<const char*>(sqlite3_column_text(select.handle(), 0));
    if (!hash) continue;
    const std::lock_guard lock(m_mutex);
    m_saved.emplace(ToIString(hash), sqlite3_column_int(select.handle(), 1) != 0);
  }
  if (result != SQLITE_DONE)
    logDatabaseFailure(std::string("[XRefBUComputeCache] Failed to read database, SQL Error code: ") +
                       sqlite3_errstr(result));
}

// ---- Asking and changing ----

bool ComputeCacheDBHandler::isBUComputeSaved(const std::wstring& hash) {
  waitForLoad();
  const std::shared_lock lock(m_mutex);
  const auto found = m_saved.find(hash);
  return found != m_saved.end() && found->second;
}

// Asks the file rather than the memory, which lacks what another instance has written since the load.
bool ComputeCacheDBHandler::forgetResults(const std::wstring& hash) {
  waitForLoad();
  try {
    if (fileClaimsResults(databasePath(), hash)) return updateDatabase({hash}, /*saved*/ false);
  } catch (const std::exception& error) {
    logDatabaseException(error);
    return false;
  }
  const std::lock_guard lock(m_mutex);
  m_saved.erase(hash);
  return true;
}

bool ComputeCacheDBHandler::updateDatabase(const std::vector<std::wstring>& hashes, bool saved) {
  const boost::filesystem::path file = databasePath();
  if (file.empty()) return false;
  waitForLoad();
  Hashes written;
  try {
    std::optional<Hashes> rows = writeRows(file, hashes, saved);
    if (!rows) rows = writeRows(file, hashes, saved);  // this writes into a new file
    if (rows) written = std::move(*rows);
  } catch (const std::exception& error) {
    logDatabaseException(error);
  }
  const std::lock_guard lock(m_mutex);
  for (const std::wstring& hash : written) m_saved[hash] = saved;
  return written.size() == hashes.size();
}

void ComputeCacheDBHandler::reset() {
  waitForLoad();
  const std::lock_guard lock(m_mutex);
  m_saved.clear();
}

std::wstring ComputeCacheDBHandler::toString() {
  waitForLoad();
  const std::shared_lock lock(m_mutex);
  std::wstring text = L"****** Logging ComputeCache database ****** \n\n";
  for (const auto& [hash, saved] : std::map<std::wstring, bool>(m_saved.begin(), m_saved.end()))
    text += formatText(L"Hash: %1%, Saved: %2%\n", hash, saved ? "true" : "false");
  return text;
}
}
