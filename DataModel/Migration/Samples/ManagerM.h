#pragma once
// Sample entity with a member in a private record. Its old versions are handed to an asset migrator and a document
// migrator.
#include "DataModel/Migration/DocumentMigrator.h"
#include "DataModel/Migration/Samples/EmployeeM.h"

#include <memory>

namespace Qv {
struct ManagerMMigrationHelper : MigrationHelper {
  using MigrationHelper::MigrationHelper;
  unsigned share = 0;
};

class ManagerM : public EmployeeM {
public:
  ManagerM(Segment* segment, uint64 id);
  // The last three parameters are not stored.
  static StrongRefCreator<ManagerM> make(Segment* segment, const std::wstring& name, const DateM& hireDate,
                                         unsigned salary = 0, const std::wstring& department = {},
                                         const StrongRef<ManagerM>& manager = {});
  static MemberSet* memberSet() { return s_metaType()->memberSet(); }
  unsigned stock() const { return m_pData->stock; }
  void stock(unsigned stock);

protected:
  ManagerM(Segment* segment, const std::wstring& name, const DateM& hireDate);
  QV_ENTITY_CLASS(ManagerM)
  QV_MIGRATION_HELPER(ManagerMMigrationHelper)

private:
  struct Data {
    unsigned stock = 0;
  };
  EMigrationStatus postMigrate(std::uint32_t storedVersion);

  std::unique_ptr<Data> m_pData = std::make_unique<Data>();
};
using ManagerMMetaType = ConcreteEntityMetaType<ManagerM>;

// Adds the old share once more to the stock of each manager that the migrator was given.
class PeekEntitiesToMigrateDocumentMigrator : public DocumentMigrator {
public:
  PeekEntitiesToMigrateDocumentMigrator() : DocumentMigrator("PeekEntitiesToMigrateDocumentMigrator") {}
  void migrate() override;
};
}
