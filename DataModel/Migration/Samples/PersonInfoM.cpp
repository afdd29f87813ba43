#include "DataModel/Migration/Samples/PersonInfoM.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "Platform/Base/Text.h"

namespace Qv {
PersonInfoMValueMetaType* PersonInfoM::s_metaType() {
  static PersonInfoMValueMetaType type("D9D7B201-6D85-4C35-B8C0-3CA1D6452E66", 2, "PersonInfoM");
  return &type;
}

PersonInfoM::PersonInfoM(unsigned short age) : m_age(age) { s_metaType()->initializeMemberSetIfNeeded(this); }

void PersonInfoM::initializeMemberSet(std::uint32_t version, MemberSet* set) {
  set->addNewMember("age", &m_age);
  if (version == 1) migrationHelper().addNewMember(set, "homeTown", &PersonInfoMMigrationHelper::homeTown);
  if (version >= 2) set->addNewMember("homeTownAddress", &m_homeTownAddress);
}

EMigrationStatus PersonInfoM::postMigrate(std::uint32_t storedVersion, const VisitorContext&) {
  m_homeTownAddress.m_town = storedVersion == 0 ? L"homeTownMigrated" : migrationHelper()->homeTown;
  return EMigrationStatus::eComplete;
}

void* PersonInfoM::queryMTInterface(const ValueMetaType* metaType) { return metaType == s_metaType() ? this : nullptr; }

std::wstring PersonInfoM::toString() const { return formatText(L"age: %1%", m_age); }
}
