/*
 * Reads ISO 8601 times, computes with them, and measures how long named pieces of code run.
 * Parsing yields seconds since 1970 in the time's own zone plus the zone's offset, and the callers
 * subtract the offset to reach UTC. A clock adds its running time to counters in its name when it
 * is destroyed, and the report reads those counters for each name that has finished at least once.
 */
#include "Platform/Base/Time.h"

#include "Platform/Base/Text.h"
#include "Platform/Base/UniqueString.h"

#include <algorithm>
#include <cmath>
#include <ctime>
#include <mutex>
#include <stdexcept>
#include <string_view>
#include <thread>
#include <vector>

namespace Qv {
namespace Iso8601DateTime {
namespace {
class Reader {
public:
  explicit Reader(std::string_view text) : m_text(text) {}
  bool skip(char c) {
    if (m_text.empty() || m_text.front() != c) return false;
    m_text.remove_prefix(1);
    return true;
  }
  // Takes exactly the given count of digits, so fields without separators can be told apart. Too
  // few characters, a non-digit or a value outside the range throws.
  int number(std::size_t digits, int least, int most) {
    if (m_text.size() < digits) fail();
    int value = 0;
    for (char c : m_text.substr(0, digits)) value = c >= '0' && c <= '9' ? 10 * value + (c - '0') : fail();
    m_text.remove_prefix(digits);
    return value >= least && value <= most ? value : fail();
  }
  double fraction() {
    if (!skip('.') && !skip(',')) return 0;
    double value = 0;
    double unit = 1;
    // At least one digit must follow the point or comma, or number() throws. For ".25" the sum is
    // 2 * 0.1 + 5 * 0.01.
    do {
      unit /= 10;
      value += number(1, 0, 9) * unit;
    } while (!m_text.empty() && m_text.front() >= '0' && m_text.front() <= '9');
    return value;
  }
  bool atEnd() const { return m_text.empty(); }
  // Declared to return int only so that it can stand in the conditional expressions above.
  [[noreturn]] static int fail() { throw std::invalid_argument("not an ISO 8601 time"); }

private:
  std::string_view m_text;
};

struct Time {
  std::int64_t seconds;  // counted from 1970, in the time's own zone
  double fraction = 0;
  bool hasZone = false;
  std::int64_t offset = 0;  // the zone's difference to UTC, positive to the east
};

Time parse(const std::string& text) {
  Reader reader(text);
  const std::chrono::year year(reader.number(4, 0, 9999));
  // The first hyphen decides the form for the rest of the date and the time: either
  // 2024-01-31T12:00:00 or 20240131T120000. Each later check fails when a separator is missing in
  // the first form or present in the second.
  const bool separators = reader.skip('-');
  const std::chrono::month month(static_cast<unsigned>(reader.number(2, 1, 12)));
  if (separators != reader.skip('-')) Reader::fail();
  const std::chrono::year_month_day date(year, month, std::chrono::day(static_cast<unsigned>(reader.number(2, 1, 31))));
  // Catches days that the month doesn't have, such as 30 February, which the range of 1 to 31 lets
  // through.
  if (!date.ok() || !(reader.skip('T') || reader.skip(' '))) Reader::fail();

  Time time{std::chrono::sys_days(date).time_since_epoch().count() * std::int64_t{86400}};
  time.seconds += reader.number(2, 0, 23) * 3600;
  if (separators != reader.skip(':')) Reader::fail();
  time.seconds += reader.number(2, 0, 59) * 60;
  if (separators != reader.skip(':')) Reader::fail();
  // Allows 60 for a leap second, which then counts as the first second of the next minute.
  time.seconds += reader.number(2, 0, 60);
  time.fraction = reader.fraction();

  const bool west = reader.skip('-');
  if (west || reader.skip('+')) {
    time.hasZone = true;
    // The minutes may be left out, and the colon is optional in both forms: +02, +0200 and +02:00
    // all give 7200. So 12:00+02:00 is 43200 - 7200 = 36000 seconds into the day, which is 10:00
    // UTC.
    time.offset = reader.number(2, 0, 23) * 3600;
    reader.skip(':');
    if (!reader.atEnd()) time.offset += reader.number(2, 0, 59) * 60;
    if (west) time.offset = -time.offset;
  } else {
    time.hasZone = reader.skip('Z');
  }
  return reader.atEnd() ? time : throw std::invalid_argument("not an ISO 8601 time: " + text);
}

double secondsOf(const std::string& text) {
  if (text == "NOW") return std::chrono::duration<double>(std::chrono::system_clock::now().time_since_epoch()).count();
  try {
    const Time time = parse(text);
    return static_cast<double>(time.seconds - time.offset) + time.fraction;
  } catch (const std::invalid_argument&) {
    // Text that can't be read counts as the start of 1970 here, while the functions that call
    // parse() directly let the exception through.
    return 0;
  }
}
}

// A time without a zone is taken as UTC, and a fraction of a second is dropped.
std::int64_t epochTimeFromUTCString(const std::string& text) {
  const Time time = parse(text);
  return time.seconds - time.offset;
}

std::string localTimeToUTCString(const std::string& text) {
  if (text.empty()) return {};
  const Time time = parse(text);
  std::time_t seconds = time.seconds - time.offset;
  std::tm parts{};
  // Without a zone, the seconds count local wall-clock time. gmtime_r only splits them into
  // fields, without any shift, and mktime then reads these fields as local time. At two hours east
  // of UTC, 12:00:00 comes out as 10:00:00Z.
  if (!time.hasZone) {
    ::gmtime_r(&seconds, &parts);
    parts.tm_isdst = -1;  // let the zone's rules decide
    seconds = ::mktime(&parts);
  }
  ::gmtime_r(&seconds, &parts);
  char result[32];
  return {result, std::strftime(result, sizeof result, "%Y-%m-%dT%H:%M:%SZ", &parts)};
}

double diffTime(const std::string& time1, const std::string& time2) { return secondsOf(time1) - secondsOf(time2); }
double absoluteDiffTime(const std::string& time1, const std::string& time2) {
  return std::fabs(diffTime(time1, time2));
}
}

void Utility::sleep(double seconds) { std::this_thread::sleep_for(std::chrono::duration<double>(seconds)); }

namespace {
struct Clocks {
  std::mutex mutex;
  std::vector<const UniqueString*> names;  // the names of all clocks that have run
};
Clocks& clocks() {
  static Clocks& clocks = *new Clocks;
  return clocks;
}
}

Clock::~Clock() {
  const std::chrono::nanoseconds elapsed = std::chrono::steady_clock::now() - m_start;
  m_name->m_clockNanoseconds.fetch_add(static_cast<std::uint64_t>(elapsed.count()), std::memory_order_relaxed);
  // fetch_add returns the count before this run, so exactly one run, the first to get here, enters
  // the name. Later runs take no lock.
  if (m_name->m_clockCount.fetch_add(1, std::memory_order_relaxed) != 0) return;
  const std::lock_guard lock(clocks().mutex);
  clocks().names.push_back(m_name);
}

std::wstring Clock::report() {
  std::vector<const UniqueString*> names;
  {
    // The list is copied so that clocks that end meanwhile don't wait for the sorting and
    // formatting.
    const std::lock_guard lock(clocks().mutex);
    names = clocks().names;
  }
  std::sort(names.begin(), names.end(), [](auto* a, auto* b) { return a->name() < b->name(); });
  std::wstring text;
  for (const UniqueString* name : names)
    text += formatText(L"%1%: %2%, %3% s\r\n", name->name(), name->m_clockCount.load(),
                       static_cast<double>(name->m_clockNanoseconds.load()) / 1e9);
  return text;
}
}
