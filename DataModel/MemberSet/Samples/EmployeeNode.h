/*
 * Declares the counterpart of the employee's graphics node reference. The employee holds the node
 * strongly and the node points back passively, so the pair forms no strong cycle. Each node is
 * tied to its segment.
 */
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
  MemberSet* memberSet() const { return s_metaType()->memberSet(); }
  void version(std::uint32_t version) { migratingVersion(s_metaType(), version); }
  MigrationHelper*& migrationHelper() { return m_pMigrationHelper; }

protected:
  EmployeeNode(Segment* segment, const StrongRef<Employee>& employee);
  EmployeeNode(Segment* segment, uint64 id);
  ~EmployeeNode() override = default;
  std::wstring onToString() override;  // returns the text of the employee
  QV_ENTITY_CLASS(EmployeeNode)

private:
  // Set by the constructor that takes an employee. The one with an id leaves it null, as a
  // registered member.
  PassiveRef<Employee> m_rEmployee;
  MigrationHelper* m_pMigrationHelper = nullptr;
};
using EmployeeNodeMetaType = ConcreteEntityMetaType<EmployeeNode>;
}
