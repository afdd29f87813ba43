#include "DataModel/Migration/Samples/SimpleWorkerM.h"

#include "DataModel/MemberSet/MemberTypes.h"

namespace Qv {
QV_IMPLEMENT_ENTITY_CLASS(SimpleWorkerM, EmployeeM, "ADDINID", "80452CFC-959A-4060-B39D-6A84FE805ABA", 1)

SimpleWorkerM::SimpleWorkerM(Segment* segment, uint64 id) : EmployeeM(segment, id) { initializeMemberSetIfNeeded(); }

void SimpleWorkerM::initializeMemberSet(std::uint32_t version, MemberSet* set) {
  if (version >= 1) set->addNewMember("experience", &m_experience);
}
}
