#pragma once
// Sample entity that was put between two existing classes.
#include "DataModel/Migration/Samples/EmployeeM.h"

namespace Qv {
class InternEmployeeM : public EmployeeM {
public:
  InternEmployeeM(Segment* segment, uint64 id);
  unsigned short internPeriod() const { return m_internPeriod; }

protected:
  InternEmployeeM(Segment* segment, const std::wstring& name, const DateM& hireDate, unsigned short internPeriod);
  std::wstring onToString() override;
  QV_ENTITY_CLASS(InternEmployeeM)

private:
  unsigned short m_internPeriod = 0;
};
using InternEmployeeMMetaType = ConcreteEntityMetaType<InternEmployeeM>;
}
