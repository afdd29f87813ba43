/*
 * Binds the value to one static meta type, to which the constructor passes each object it builds;
 * age is the sole registered member.
 */
#include "DataModel/MemberSet/Samples/PersonInfo.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "Platform/Base/Text.h"

namespace Qv {
PersonInfoValueMetaType* PersonInfo::s_metaType() {
  static PersonInfoValueMetaType type("C0B9B5BD-6033-4CAE-BA38-9B4ED011826D", 0, "PersonInfo");
  return &type;
}

PersonInfo::PersonInfo(unsigned short age) : m_age(age) { s_metaType()->initializeValue(this); }

void PersonInfo::initializeMemberSet(std::uint32_t, MemberSet* set) { set->addNewMember("age", &m_age); }

// Compares pointers, which works because s_metaType() returns the same object at every call.
void* PersonInfo::queryMTInterface(const ValueMetaType* metaType) { return metaType == s_metaType() ? this : nullptr; }

std::wstring PersonInfo::toString() const { return formatText(L"age: %1%", m_age); }
}
