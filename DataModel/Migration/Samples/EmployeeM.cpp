#include "DataModel/Migration/Samples/EmployeeM.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/entity/EntityChange.h"
#include "Platform/Base/Text.h"

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(EmployeeM, PersonM, "ADDINID", "3F969407-9BCC-47C6-AF90-754C0759B0DD", 2)

EmployeeM::EmployeeM(Segment* segment, const std::wstring& name, const DateM& hireDate)
    : PersonM(segment, name), m_hireDate(hireDate) {
  initializeMemberSetIfNeeded();
}

EmployeeM::EmployeeM(Segment* segment, uint64 id) : PersonM(segment, id) { initializeMemberSetIfNeeded(); }

void EmployeeM::initializeMemberSet(std::uint32_t version, MemberSet* set) {
  set->addNewMember("hireDate", &m_hireDate);
  if (version <= 1) migrationHelper().addNewMember(set, "graphicsNode", &EmployeeMMigrationHelper::graphicsNode);
  if (version >= 1) set->addNewMember("sickLeaveDays", &m_sickLeaveDays);
}

void EmployeeM::sickLeaveDays(unsigned short sickLeaveDays) {
  const EntityChange change(this);
  m_sickLeaveDays = sickLeaveDays;
}

std::wstring EmployeeM::onToString() {
  return formatText(L"Employee hireDate: %1% (Base %2%)", m_hireDate.toString(), PersonM::onToString());
}
}
