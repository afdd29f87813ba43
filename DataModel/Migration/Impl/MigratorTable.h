#pragma once
// The migrators of one segment, asset or document. The table has a slot for each migrator that the type declares, in
// the same order.
#include "DataModel/Migration/MigrationInfo.h"

#include <atomic>
#include <functional>
#include <initializer_list>
#include <mutex>
#include <string>
#include <vector>

namespace Qv {
class Document;
class Entity;
class Migrator;
class Status;

class MigratorTable {
public:
  using Create = std::function<Migrator*(const std::string& name)>;  // returns null for a name that isn't registered

  // Makes the migrators that the stored data has not been through yet. Migrators with the number 0 are made whenever
  // the number of any module has risen, or when `isMigrating`.
  template <class Info>
  MigratorTable(const std::vector<Info>& infos, const MaxMigratorNumbers& ofType, const MaxMigratorNumbers& stored,
                bool isMigrating, Create create)
      : MigratorTable(infos.size(), std::move(create)) {
    const bool isBehind = stored.isBehind(ofType);
    for (std::size_t i = 0; i < infos.size(); ++i) {
      const Info& info = infos[i];
      declare(i, info.name, info.module, info.number,
              info.number == 0 ? isBehind || isMigrating : isBehind && info.number >= stored.of(info.module));
    }
  }
  ~MigratorTable();
  MigratorTable(const MigratorTable&) = delete;
  MigratorTable& operator=(const MigratorTable&) = delete;

  // Finds the migrator, or makes it. With `runsWhenAsked`, it will then run. Null when its class is not registered. Any
  // loading thread may call this.
  Migrator* migrator(const std::string& name, bool runsWhenAsked);
  bool isDeclared(const std::string& name) const { return find(name) != 0; }

  bool hasDueMigrator() const;  // whether a migrator is required to run and has not run yet
  // Runs the migrators that are due, each once, until one throws. The status then has the error and names the document.
  void run(const Document* document, Status& status);
  const std::vector<std::string>& executedMigrators() const { return m_executedMigrators; }
  // Raises the stored numbers of data whose migration has failed, so that a saved file doesn't go through the
  // successful migrators again. The numbers stay low enough for the migrators that still have to run. Null tables are
  // skipped.
  static void raiseToExecuted(MaxMigratorNumbers& numbers, std::initializer_list<const MigratorTable*> tables);
  bool hasUnusedWork() const;  // whether a migrator that won't run was given entities or values
  void forgetEntities(const std::function<bool(const Entity*)>& isForgotten);

private:
  struct Slot {
    std::string name, module;
    unsigned number = 0;
    std::atomic<Migrator*> migrator = nullptr;  // owned
    bool hasRun = false;
    bool isDone = false;  // the migrator has run without an exception
  };
  MigratorTable(std::size_t slots, Create create);
  void declare(std::size_t index, const std::string& name, const std::string& module, unsigned number, bool isDue);
  std::size_t find(const std::string& name) const;  // the index plus one; 0 when the name is not declared
  void fill(Slot& slot, bool isDue);
  static bool isDue(const Slot& slot);

  const Create m_create;
  std::vector<Slot> m_slots;
  std::mutex m_creating;
  std::vector<std::string> m_executedMigrators;
};
}
