#pragma once
// Sample value whose callback reads and writes it: as three numbers in version 0, as one in version 1.
#include "DataModel/MemberSet/ConcreteValueMetaType.h"

namespace Qv {
class DateM {
public:
  DateM() = default;
  DateM(unsigned day, unsigned month, unsigned year) : m_day(day), m_month(month), m_year(year) {}

  unsigned day() const { return m_day; }
  unsigned month() const { return m_month; }
  unsigned year() const { return m_year; }
  friend bool operator==(const DateM&, const DateM&) = default;
  std::wstring toString() const;
  static ConcreteValueMetaType<DateM>* s_metaType();
  void initializeMemberSet(std::uint32_t version, MemberSet* set);

private:
  unsigned m_day = 0, m_month = 0, m_year = 0;
};
using DateMValueMetaType = ConcreteValueMetaType<DateM>;
}
