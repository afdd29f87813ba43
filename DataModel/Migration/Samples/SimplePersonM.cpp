#include "DataModel/Migration/Samples/SimplePersonM.h"

#include "DataModel/Asset/Asset.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Migration/Samples/MigratorRuns.h"
#include "DataModel/Segment/Impl/SegmentImpl.h"
#include "DataModel/entity/EntityChange.h"
#include "Platform/Base/Text.h"

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(SimplePersonM, Entity, "ADDINID", "4EB51096-D05A-478D-9E4E-1AA9A5090ADB", 1)

SimplePersonMMigrationHelper::SimplePersonMMigrationHelper(Segment* segment)
    : MigrationHelper(segment),
      person(StrongRefCreator<PersonMConcrete>(
          new PersonMConcrete(segment, segment->impl()->_getAndIncrementNextAvailableId()))) {}

StrongRefCreator<SimplePersonM> SimplePersonM::make(Segment* segment, const std::wstring& name, const std::string&,
                                                    bool, unsigned short) {
  return created(new SimplePersonM(segment, name));
}

SimplePersonM::SimplePersonM(Segment* segment, const std::wstring& name) : Entity(segment), m_name(name) {
  initializeMemberSetIfNeeded();
}

SimplePersonM::SimplePersonM(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }

void SimplePersonM::initializeMemberSet(std::uint32_t version, MemberSet* set) {
  if (version == 0) set->base(PersonM::s_metaType()->memberSet());
  if (version >= 1) set->addNewMember("name", &m_name);
}

EMigrationStatus SimplePersonM::postMigrate(std::uint32_t) {
  requiredMigrator(asset()->assetMigrator("SimplePersonMAssetMigrator"))->addEntity(this);
  return EMigrationStatus::eIncomplete;
}

void SimplePersonM::name(const std::wstring& name) {
  const EntityChange change(this);
  m_name = name;
}

std::wstring SimplePersonM::onToString() {
  return formatText(L"SimplePersonM name: %1% (Base %2%)", m_name, Entity::onToString());
}

void SimplePersonMAssetMigrator::migrate() {
  for (const StrongRef<SimplePersonM> person : entitesToMigrate())
    person->name(person->migrationHelper()->person->name());
  recordAssetMigratorRun(name());
}
}
