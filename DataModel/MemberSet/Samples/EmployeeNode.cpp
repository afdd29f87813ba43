#include "DataModel/MemberSet/Samples/EmployeeNode.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/MemberSet/Samples/Employee.h"

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(EmployeeNode, Entity, "ADDINID", "6F4E2C70-D886-4730-9789-4EDCBF113B39", 0)

StrongRefCreator<EmployeeNode> EmployeeNode::make(Segment* pSegment, const StrongRef<Employee>& employee) {
  return created(new EmployeeNode(pSegment, employee));
}

EmployeeNode::EmployeeNode(Segment* pSegment, const StrongRef<Employee>& employee)
    : Entity(pSegment), m_rEmployee(employee) {
  initializeMemberSetIfNeeded();
}

EmployeeNode::EmployeeNode(Segment* pSegment, uint64 id) : Entity(pSegment, id) { initializeMemberSetIfNeeded(); }

void EmployeeNode::initializeMemberSet(std::uint32_t, MemberSet* pSet) {
  pSet->addNewMember("rEmployee", &m_rEmployee);
}

std::wstring EmployeeNode::onToString() {
  Employee* const pEmployee = m_rEmployee.target();
  return pEmployee ? pEmployee->toString() : L"EmployeeNode: employee is NULL";
}
}
