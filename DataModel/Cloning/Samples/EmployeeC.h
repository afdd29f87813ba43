#pragma once
// A sample entity for copy and paste. Its graphics node is not cloned, and its dates become one day later.
#include "DataModel/Cloning/Samples/DateC.h"
#include "DataModel/Cloning/Samples/PersonC.h"
#include "DataModel/Refs/PassiveRef.h"

#include <map>

namespace Qv {
class EmployeeNodeC;
class ManagerC;

class EmployeeC : public PersonC {
  QV_ENTITY_CLASS(EmployeeC)

public:
  using PromotionDates = std::map<unsigned, DateC>;

  const DateC& hireDate() const { return m_hireDate; }
  const PassiveRef<ManagerC>& managedBy() const { return m_rManagedBy; }
  void clearManagedBy() { m_rManagedBy.setNull(); }  // doesn't record the change
  const StrongRef<EmployeeNodeC>& graphicsNode() const { return m_rGraphicsNode; }
  void graphicsNode(const StrongRef<EmployeeNodeC>& node);
  const PromotionDates& promotionDates() const { return m_promotionDates; }
  PromotionDates& promotionDatesToChange();  // Records the change. The caller can then write through the reference.

protected:
  // If the manager isn't null, it becomes the owner of the employee.
  EmployeeC(Segment* segment, const std::wstring& name, const DateC& hireDate, const StrongRef<ManagerC>& manager);
  EmployeeC(Segment* segment, uint64 id);
  ~EmployeeC() override;
  std::wstring onToString() override;

private:
  DateC m_hireDate;
  PassiveRef<ManagerC> m_rManagedBy;
  StrongRef<EmployeeNodeC> m_rGraphicsNode;
  PromotionDates m_promotionDates;
};
using EmployeeCMetaType = ConcreteEntityMetaType<EmployeeC>;
}
