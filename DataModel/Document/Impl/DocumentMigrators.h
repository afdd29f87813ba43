#pragma once
#include "DataModel/Migration/MigrationInfo.h"
#include "Platform/Base/Status.h"

#include <memory>
#include <string>
#include <vector>

namespace Qv {
class Asset;
class Document;
class DocumentImpl;
class DocumentMigrator;
class MigratorTable;

// The migration of one document. It runs once, when the document is first used. Migration/Migrator.h describes all
// steps.
class DocumentMigrators {
public:
  explicit DocumentMigrators(Document*);
  ~DocumentMigrators();
  DocumentMigrators(const DocumentMigrators&) = delete;
  DocumentMigrators& operator=(const DocumentMigrators&) = delete;

  // Set by the reader of the file. maxNumbers() are the migrator numbers with which the file was written, by module.
  MaxMigratorNumbers& maxNumbers() { return m_maxNumbers; }
  void require() { m_bRequired = true; }  // the document itself must be migrated, which loads all its assets
  bool concernsAllAssets() const { return m_bAllAssets; }
  void concernAllAssets() { m_bAllAssets = true; }

  void create();                                    // call this when the file has been read
  DocumentMigrator* find(const std::string& name);  // null for an unknown name, and when the migration has ended
  const std::vector<std::string>& executed() const { return m_executed; }
  // Call this after a load, which may have handed over entities to a migrator that won't run.
  void warnOfUnusedWork(Status&) const;
  void forgetEntities(const Asset*);  // drops the entities of this asset that were handed over to migrators

  // Without `force`, the file of a foreign CAD program has to wait until its asset is loaded.
  void runIfNeeded(Status&, bool force);
  static void runIfNeeded(const std::vector<Document*>&, bool force, Status&);
  bool isNeeded() const;  // true while the document itself still has to be migrated
  // While this is true, the document keeps its stored migrator numbers.
  bool isPending() const { return m_stage != EStage::eNone; }
  // True when no asset may be closed before the next save. That save stores numbers which say that the migrators have
  // converted all assets.
  bool needsAllAssets() const;
  bool isUnrecorded() const { return m_nUnrecorded != 0; }  // true while a migration changes the document
  bool isUnfinished() const;
  // Call this before the document is written. It completes a migration that a load has begun. There is an error if that
  // is impossible.
  void finish(Status&);

  void fail(const Status&);                            // only the first reason is kept
  const Status& failure() const { return m_failure; }  // if this is an error, the data is only partly converted
  // After a failure, this adds an error if the path is that of the file that was opened, and a warning for other paths.
  void checkWriteAfterFailure(const std::wstring& path, Status&) const;

private:
  enum class EStage { eNone, eWaiting, eLoadingAssets, eRunningMigrators, eFailed };
  bool hasDueMigrator() const;
  bool canRunNow(bool force) const;
  void initializeAllAssets(Status&);
  void runReferencedDocuments(Status&) const;
  bool runMigrators(Status&);
  void dropAll();
  void giveUp(const Status&);

  Document* const m_pDocument;
  MaxMigratorNumbers m_maxNumbers;
  bool m_bRequired = false;
  bool m_bAllAssets = false;
  std::unique_ptr<MigratorTable> m_pTable;
  EStage m_stage = EStage::eNone;
  unsigned m_nUnrecorded = 0;
  std::vector<std::string> m_executed;
  Status m_failure;
  std::wstring m_pathBefore;
};
}
