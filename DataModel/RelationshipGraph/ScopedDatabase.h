#pragma once
// A connection to an SQLite database, with its statements and transactions. Each object ends with its scope, so declare
// them in the order database, transaction, statement. They belong to the thread that made them.
#include <boost/filesystem/path.hpp>
#include <functional>
#include <stdexcept>
#include <string>

struct sqlite3;
struct sqlite3_stmt;

namespace Qv::SQLite {
class ScopedDatabase {
public:
  enum class AppLogLevel { eFailure = 1, eWarning = 2, eTrace = 3 };
  using Log = std::function<void(AppLogLevel, const std::string&)>;

  class DatabaseBusyException : public std::runtime_error {
  public:
    using std::runtime_error::runtime_error;
  };

  class ScopedStatement {
  public:
    ScopedStatement(const ScopedStatement&) = delete;
    ScopedStatement& operator=(const ScopedStatement&) = delete;
    virtual ~ScopedStatement();
    sqlite3_stmt* handle() const { return m_pHandle; }  // null when the statement could not be prepared
    int step();                                         // returns SQLite's result, and waits while the database is busy

  private:
    friend class ScopedDatabase;
    ScopedStatement(ScopedDatabase&, const std::string& sql);
    ScopedDatabase& m_database;
    sqlite3_stmt* m_pHandle = nullptr;
  };

  class ScopedTransaction {  // it is rolled back unless commit was called
  public:
    ScopedTransaction(const ScopedTransaction&) = delete;
    ScopedTransaction& operator=(const ScopedTransaction&) = delete;
    virtual ~ScopedTransaction();
    // After a failure the transaction stays open until the connection ends. Use the connection for nothing else, or
    // execute "ROLLBACK" first.
    [[nodiscard]] bool commit();

  private:
    friend class ScopedDatabase;
    explicit ScopedTransaction(ScopedDatabase&);
    ScopedDatabase& m_database;
    bool m_bActive = true;
  };

  // Opens the file, or creates it. When that fails, the first statement fails. The log function may be empty.
  ScopedDatabase(const boost::filesystem::path&, Log);
  ScopedDatabase(const ScopedDatabase&) = delete;
  ScopedDatabase& operator=(const ScopedDatabase&) = delete;
  virtual ~ScopedDatabase();

  sqlite3* handle() const { return m_pHandle; }  // null only when SQLite had no memory for it
  ScopedStatement prepare(const std::string& sql) { return ScopedStatement(*this, sql); }
  ScopedTransaction beginTransaction() { return ScopedTransaction(*this); }  // it takes the write lock at once
  bool execute(const char* sql);                                             // a failure is logged
  // Calls the function again as long as it returns SQLITE_BUSY, and returns its last result. After 5.5 seconds of
  // waiting it throws a DatabaseBusyException. All operations here may throw that, except the destructors.
  int runWithRetry(const std::function<int()>& call);
  std::string errorMessage() const;

private:
  void log(AppLogLevel, const std::string& text) const;

  sqlite3* m_pHandle = nullptr;
  const boost::filesystem::path m_path;
  const Log m_log;
};
}
