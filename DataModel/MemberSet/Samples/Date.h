#pragma once
// A sample value: a plain struct with a callback that counts the loads.
#include "DataModel/MemberSet/ConcreteValueMetaType.h"

#include <string>

namespace Qv {
struct Date {
  Date() = default;
  Date(unsigned int day, unsigned int month, unsigned int year) : m_day(day), m_month(month), m_year(year) {}

  unsigned int day() const { return m_day; }
  unsigned int month() const { return m_month; }
  unsigned int year() const { return m_year; }
  int postAssetLoadCount() const { return m_postAssetLoadCount; }  // 1 after a load, 0 in a new value
  std::wstring toString() const;
  friend bool operator==(const Date& a, const Date& b) {
    return a.m_day == b.m_day && a.m_month == b.m_month && a.m_year == b.m_year;
  }
  static ConcreteValueMetaType<Date>* s_metaType();
  void initializeMemberSet(std::uint32_t version, MemberSet* set);

private:
  friend class DateDMCallback;
  unsigned int m_day = 0;
  unsigned int m_month = 0;
  unsigned int m_year = 0;
  int m_postAssetLoadCount = 0;
};
using DateValueMetaType = ConcreteValueMetaType<Date>;
}
