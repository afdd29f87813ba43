#include "DataModel/Migration/Samples/WorkerM.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "Platform/Base/Text.h"

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(WorkerM, EmployeeM, "ADDINID", "09695D64-4CEC-4D09-B39D-7D20EE49B493", 2)

StrongRefCreator<WorkerM> WorkerM::make(Segment* segment, const std::wstring& name, const DateM& hireDate,
                                        const StrongRef<ManagerM>&) {
  return created(new WorkerM(segment, name, hireDate));
}

WorkerM::WorkerM(Segment* segment, const std::wstring& name, const DateM& hireDate)
    : EmployeeM(segment, name, hireDate), m_experience("Y0M0") {
  initializeMemberSetIfNeeded();
}

WorkerM::WorkerM(Segment* segment, uint64 id) : EmployeeM(segment, id) { initializeMemberSetIfNeeded(); }

void WorkerM::initializeMemberSet(std::uint32_t version, MemberSet* set) {
  if (version == 1) migrationHelper().addNewMember(set, "experience", &WorkerMMigrationHelper::experience);
  if (version >= 2) set->addNewMember("experience", &m_experience);
}

// Version 0 stored no experience, so the number in the helper is still 0 then.
EMigrationStatus WorkerM::postMigrate(std::uint32_t) {
  m_experience = formatText("Y%1%M0", migrationHelper()->experience);
  return EMigrationStatus::eComplete;
}
}
