#pragma once
// Sample entity that employees of older versions owned.
#include "DataModel/Refs/PassiveRef.h"
#include "DataModel/entity/ConcreteEntityMetaType.h"

namespace Qv {
class EmployeeM;

class EmployeeNodeM : public Entity {
public:
  static StrongRefCreator<EmployeeNodeM> make(Segment* segment, const StrongRef<EmployeeM>& employee);

protected:
  EmployeeNodeM(Segment* segment, const StrongRef<EmployeeM>& employee);
  EmployeeNodeM(Segment* segment, uint64 id);
  std::wstring onToString() override;  // the text of the employee
  QV_ENTITY_CLASS(EmployeeNodeM)

private:
  PassiveRef<EmployeeM> m_rEmployee;
};
using EmployeeNodeMMetaType = ConcreteEntityMetaType<EmployeeNodeM>;
}
