#pragma once
#include "DataModel/Migration/MigrationInfo.h"

#include <memory>
#include <string>

namespace Qv {
class Asset;
class AssetMigrator;
class MigrationStateValidator;
class MigratorTable;
class Status;
class Unrecorded;

// The migration of one asset, from the load of its segments until the migration of its document has ended.
// Migration/Migrator.h describes all steps.
class AssetMigrators {
public:
  explicit AssetMigrators(Asset*);
  ~AssetMigrators();
  AssetMigrators(const AssetMigrators&) = delete;
  AssetMigrators& operator=(const AssetMigrators&) = delete;

  // The migrator numbers that the stored asset was written with, by module.
  MaxMigratorNumbers& maxNumbers() { return m_maxNumbers; }

  void create();  // begins a load, which accept() or abandon() ends
  // Call this when the migrators of the segments and the asset have run. It marks the asset as changed and sets its
  // migrator numbers.
  void accept();
  void abandon();  // Call this after a failure. The marks and numbers stay as they were.
  AssetMigrator* find(const std::string& name) { return find(m_pTable.get(), name); }
  AssetMigrator* findDelayed(const std::string& name) { return find(m_pDelayedTable.get(), name); }
  bool hasDueMigrator(bool delayed) const;
  void run(bool delayed, Status&);
  void runDelayed(Status&);             // runs the delayed migrators, once after each load
  void drop(bool keepDelayed = false);  // deletes the migrators of the asset and its segments, and all helpers

  bool isLoadingOrMigrating() const { return m_stage == EStage::eLoading || m_stage == EStage::eRunningDelayed; }
  // While this is true, the asset keeps its stored migrator numbers.
  bool isPending() const { return m_stage != EStage::eNone; }
  bool isUnrecorded() const { return m_nUnrecorded != 0; }  // true while a migration changes the asset
  Unrecorded unrecorded();                                  // isUnrecorded() is true while the returned object lives
  MigrationStateValidator* stateValidator() const { return m_pStateValidator; }

private:
  enum class EStage { eNone, eLoading, eLoaded, eRunningDelayed, eFailed };
  static AssetMigrator* find(MigratorTable*, const std::string& name);
  bool isStoredInBinary() const;
  void raiseToExecuted();

  Asset* const m_pAsset;
  MaxMigratorNumbers m_maxNumbers;
  std::unique_ptr<MigratorTable> m_pTable, m_pDelayedTable;
  EStage m_stage = EStage::eNone;
  unsigned m_nUnrecorded = 0;
  MigrationStateValidator* m_pStateValidator = nullptr;
};
}
