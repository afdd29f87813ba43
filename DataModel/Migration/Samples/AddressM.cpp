#include "DataModel/Migration/Samples/AddressM.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "Platform/Base/Text.h"

namespace Qv {
AddressMValueMetaType* AddressM::s_metaType() {
  static AddressMValueMetaType type("F1015BA0-55AD-409A-AB38-1D1DAE6E6F45", 0, "AddressM", "ADDINID");
  return &type;
}

AddressM::AddressM() { s_metaType()->initializeMemberSetIfNeeded(this); }

void AddressM::initializeMemberSet(std::uint32_t, MemberSet* set) {
  set->addNewMember("number", &m_number);
  set->addNewMember("street", &m_street);
  set->addNewMember("town", &m_town);
  set->addNewMember("state", &m_state);
  set->addNewMember("zip", &m_zip);
}

std::wstring AddressM::toString() const {
  return formatText(L"Address number: %1% street: %2% town: %3% state: %4% zip %5%", m_number, m_street, m_town,
                    m_state, m_zip);
}
}
