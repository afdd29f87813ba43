#include "DataModel/Migration/Samples/RaisesM.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "Platform/Base/Text.h"

namespace Qv {
RaisesMValueMetaType* RaisesM::s_metaType() {
  static RaisesMValueMetaType type("96CDC88F-5094-4C3D-AFEF-F43F76C531EC", 0, "RaisesM", "ADDINID");
  return &type;
}

RaisesM::RaisesM() { s_metaType()->initializeMemberSetIfNeeded(this); }

void RaisesM::initializeMemberSet(std::uint32_t, MemberSet* set) {
  set->addNewMember("nextDueRaise", &m_nextDueRaise);
  set->addNewMember("pastRaises", &m_pastRaises);
}

std::wstring RaisesM::toString() const {
  return formatText(L"Raises next due raise: %1% previous raises: %2%", m_nextDueRaise.toString(), m_pastRaises.size());
}
}
