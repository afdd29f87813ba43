#include "DataModel/Migration/Samples/DateM.h"

#include "DataModel/MemberSet/DataModelCallback.h"
#include "DataModel/Stream/JSONGetStream.h"
#include "DataModel/Stream/JSONSetStream.h"
#include "DataModel/Stream/XmlBulkStream.h"
#include "Platform/Base/Text.h"

namespace Qv {
namespace {
class DateMDataModelCallback : public DataModelCallback {
public:
  DateMDataModelCallback() : DataModelCallback(/*overrideVisitable*/ true) {}

private:
  void onSave(const void* value, IWriteStreamBase* stream, Context context) override {
    const DateM& date = *static_cast<const DateM*>(value);
    if (const XmlBulkStream* const xmlStream = xml(stream)) {
      const XMLNode node = xmlStream->nodeFromVisitorContext(context);
      node[L"year"] = date.year();
      node[L"month"] = date.month();
      node[L"day"] = date.day();
    } else if (DateM::s_metaType()->version() == 0) {
      for (const unsigned number : {date.year(), date.month(), date.day()}) stream->write(number);
    } else {
      stream->write(date.year() * 10000 + date.month() * 100 + date.day());
    }
  }

  void onLoad(void* value, std::uint32_t version, const IReadStreamBase* stream, Context context) override {
    unsigned day = 0, month = 0, year = 0;
    if (const XmlBulkStream* const xmlStream = xml(stream)) {
      const XMLNode node = xmlStream->nodeFromVisitorContext(context);
      year = node[L"year"].asUint32();
      month = node[L"month"].asUint32();
      day = node[L"day"].asUint32();
    } else if (version == 0) {
      for (unsigned* const number : {&year, &month, &day}) stream->read(*number);
    } else {
      unsigned packed = 0;
      stream->read(packed);
      year = packed / 10000;
      month = packed % 10000 / 100;
      day = packed % 100;
    }
    *static_cast<DateM*>(value) = DateM(day, month, year);
  }

  bool doIncludeJSON(void*, JSONGetStream*, Context) override { return true; }

  void doGetJSON(void* value, JSONGetStream* stream, Context) override {
    const DateM& date = *static_cast<const DateM*>(value);
    stream->addOpeningText(formatText(std::string(R"({"day" : %1%, "month" : %2%, "year" : %3%})"), date.day(),
                                      date.month(), date.year()));
  }

  // The stored form has two digits each for the day and the month.
  void doSetJSON(void* value, JSONSetStream* stream, Context) override {
    DateM& date = *static_cast<DateM*>(value);
    const auto read = [json = stream->currentJSONRef()](const char* key, unsigned former, int end) {
      int number = 0;
      return json[key].get(number) && number >= 0 && number < end ? static_cast<unsigned>(number) : former;
    };
    const DateM given(read("day", date.day(), 100), read("month", date.month(), 100), read("year", date.year(), 10000));
    if (given != date) stream->change([&] { date = given; });
  }
};
}

DateMValueMetaType* DateM::s_metaType() {
  static DateMValueMetaType type("5F1AB52B-DDF8-4D42-AC7B-4737C62254B7", 1, "DateM");
  return &type;
}

void DateM::initializeMemberSet(std::uint32_t, MemberSet*) {
  static DateMDataModelCallback callback;
  s_metaType()->dataModelCallback(&callback);
}

std::wstring DateM::toString() const { return formatText(L"%1%/%2%/%3%", m_day, m_month, m_year); }
}
