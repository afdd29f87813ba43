#include "DataModel/Migration/Samples/PersonM.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/entity/EntityChange.h"
#include "Platform/Base/Text.h"

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(PersonM, Entity, "ADDINID", "907776C3-8049-42AC-992A-E4C39DBF74BC", 2)

PersonM::PersonM(Segment* segment, const std::wstring& name) : Entity(segment), m_name(name) {
  initializeMemberSetIfNeeded();
}

PersonM::PersonM(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }

void PersonM::initializeMemberSet(std::uint32_t version, MemberSet* set) {
  set->addNewMember("name", &m_name);
  if (version <= 1) {
    migrationHelper().addNewMember(set, "parentAges", &PersonMMigrationHelper::parentAges);
    migrationHelper().addNewMember(set, "parentsPhoneNos", &PersonMMigrationHelper::parentsPhoneNos);
  }
  if (version >= 1) set->addNewMember("birthDay", &m_birthDay);
}

// eIncomplete keeps the helper: a derived class converts its members after this one, and may need what the helper
// holds.
EMigrationStatus PersonM::postMigrate(std::uint32_t) { return EMigrationStatus::eIncomplete; }

void PersonM::name(const std::wstring& name) {
  const EntityChange change(this);
  m_name = name;
}

void PersonM::birthDay(const DateM& birthDay) {
  const EntityChange change(this);
  m_birthDay = birthDay;
}

std::wstring PersonM::onToString() { return formatText(L"Person name: %1% (Base %2%)", m_name, Entity::onToString()); }
}
