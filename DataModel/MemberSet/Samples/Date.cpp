/*
 * Describes the sample date to the data model, counts its segment loads through a callback, and
 * formats it as text.
 */
#include "DataModel/MemberSet/Samples/Date.h"

#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "Platform/Base/Text.h"

namespace Qv {
class DateDMCallback : public DataModelCallback {
  void onPostSegmentLoad(void* p, Segment*) override { ++static_cast<Date*>(p)->m_postAssetLoadCount; }
};

DateValueMetaType* Date::s_metaType() {
  static DateValueMetaType type("38EDAA8E-E50A-4B10-BA6D-02DAD8DA1D78", 0, "Date");
  return &type;
}

void Date::initializeMemberSet(std::uint32_t, MemberSet* set) {
  set->addNewMember("day", &m_day);
  set->addNewMember("month", &m_month);
  set->addNewMember("year", &m_year);
  // Static because the meta type receives its address and lives longer than this call. The load
  // counter isn't added to the set above.
  static DateDMCallback callback;
  callback.performPostSegmentLoad();
  s_metaType()->dataModelCallback(&callback);
}

std::wstring Date::toString() const { return formatText(L"%1%/%2%/%3%", m_day, m_month, m_year); }
}
