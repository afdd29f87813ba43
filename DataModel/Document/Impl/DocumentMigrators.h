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

// The migration of one document, which runs once, at the document's first use. Migration/Migrator.h tells the whole
// way.
class DocumentMigrators {
public:
  explicit DocumentMigrators(Document*);
  ~DocumentMigrators();
  DocumentMigrators(const DocumentMigrators&) = delete;
  DocumentMigrators& operator=(const DocumentMigrators&) = delete;

  // What the stored file asks for. The numbers are those that it was written with, by module.
  MaxMigratorNumbers& maxNumbers() { return m_maxNumbers; }
  void require() { m_bRequired = true; }  // the document's own step, which loads all assets
  bool concernsAllAssets() const { return m_bAllAssets; }
  void concernAllAssets() { m_bAllAssets = true; }

  void create();                                    // once the file is read
  DocumentMigrator* find(const std::string& name);  // null for an unknown name, and when the migration is over
  const std::vector<std::string>& executed() const { return m_executed; }
  void warnOfUnusedWork(Status&) const;  // after a load has handed entities to a migrator that won't run
  void forgetEntities(const Asset*);     // which somebody has handed to a migrator

  void runIfNeeded(Status&, bool force);  // without force, a foreign CAD file waits for its asset
  static void runIfNeeded(const std::vector<Document*>&, bool force, Status&);
  bool isNeeded() const;                                       // the document's own step is to come
  bool isPending() const { return m_stage != EStage::eNone; }  // the document keeps its stored numbers
  // Whether no asset may close before the next save: the numbers that this stores say that all assets have seen the
  // migrators.
  bool needsAllAssets() const;
  bool isUnrecorded() const { return m_nUnrecorded != 0; }  // a migration is changing the document
  bool isUnfinished() const;
  void finish(Status&);  // before a write: completes what a load has begun; an error when that can't be done

  void fail(const Status&);                            // the first reason counts
  const Status& failure() const { return m_failure; }  // an error: the data is half converted
  // An error for the file that the document came from, a warning for any other path.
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
