#pragma once
// Sample entity that derived directly from EmployeeM in version 0.
#include "DataModel/Migration/Samples/InternEmployeeM.h"

namespace Qv {
class ManagerM;

class InternWorkerM : public InternEmployeeM {
public:
  InternWorkerM(Segment* segment, uint64 id);
  // The manager is not stored.
  static StrongRefCreator<InternWorkerM> make(Segment* segment, const std::wstring& name, const DateM& hireDate,
                                              unsigned short internPeriod, const std::wstring& job,
                                              const StrongRef<ManagerM>& manager = {});
  const std::string& experience() const { return m_experience; }
  void experience(const std::string& experience);

protected:
  InternWorkerM(Segment* segment, const std::wstring& name, const DateM& hireDate, unsigned short internPeriod,
                const std::wstring& job);
  std::wstring onToString() override;
  QV_ENTITY_CLASS(InternWorkerM)

private:
  std::wstring m_job;
  std::string m_experience;
};
using InternWorkerMMetaType = ConcreteEntityMetaType<InternWorkerM>;
}
