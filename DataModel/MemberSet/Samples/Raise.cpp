/*
 * Implements two values, where a Raises holds a date and a list of Raise objects. Each class has
 * its own static meta type, which its constructor calls to initialize the new object and which
 * queryMTInterface() compares by address.
 */
#include "DataModel/MemberSet/Samples/Raise.h"

#include "DataModel/MemberSet/MemberTypes.h"
#include "Platform/Base/Text.h"

namespace Qv {
RaiseValueMetaType* Raise::s_metaType() {
  // Built at the first call and kept until the program ends, so the returned pointer stays valid
  // and can serve as an identity.
  static RaiseValueMetaType type("CC01F86A-2E2B-4EBF-AE8F-04BF00B93258", 0, "Raise", "ADDINID");
  return &type;
}

Raise::Raise(const Date& date, float newWageRate) : m_date(date), m_newWageRate(newWageRate) {
  s_metaType()->initializeValue(this);
}

void Raise::initializeMemberSet(std::uint32_t, MemberSet* set) {
  set->addNewMember("date", &m_date);
  set->addNewMember("newWageRate", &m_newWageRate);
}

// Returns null for the meta type of any other class, so the caller must check the result.
void* Raise::queryMTInterface(const ValueMetaType* metaType) { return metaType == s_metaType() ? this : nullptr; }

std::wstring Raise::toString() const {
  return formatText(L"Raise date: %1% new wage rate: %2%", m_date.toString(), m_newWageRate);
}

RaisesValueMetaType* Raises::s_metaType() {
  static RaisesValueMetaType type("7B0FEE15-20BB-4E74-B116-1E321335E9D0", 0, "Raises", "ADDINID");
  return &type;
}

Raises::Raises(const Date& nextDueRaise, const std::vector<Raise>& pastRaises)
    : m_nextDueRaise(nextDueRaise), m_pastRaises(pastRaises) {
  s_metaType()->initializeValue(this);
}

void Raises::initializeMemberSet(std::uint32_t, MemberSet* set) {
  set->addNewMember("nextDueRaise", &m_nextDueRaise);
  set->addNewMember("pastRaises", &m_pastRaises);
}

void* Raises::queryMTInterface(const ValueMetaType* metaType) { return metaType == s_metaType() ? this : nullptr; }

// Gives the number of past raises, not their contents: three entries print as 3.
std::wstring Raises::toString() const {
  return formatText(L"Raises next due raise: %1% previous raises: %2%", m_nextDueRaise.toString(), m_pastRaises.size());
}
}
