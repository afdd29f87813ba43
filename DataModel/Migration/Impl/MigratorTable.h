#pragma once
// The migrators of one segment, asset or document: a slot for each declaration of its type, in their order.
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
  using Create = std::function<Migrator*(const std::string& name)>;  // null: the name is not registered

  // Makes the migrators that the stored data has not seen. Those numbered 0 are made whenever any module is behind, or
  // the data migrates for another reason.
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

  // On any loading thread. A migrator that isn't there yet is made now, and is due if `runsWhenAsked`. Null when its
  // class is not registered.
  Migrator* migrator(const std::string& name, bool runsWhenAsked);
  bool isDeclared(const std::string& name) const { return find(name) != 0; }

  bool hasDueMigrator() const;  // one that is required to run and has not run
  // Runs those that are due, each once, until one throws. Then the error is in the status, with the document.
  void run(const Document* document, Status& status);
  const std::vector<std::string>& executedMigrators() const { return m_executedMigrators; }
  // Raises the numbers above those of the migrators that have run to their end, so that a file which is saved after a
  // later failure doesn't meet them again. A number stays low enough for those that are still due. Null tables are
  // passed over.
  static void raiseToExecuted(MaxMigratorNumbers& numbers, std::initializer_list<const MigratorTable*> tables);
  bool hasUnusedWork() const;  // a migrator that won't run was given entities or values
  void forgetEntities(const std::function<bool(const Entity*)>& isForgotten);

private:
  struct Slot {
    std::string name, module;
    unsigned number = 0;
    std::atomic<Migrator*> migrator = nullptr;  // owned
    bool hasRun = false;
    bool isDone = false;  // it has run without an exception
  };
  MigratorTable(std::size_t slots, Create create);
  void declare(std::size_t index, const std::string& name, const std::string& module, unsigned number, bool isDue);
  std::size_t find(const std::string& name) const;  // one above its index; 0: it is not declared
  void fill(Slot& slot, bool isDue);
  static bool isDue(const Slot& slot);

  const Create m_create;
  std::vector<Slot> m_slots;
  std::mutex m_creating;
  std::vector<std::string> m_executedMigrators;
};
}
