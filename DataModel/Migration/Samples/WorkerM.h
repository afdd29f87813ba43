#pragma once
// Sample entity with a member that came as a number in version 1 and became a text in version 2.
#include "DataModel/Migration/Samples/EmployeeM.h"

namespace Qv {
class ManagerM;

struct WorkerMMigrationHelper : MigrationHelper {
  using MigrationHelper::MigrationHelper;
  unsigned short experience = 0;
};

class WorkerM : public EmployeeM {
public:
  WorkerM(Segment* segment, uint64 id);
  // The manager is not stored.
  static StrongRefCreator<WorkerM> make(Segment* segment, const std::wstring& name, const DateM& hireDate,
                                        const StrongRef<ManagerM>& manager = {});
  static MemberSet* memberSet() { return s_metaType()->memberSet(); }
  const std::string& experience() const { return m_experience; }

protected:
  WorkerM(Segment* segment, const std::wstring& name, const DateM& hireDate);
  QV_ENTITY_CLASS(WorkerM)
  QV_MIGRATION_HELPER(WorkerMMigrationHelper)

private:
  EMigrationStatus postMigrate(std::uint32_t storedVersion);

  std::string m_experience;
};
using WorkerMMetaType = ConcreteEntityMetaType<WorkerM>;
}
