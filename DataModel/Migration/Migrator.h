#pragma once
// What the migrators of segments, assets and documents have in common. A migrator converts what no single object can
// convert by itself, after the data is loaded.
//
// How an old document becomes current, at the first use of an asset:
//   1. The open compares versions and numbers. The document, then each asset and segment that is about to load, builds
//      a MigratorTable from the declarations of its type.
//   2. The stored records are read with the member sets of their versions, old members into a MigrationHelper. Values
//      convert themselves, inner before outer. Then their entity does, base class first. Each may also hand itself to a
//      migrator.
//   3. Post-load callbacks run, then the segment migrators, then the asset migrators. A failure up to here is a failed
//      load: the entities go, and no mark or number has changed.
//   4. The assets are fully initialised. The delayed asset migrators run, then the document migrators, those of
//      referenced documents first. Nothing of that is recorded in a transaction. After a failure here the data stays in
//      use. It is neither backed up nor saved over the file that it came from; a save elsewhere gives a warning,
//      and stores numbers with which the failed migrator and those that had not run are due again.
//   5. Migrators and helpers go, and the numbers of the types are taken over. The next save stores them with the data.
#include "DataModel/Refs/StrongRef.h"

#include <memory>
#include <set>
#include <string>
#include <tbb/spin_mutex.h>

namespace Qv {
class MigratorImpl;

// Derive from AssetMigrator, SegmentMigrator or DocumentMigrator. The library makes, runs and deletes the objects.
class Migrator {
public:
  // Deletes the helpers of the entities that it was given.
  virtual ~Migrator();
  // Runs at most once. An exception fails the migration, with its message in the caller's status.
  virtual void migrate() = 0;
  Migrator(const Migrator&) = delete;
  Migrator& operator=(const Migrator&) = delete;

  std::string name() const;
  // The entities that were added, each once. The migrator keeps them alive. Call this only when no thread adds more.
  const std::set<StrongRef<Entity>>& entitesToMigrate() const;

protected:
  explicit Migrator(std::string name);
  bool isRequiredToRun() const;  // false for an invalid one
  void markAsRequiredToRun();
  bool isValid() const;
  void markAsInvalid();      // the migrator will never run
  tbb::spin_mutex& mutex();  // for data that a derived class collects while several threads load
  MigratorImpl* impl() const { return m_pImpl.get(); }

private:
  friend class MigratorTable;
  virtual void run() = 0;  // migrate() with the hooks around it

  const std::unique_ptr<MigratorImpl> m_pImpl;
};
}
