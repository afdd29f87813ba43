#include "DataModel/Migration/Samples/RaiseM.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Migration/AssetMigrator.h"
#include "DataModel/Migration/Samples/MigratorRuns.h"
#include "DataModel/Segment/Segment.h"
#include "Platform/Base/Text.h"

namespace Qv {
RaiseMValueMetaType* RaiseM::s_metaType() {
  static RaiseMValueMetaType type("5E24507C-6642-4C67-B85D-83C4CC00A831", 4, "RaiseM", "ADDINID");
  return &type;
}

RaiseM::RaiseM() { s_metaType()->initializeMemberSetIfNeeded(this); }

void RaiseM::initializeMemberSet(std::uint32_t version, MemberSet* set) {
  set->addNewMember("date", &m_date);
  set->addNewMember("newWageRate", &m_newWageRate);
  if (version >= 1) set->addNewMember("newWage", &m_newWage);
  if (version == 2) migrationHelper().addNewMember(set, "reason", &RaiseMMigrationHelper::reason);
  if (version >= 3) set->addNewMember("reason", &m_reason);
}

EMigrationStatus RaiseM::postMigrate(std::uint32_t storedVersion, const VisitorContext& context) {
  if (storedVersion == 0) m_newWage = 1000.0;
  if (storedVersion == 1) m_reason = L"Good performance!";
  if (storedVersion == 2) m_reason = ToIString(migrationHelper()->reason);
  if (storedVersion != 3) return EMigrationStatus::eComplete;
  requiredMigrator(context.segment()->asset()->assetMigrator("TestEntityAddedAssetMigrator"))
      ->addValueInstance(this, s_metaType(), context);
  return EMigrationStatus::eIncomplete;
}

std::wstring RaiseM::toString() const {
  return formatText(L"Raise date: %1% new wage rate: %2% new wage: %3% reason: %4%", m_date.toString(), m_newWageRate,
                    m_newWage, m_reason);
}
}
