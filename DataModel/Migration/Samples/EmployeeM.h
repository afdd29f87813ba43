#pragma once
// Sample entity that gained a number in version 1 and dropped an owning reference in version 2.
#include "DataModel/Migration/Samples/EmployeeNodeM.h"
#include "DataModel/Migration/Samples/PersonM.h"

namespace Qv {
struct EmployeeMMigrationHelper : MigrationHelper {
  using MigrationHelper::MigrationHelper;
  StrongRef<EmployeeNodeM> graphicsNode;
};

class EmployeeM : public PersonM {
public:
  EmployeeM(Segment* segment, uint64 id);
  const DateM& hireDate() const { return m_hireDate; }
  unsigned short sickLeaveDays() const { return m_sickLeaveDays; }
  void sickLeaveDays(unsigned short sickLeaveDays);

protected:
  EmployeeM(Segment* segment, const std::wstring& name, const DateM& hireDate);
  std::wstring onToString() override;
  QV_ENTITY_CLASS(EmployeeM)
  QV_MIGRATION_HELPER(EmployeeMMigrationHelper)

private:
  DateM m_hireDate;
  unsigned short m_sickLeaveDays = 0;
};
using EmployeeMMetaType = ConcreteEntityMetaType<EmployeeM>;
}
