/*
 * Stands for the graphics of an employee and shows that employee's text as its own. The reference
 * is passive, so the node doesn't keep the employee alive.
 */
#include "DataModel/Cloning/Samples/EmployeeNodeC.h"

#include "DataModel/MemberSet/MemberTypes.h"

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(EmployeeNodeC, Entity, "ADDINID", "963D8E61-818C-4490-8DC9-A92003A77CB1", 0)

StrongRefCreator<EmployeeNodeC> EmployeeNodeC::make(Segment* segment, const StrongRef<EmployeeC>& employee) {
  return created(new EmployeeNodeC(segment, employee));
}

EmployeeNodeC::EmployeeNodeC(Segment* segment, const StrongRef<EmployeeC>& employee)
    : Entity(segment), m_rEmployee(employee) {
  // Both constructors make this call, so the member set is there whichever of them makes the first
  // object.
  initializeMemberSetIfNeeded();
}

EmployeeNodeC::EmployeeNodeC(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }

void EmployeeNodeC::initializeMemberSet(std::uint32_t, MemberSet* set) { set->addNewMember("rEmployee", &m_rEmployee); }

std::wstring EmployeeNodeC::onToString() {
  return m_rEmployee ? m_rEmployee->toString() : L"EmployeeNodeC: employee is NULL";
}
}
