#pragma once
// A sample entity that represents the graphics of an employee and refers to that employee.
#include "DataModel/Cloning/Samples/EmployeeC.h"

namespace Qv {
class EmployeeNodeC : public Entity {
  QV_ENTITY_CLASS(EmployeeNodeC)

public:
  static StrongRefCreator<EmployeeNodeC> make(Segment* segment, const StrongRef<EmployeeC>& employee);

protected:
  std::wstring onToString() override;

private:
  EmployeeNodeC(Segment* segment, const StrongRef<EmployeeC>& employee);
  EmployeeNodeC(Segment* segment, uint64 id);

  PassiveRef<EmployeeC> m_rEmployee;
};
using EmployeeNodeCMetaType = ConcreteEntityMetaType<EmployeeNodeC>;
}
