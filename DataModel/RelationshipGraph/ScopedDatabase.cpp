#include "DataModel/RelationshipGraph/ScopedDatabase.h"

#include "Platform/Base/Text.h"

#include <chrono>
#include <sqlite3.h>
#include <thread>

namespace Qv::SQLite {
ScopedDatabase::ScopedDatabase(const boost::filesystem::path& path, Log log) : m_path(path), m_log(std::move(log)) {
  sqlite3_open(path.c_str(), &m_pHandle);  // takes no lock, so it is never busy
}

ScopedDatabase::~ScopedDatabase() { sqlite3_close(m_pHandle); }

bool ScopedDatabase::execute(const char* sql) {
  if (runWithRetry([&] { return sqlite3_exec(m_pHandle, sql, nullptr, nullptr, nullptr); }) == SQLITE_OK) return true;
  log(AppLogLevel::eWarning, errorMessage());
  return false;
}

int ScopedDatabase::runWithRetry(const std::function<int()>& call) {
  constexpr int mostRetries = 10;
  for (int retries = 0;; ++retries) {
    if (const int result = call(); result != SQLITE_BUSY) return result;
    log(AppLogLevel::eTrace,
        formatText("OptionDB '%1%' busy. Retrying. %2% retries so far.", m_path.string(), retries));
    if (retries == mostRetries) break;
    std::this_thread::sleep_for(std::chrono::milliseconds(100) * (retries + 1));
  }
  log(AppLogLevel::eFailure,
      formatText("OptionDB '%1%': Busy retries exhausted. Throwing exception: %2%", m_path.string(), errorMessage()));
  throw DatabaseBusyException(errorMessage());
}

std::string ScopedDatabase::errorMessage() const { return m_pHandle ? sqlite3_errmsg(m_pHandle) : "No database."; }

void ScopedDatabase::log(AppLogLevel level, const std::string& text) const {
  if (m_log) m_log(level, text);
}

ScopedDatabase::ScopedStatement::ScopedStatement(ScopedDatabase& database, const std::string& sql)
    : m_database(database) {
  const auto prepare = [&] { return sqlite3_prepare_v2(database.handle(), sql.c_str(), -1, &m_pHandle, nullptr); };
  if (database.runWithRetry(prepare) != SQLITE_OK) database.log(AppLogLevel::eWarning, database.errorMessage());
}

// This needs no retry. It may repeat the "busy" of the last step, but always frees the statement.
ScopedDatabase::ScopedStatement::~ScopedStatement() { sqlite3_finalize(m_pHandle); }

int ScopedDatabase::ScopedStatement::step() {
  return m_database.runWithRetry([this] { return sqlite3_step(m_pHandle); });
}

// A plain BEGIN would take the lock only at the first write. Two connections that wait for it then can block each
// other.
ScopedDatabase::ScopedTransaction::ScopedTransaction(ScopedDatabase& database) : m_database(database) {
  database.execute("BEGIN IMMEDIATE TRANSACTION");
}

ScopedDatabase::ScopedTransaction::~ScopedTransaction() {
  try {
    if (m_bActive) m_database.execute("ROLLBACK");
  } catch (const DatabaseBusyException&) {}  // logged already; closing the connection rolls back, too
}

bool ScopedDatabase::ScopedTransaction::commit() {
  const bool isCommitted = m_database.execute("COMMIT");
  m_bActive = false;
  return isCommitted;
}
}
