/*
 * Implements a sample node that refers to an employee and borrows its text. make() builds it from
 * a strong reference, but the node keeps a passive one.
 */
#include "DataModel/MemberSet/Samples/EmployeeNode.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/MemberSet/Samples/Employee.h"

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(EmployeeNode, Entity, "ADDINID", "6F4E2C70-D886-4730-9789-4EDCBF113B39", 0)

StrongRefCreator<EmployeeNode> EmployeeNode::make(Segment* segment, const StrongRef<Employee>& employee) {
  return created(new EmployeeNode(segment, employee));
}

EmployeeNode::EmployeeNode(Segment* segment, const StrongRef<Employee>& employee)
    : Entity(segment), m_rEmployee(employee) {
  initializeMemberSetIfNeeded();
}

EmployeeNode::EmployeeNode(Segment* segment, uint64 id) : Entity(segment, id) { initializeMemberSetIfNeeded(); }

void EmployeeNode::initializeMemberSet(std::uint32_t, MemberSet* set) { set->addNewMember("rEmployee", &m_rEmployee); }

std::wstring EmployeeNode::onToString() {
  // The target can be null, so a fixed text stands in for the employee's own.
  Employee* const employee = m_rEmployee.target();
  return employee ? employee->toString() : L"EmployeeNode: employee is NULL";
}
}
