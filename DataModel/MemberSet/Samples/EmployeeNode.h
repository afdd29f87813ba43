#pragma once
// A sample entity that belongs to an employee and refers back to it.
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/entity/ConcreteEntityMetaType.h"

namespace Qv {
class Employee;

class EmployeeNode : public Entity {
public:
  static StrongRefCreator<EmployeeNode> make(Segment* segment, const StrongRef<Employee>& employee);
  const PassiveRef<Employee>& employee() const { return m_rEmployee; }

protected:
  EmployeeNode(Segment* segment, const StrongRef<Employee>& employee);
  EmployeeNode(Segment* segment, uint64 id);
  ~EmployeeNode() override = default;
  std::wstring onToString() override;  // returns the text of the employee
  QV_ENTITY_CLASS(EmployeeNode)

private:
  PassiveRef<Employee> m_rEmployee;
};
using EmployeeNodeMetaType = ConcreteEntityMetaType<EmployeeNode>;
}
