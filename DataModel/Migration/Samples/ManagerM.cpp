#include "DataModel/Migration/Samples/ManagerM.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/Document/Document.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Migration/AssetMigrator.h"
#include "DataModel/Migration/Samples/MigratorRuns.h"
#include "DataModel/entity/EntityChange.h"

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(ManagerM, EmployeeM, "", "C7EA2E01-FEE7-4A34-9FBA-F56EC1F80008", 4)

StrongRefCreator<ManagerM> ManagerM::make(Segment* segment, const std::wstring& name, const DateM& hireDate, unsigned,
                                          const std::wstring&, const StrongRef<ManagerM>&) {
  return created(new ManagerM(segment, name, hireDate));
}

ManagerM::ManagerM(Segment* segment, const std::wstring& name, const DateM& hireDate)
    : EmployeeM(segment, name, hireDate) {
  initializeMemberSetIfNeeded();
}

ManagerM::ManagerM(Segment* segment, uint64 id) : EmployeeM(segment, id) { initializeMemberSetIfNeeded(); }

void ManagerM::initializeMemberSet(std::uint32_t version, MemberSet* set) {
  if (version >= 1) addImplMember(set, "stock", &m_pData->stock, m_pData);
  if (version == 2) migrationHelper().addNewMember(set, "share", &ManagerMMigrationHelper::share);
}

EMigrationStatus ManagerM::postMigrate(std::uint32_t storedVersion) {
  if (storedVersion == 0) stock(100);
  if (storedVersion <= 1) return EMigrationStatus::eComplete;
  if (storedVersion == 2) stock(stock() + migrationHelper()->share);
  requiredMigrator(asset()->assetMigrator("TestEntityAddedAssetMigrator"))->addEntity(this);
  if (DocumentMigrator* const migrator = asset()->document()->documentMigrator("PeekEntitiesToMigrateDocumentMigrator"))
    migrator->addEntity(this);
  return EMigrationStatus::eIncomplete;
}

void ManagerM::stock(unsigned stock) {
  const EntityChange change(this);
  m_pData->stock = stock;
}

void PeekEntitiesToMigrateDocumentMigrator::migrate() {
  for (const StrongRef<ManagerM> manager : entitesToMigrate())
    if (manager && manager->migrationHelper()) manager->stock(manager->stock() + manager->migrationHelper()->share);
  recordDocumentMigratorRun(name());
}
}
