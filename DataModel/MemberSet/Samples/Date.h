#pragma once
// Sample value: a plain struct whose callback counts the loads.
#include "DataModel/MemberSet/ConcreteValueMetaType.h"

#include <string>

namespace Qv {
struct Date {
  Date() = default;
  Date(unsigned int day, unsigned int month, unsigned int year) : day(day), month(month), year(year) {}

  int postAssetLoadCount() const { return m_postAssetLoadCount; }  // 1 after a load, 0 in memory
  std::wstring toString() const;
  friend bool operator==(const Date& a, const Date& b) {
    return a.day == b.day && a.month == b.month && a.year == b.year;
  }
  static ConcreteValueMetaType<Date>* s_metaType();
  void initializeMemberSet(std::uint32_t version, MemberSet* set);

  unsigned int day = 0;
  unsigned int month = 0;
  unsigned int year = 0;

private:
  friend class DateDMCallback;
  int m_postAssetLoadCount = 0;
};
using DateValueMetaType = ConcreteValueMetaType<Date>;
}
