#pragma once
// Sample value that took the place of a text.
#include "DataModel/MemberSet/ConcreteValueMetaType.h"

#include <string>

namespace Qv {
struct AddressM final {
  AddressM();
  std::wstring toString() const;
  void* queryMTInterface(const ValueMetaType* metaType) { return metaType == s_metaType() ? this : nullptr; }
  static ConcreteValueMetaType<AddressM>* s_metaType();
  void initializeMemberSet(std::uint32_t version, MemberSet* set);

  unsigned m_number = 0;
  std::wstring m_street, m_town, m_state;
  unsigned m_zip = 99999;
};
using AddressMValueMetaType = ConcreteValueMetaType<AddressM>;
}
