#include "DataModel/Migration/Samples/EmployeeNodeM.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/Migration/Samples/EmployeeM.h"

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(EmployeeNodeM, Entity, "ADDINID", "B824D940-7E56-44EC-BDA0-98EF4E3A6683", 0)

StrongRefCreator<EmployeeNodeM> EmployeeNodeM::make(Segment* segment, const StrongRef<EmployeeM>& employee) {
  return created(new EmployeeNodeM(segment, employee));
}

EmployeeNodeM::EmployeeNodeM(Segment* segment, const StrongRef<EmployeeM>& employee)
    : Entity(segment), m_rEmployee(employee) {
  initializeMemberSetIfNeeded();
}

EmployeeNodeM::EmployeeNodeM(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }

void EmployeeNodeM::initializeMemberSet(std::uint32_t, MemberSet* set) { set->addNewMember("rEmployee", &m_rEmployee); }

std::wstring EmployeeNodeM::onToString() {
  EmployeeM* const employee = m_rEmployee.target();
  return employee ? employee->toString() : L"EmployeeNode: employee is NULL";
}
}
