#include "DataModel/Migration/Samples/InternEmployeeM.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "Platform/Base/Text.h"

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(InternEmployeeM, EmployeeM, "ADDINID", "B652A385-7269-4594-9C7C-330FBD5DEF9C", 0)

InternEmployeeM::InternEmployeeM(Segment* segment, const std::wstring& name, const DateM& hireDate,
                                 unsigned short internPeriod)
    : EmployeeM(segment, name, hireDate), m_internPeriod(internPeriod) {
  initializeMemberSetIfNeeded();
}

InternEmployeeM::InternEmployeeM(Segment* segment, uint64 id) : EmployeeM(segment, id) {
  initializeMemberSetIfNeeded();
}

void InternEmployeeM::initializeMemberSet(std::uint32_t, MemberSet* set) {
  set->addNewMember("internPeriod", &m_internPeriod);
}

std::wstring InternEmployeeM::onToString() {
  return formatText(L"InternEmployee hireDate: %1% internPeriod: %2% (Base %3%)", hireDate().toString(), m_internPeriod,
                    PersonM::onToString());
}
}
