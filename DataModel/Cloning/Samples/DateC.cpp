/*
 * Gives the data model the three numbers of a date as members, and moves a date on by one day
 * after it has been pasted.
 */
#include "DataModel/Cloning/Samples/DateC.h"

#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/MemberSet/MemberTypes.h"
#include "Platform/Base/Text.h"

namespace Qv {
namespace {
class DateCDMCallback : public DataModelCallback {
  void onPostClonePaste(void* value, Segment*, CloningStream*, CloningContext*) override {
    DateC& date = *static_cast<DateC*>(value);
    // A copied 10/10/2001 is 11/10/2001 in the clone.
    date.day(date.day() + 1);
  }
};
}

DateCValueMetaType* DateC::s_metaType() {
  static DateCValueMetaType type("0A95BC2A-2CAD-45E7-8A89-B472608D1737", 0, "DateC");
  return &type;
}

void DateC::initializeMemberSet(std::uint32_t, MemberSet* set) {
  set->addNewMember("day", &m_day);
  set->addNewMember("month", &m_month);
  set->addNewMember("year", &m_year);
  // The meta type gets the address of the callback, which must outlive this call, hence the
  // static.
  static DateCDMCallback callback;
  callback.performPostClonePaste();
  s_metaType()->dataModelCallback(&callback);
}

std::wstring DateC::toString() const { return formatText(L"%1%/%2%/%3%", m_day, m_month, m_year); }
}
