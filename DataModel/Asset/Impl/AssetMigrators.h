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

// The migration of one asset, from each load of its segments to the end of the document's. Migration/Migrator.h tells
// the whole way.
class AssetMigrators {
public:
  explicit AssetMigrators(Asset*);
  ~AssetMigrators();
  AssetMigrators(const AssetMigrators&) = delete;
  AssetMigrators& operator=(const AssetMigrators&) = delete;

  // The migrator numbers that the stored asset was written with, by module.
  MaxMigratorNumbers& maxNumbers() { return m_maxNumbers; }

  void create();   // begins a load, which one of the next two ends
  void accept();   // when the migrators of segments and asset have run: marks the asset and sets its numbers
  void abandon();  // after a failure: marks and numbers stay as they were
  AssetMigrator* find(const std::string& name) { return find(m_pTable.get(), name); }
  AssetMigrator* findDelayed(const std::string& name) { return find(m_pDelayedTable.get(), name); }
  bool hasDueMigrator(bool delayed) const;
  void run(bool delayed, Status&);
  void runDelayed(Status&);             // once after a load
  void drop(bool keepDelayed = false);  // with those of the asset's segments, and all helpers

  bool isLoadingOrMigrating() const { return m_stage == EStage::eLoading || m_stage == EStage::eRunningDelayed; }
  bool isPending() const { return m_stage != EStage::eNone; }  // the asset keeps its stored numbers
  bool isUnrecorded() const { return m_nUnrecorded != 0; }     // a migration is changing the asset
  Unrecorded unrecorded();                                     // makes it so while it lives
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
