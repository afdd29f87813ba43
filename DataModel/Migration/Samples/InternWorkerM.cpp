#include "DataModel/Migration/Samples/InternWorkerM.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "DataModel/entity/EntityChange.h"
#include "Platform/Base/Text.h"

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(InternWorkerM, InternEmployeeM, "ADDINID", "42DE2388-EB03-4C96-875D-FBBDEA08E0CE", 1)

StrongRefCreator<InternWorkerM> InternWorkerM::make(Segment* segment, const std::wstring& name, const DateM& hireDate,
                                                    unsigned short internPeriod, const std::wstring& job,
                                                    const StrongRef<ManagerM>&) {
  return created(new InternWorkerM(segment, name, hireDate, internPeriod, job));
}

InternWorkerM::InternWorkerM(Segment* segment, const std::wstring& name, const DateM& hireDate,
                             unsigned short internPeriod, const std::wstring& job)
    : InternEmployeeM(segment, name, hireDate, internPeriod), m_job(job), m_experience("Y0M0") {
  initializeMemberSetIfNeeded();
}

InternWorkerM::InternWorkerM(Segment* segment, uint64 id) : InternEmployeeM(segment, id) {
  initializeMemberSetIfNeeded();
}

void InternWorkerM::initializeMemberSet(std::uint32_t version, MemberSet* set) {
  set->addNewMember("job", &m_job);
  set->addNewMember("experience", &m_experience);
  if (version == 0) set->base(EmployeeM::s_metaType()->memberSet());
}

void InternWorkerM::experience(const std::string& experience) {
  const EntityChange change(this);
  m_experience = experience;
}

std::wstring InternWorkerM::onToString() {
  return formatText(L"InternWorker :job: %1% experience: %2% (Base %3%)", m_job, m_experience,
                    InternEmployeeM::onToString());
}
}
