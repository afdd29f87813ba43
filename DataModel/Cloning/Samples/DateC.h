#pragma once
// A sample value for copy and paste. A pasted date is one day later than the copied one.
#include "DataModel/MemberSet/ConcreteValueMetaType.h"

#include <string>

namespace Qv {
class DateC {
public:
  DateC() = default;
  DateC(unsigned day, unsigned month, unsigned year) : m_day(day), m_month(month), m_year(year) {}

  unsigned day() const { return m_day; }
  void day(unsigned day) { m_day = day; }
  unsigned month() const { return m_month; }
  unsigned year() const { return m_year; }
  std::wstring toString() const;

  static ConcreteValueMetaType<DateC>* s_metaType();
  void initializeMemberSet(std::uint32_t version, MemberSet* set);

private:
  unsigned m_day = 0;
  unsigned m_month = 0;
  unsigned m_year = 0;
};
using DateCValueMetaType = ConcreteValueMetaType<DateC>;
}
