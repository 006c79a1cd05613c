#include "platform/kernel/TimeZone.h"

#include "platform/kernel/SmallFile.h"
#include "platform/kernel/Text.h"

#include <algorithm>
#include <chrono>
#include <cstdlib>
#include <ctime>
#include <vector>

using namespace std::chrono;

namespace {

constexpr int kMinutesPerDay = 24 * 60;

// Reads the parts of a rule one after another; remembers that one was wrong.
class RuleReader {
public:
    explicit RuleReader(std::string_view text)
        : m_rest(text)
    {
    }

    bool Failed() const { return m_failed; }
    bool AtEnd() const { return m_rest.empty(); }
    bool Skip(char c)
    {
        if (m_rest.empty() || m_rest[0] != c)
            return false;
        m_rest.remove_prefix(1);
        return true;
    }

    // Three letters and more, or anything between '<' and '>'.
    std::string_view Name()
    {
        const bool quoted = Skip('<');
        const size_t length = quoted ? m_rest.find('>') : m_rest.find_first_of("+-,0123456789");
        const std::string_view name = m_rest.substr(0, length);
        m_failed |= name.size() < 3 || (quoted && length == m_rest.npos);
        m_rest.remove_prefix(name.size());
        if (quoted)
            Skip('>');
        return name;
    }

    int Number(int smallest, int largest)
    {
        int number = 0;
        size_t digits = 0;
        for (; digits < m_rest.size() && m_rest[digits] >= '0' && m_rest[digits] <= '9' && digits < 4; digits++)
            number = number * 10 + (m_rest[digits] - '0');
        m_rest.remove_prefix(digits);
        m_failed |= digits == 0 || number < smallest || number > largest;
        return number;
    }

    // "[-]h[:m[:s]]" in minutes.
    int Time()
    {
        const bool negative = Skip('-');
        if (!negative)
            Skip('+');
        int minutes = Number(0, 167) * 60;
        if (Skip(':'))
            minutes += Number(0, 59);
        if (Skip(':'))
            Number(0, 59);
        return negative ? -minutes : minutes;
    }

private:
    std::string_view m_rest;
    bool m_failed = false;
};

// A moment that comes back every year, on the clock that is valid before it.
struct Transition {
    int month = 0; // 0: day counts from the beginning of the year
    int week = 0;  // 5: the last one
    int weekday = 0;
    int day = 0;               // from 0
    bool skipsLeapDay = false; // day counts as if no year had a February 29
    int minute = 2 * 60;
};

Transition ReadTransition(RuleReader& reader)
{
    Transition transition;
    if (reader.Skip('M')) {
        transition.month = reader.Number(1, 12);
        reader.Skip('.');
        transition.week = reader.Number(1, 5);
        reader.Skip('.');
        transition.weekday = reader.Number(0, 6);
    } else if (reader.Skip('J')) {
        transition.day = reader.Number(1, 365) - 1;
        transition.skipsLeapDay = true;
    } else {
        transition.day = reader.Number(0, 365);
    }
    if (reader.Skip('/'))
        transition.minute = reader.Time();
    return transition;
}

// week: 1 to 5, 5 for the last one.
sys_days WeekdayOfMonth(int year, int month, int week, int weekday)
{
    const auto ofMonth = std::chrono::year(year) / month;
    if (week == 5)
        return sys_days(ofMonth / std::chrono::weekday(unsigned(weekday))[last]);
    return sys_days(ofMonth / std::chrono::weekday(unsigned(weekday))[unsigned(week)]);
}

// As one that comes back on such a weekday of the month.
SYSTEMTIME RuleOf(sys_time<minutes> time)
{
    const sys_days date = floor<days>(time);
    const year_month_day parts(date);
    const bool isLastWeek = year_month_day(date + days(7)).month() != parts.month();
    const int minute = int((time - date).count());
    SYSTEMTIME rule {};
    rule.wMonth = WORD(unsigned(parts.month()));
    rule.wDay = WORD(isLastWeek ? 5 : (unsigned(parts.day()) - 1) / 7 + 1);
    rule.wDayOfWeek = WORD(weekday(date).c_encoding());
    rule.wHour = WORD(minute / 60);
    rule.wMinute = WORD(minute % 60);
    return rule;
}

SYSTEMTIME ToRule(const Transition& transition, int year)
{
    SYSTEMTIME rule {};
    if (transition.month && transition.minute >= 0 && transition.minute < kMinutesPerDay) {
        rule.wMonth = WORD(transition.month);
        rule.wDay = WORD(transition.week);
        rule.wDayOfWeek = WORD(transition.weekday);
        rule.wHour = WORD(transition.minute / 60);
        rule.wMinute = WORD(transition.minute % 60);
        return rule;
    }
    constexpr int kFebruary29 = 31 + 28;
    const sys_days newYear = sys_days(std::chrono::year(year) / January / 1);
    const int leapDay = transition.skipsLeapDay && transition.day >= kFebruary29 && std::chrono::year(year).is_leap();
    const sys_days day = transition.month ? WeekdayOfMonth(year, transition.month, transition.week, transition.weekday)
                                          : newYear + days(transition.day + leapDay);
    // One that leaves the year, as with daylight time all year, stays at its edge.
    const sys_days nextYear = sys_days(std::chrono::year(year + 1) / January / 1);
    return RuleOf(std::clamp<sys_time<minutes>>(day + minutes(transition.minute), newYear, nextYear - minutes(1)));
}

int MinuteOfYear(const SYSTEMTIME& rule, int year)
{
    const sys_days day = WeekdayOfMonth(year, rule.wMonth, rule.wDay, rule.wDayOfWeek);
    const sys_days first = sys_days(std::chrono::year(year) / January / 1);
    return int((day - first).count()) * kMinutesPerDay + rule.wHour * 60 + rule.wMinute;
}

// The name of a zone file must not lead out of the folder of zones.
std::string CurrentZoneRule()
{
    const char* variable = getenv("TZ");
    if (!variable)
        return std::string(FindZoneRule(ReadSmallFile("/etc/localtime").value_or("")));
    std::string name = *variable == ':' ? variable + 1 : variable;
    if (name.empty())
        return "UTC0";
    TIME_ZONE_INFORMATION zone;
    if (ReadZoneRule(name, 2000, zone))
        return name;
    if (name[0] != '/' && name.find("..") == name.npos)
        name = "/usr/share/zoneinfo/" + name;
    return std::string(FindZoneRule(ReadSmallFile(name).value_or("")));
}

// ---- The changes of one year, as the zone's file lists them

struct ZoneClock {
    minutes offset; // east of Greenwich
    std::string name;
};

ZoneClock ClockAt(sys_time<minutes> time)
{
    const time_t seconds = system_clock::to_time_t(time);
    tm local;
    localtime_r(&seconds, &local);
    return { minutes(local.tm_gmtoff / 60), local.tm_zone };
}

// Moments from which on another offset holds.
std::vector<sys_time<minutes>> ChangesOf(int year)
{
    std::vector<sys_time<minutes>> changes;
    const sys_time<minutes> end = sys_days(std::chrono::year(year + 1) / January / 1);
    sys_time<minutes> from = sys_days(std::chrono::year(year) / January / 1);
    for (constexpr minutes kStep = days(7); from < end; from += kStep) {
        sys_time<minutes> before = from, after = std::min(from + kStep, end);
        const minutes offset = ClockAt(before).offset;
        if (ClockAt(after).offset == offset)
            continue;
        while (after - before > minutes(1)) {
            const sys_time<minutes> middle = before + (after - before) / 2;
            (ClockAt(middle).offset == offset ? before : after) = middle;
        }
        changes.push_back(after);
    }
    return changes;
}

bool IsTold(const TIME_ZONE_INFORMATION& zone, int year, sys_time<minutes> time)
{
    const sys_days newYear = sys_days(std::chrono::year(year) / January / 1);
    const bool isDaylight = IsDaylightTime(zone, year, int((time - newYear).count()) - zone.Bias);
    return ClockAt(time).offset == minutes(-zone.Bias - (isDaylight ? zone.DaylightBias : 0));
}

// Where summer time pauses in Ramadan, no rule tells when. Of more than two changes in a year those around now count.
void TakeListedChanges(TIME_ZONE_INFORMATION& zone, int year, sys_time<minutes> now)
{
    const std::vector<sys_time<minutes>> changes = ChangesOf(year);
    const bool isTold = std::ranges::all_of(changes,
        [&](sys_time<minutes> time) { return IsTold(zone, year, time - minutes(1)) && IsTold(zone, year, time); });
    if (isTold && IsTold(zone, year, now))
        return;
    zone = {};
    if (changes.empty()) {
        zone.Bias = -LONG(ClockAt(now).offset.count());
        return;
    }
    const size_t passed = size_t(std::ranges::upper_bound(changes, now) - changes.begin());
    const size_t last = changes.size() - 1;
    const size_t first = std::min(passed > 0 ? passed - 1 : 0, last > 0 ? last - 1 : 0);
    const ZoneClock outside = ClockAt(changes[first] - minutes(1)), inside = ClockAt(changes[first]);
    // One that changes its time for good does so until the year's end.
    const sys_time<minutes> yearsEnd = sys_days(std::chrono::year(year + 1) / January / 1) - minutes(1);
    const SYSTEMTIME beginRule = RuleOf(changes[first] + outside.offset);
    const SYSTEMTIME endRule = RuleOf(first < last ? changes[first + 1] + inside.offset : yearsEnd);
    const bool isSummer = inside.offset > outside.offset;
    const ZoneClock& standard = isSummer ? outside : inside;
    const ZoneClock& daylight = isSummer ? inside : outside;
    zone.Bias = -LONG(standard.offset.count());
    zone.DaylightBias = LONG((standard.offset - daylight.offset).count());
    zone.DaylightDate = isSummer ? beginRule : endRule;
    zone.StandardDate = isSummer ? endRule : beginRule;
    CopyOut(ToUtf16(standard.name), zone.StandardName, 32);
    CopyOut(ToUtf16(daylight.name), zone.DaylightName, 32);
}

} // namespace

std::string_view FindZoneRule(std::string_view file)
{
    if (!file.starts_with("TZif") || file.size() < 2 || file.back() != '\n')
        return {};
    file.remove_suffix(1);
    const size_t start = file.rfind('\n');
    return start == file.npos ? std::string_view() : file.substr(start + 1);
}

bool ReadZoneRule(std::string_view rule, int year, TIME_ZONE_INFORMATION& zone)
{
    zone = {};
    RuleReader reader(rule);
    const std::string_view standardName = reader.Name();
    const int standard = reader.Time(); // minutes west of Greenwich
    zone.Bias = standard;
    CopyOut(ToUtf16(standardName), zone.StandardName, 32);
    CopyOut(ToUtf16(standardName), zone.DaylightName, 32);
    if (reader.Failed() || reader.AtEnd())
        return !reader.Failed();

    const std::string_view daylightName = reader.Name();
    int daylight = standard - 60;
    if (!reader.Skip(',')) {
        daylight = reader.Time();
        if (!reader.Skip(','))
            return false;
    }
    const Transition begin = ReadTransition(reader);
    if (!reader.Skip(','))
        return false;
    const Transition end = ReadTransition(reader);
    if (reader.Failed() || !reader.AtEnd())
        return false;

    CopyOut(ToUtf16(daylightName), zone.DaylightName, 32);
    zone.DaylightDate = ToRule(begin, year);
    zone.StandardDate = ToRule(end, year);
    zone.DaylightBias = daylight - standard;
    if (zone.DaylightBias > 0) {
        // A zone that calls its winter time the exception: Windows has it the other way round.
        zone.Bias = daylight;
        zone.DaylightBias = -zone.DaylightBias;
        std::swap(zone.StandardDate, zone.DaylightDate);
        std::swap(zone.StandardName, zone.DaylightName);
    }
    return true;
}

bool IsDaylightTime(const TIME_ZONE_INFORMATION& zone, int year, int standardMinute)
{
    if (zone.DaylightDate.wMonth == 0)
        return false;
    const int begin = MinuteOfYear(zone.DaylightDate, year);
    const int end = MinuteOfYear(zone.StandardDate, year) + zone.DaylightBias; // in standard time, too
    return begin < end ? standardMinute >= begin && standardMinute < end
                       : standardMinute >= begin || standardMinute < end;
}

DWORD DescribeZone(time_t now, TIME_ZONE_INFORMATION& zone)
{
    tm utc;
    gmtime_r(&now, &utc);
    tzset();
    if (!ReadZoneRule(CurrentZoneRule(), utc.tm_year + 1900, zone))
        zone = {};
    TakeListedChanges(zone, utc.tm_year + 1900, floor<minutes>(system_clock::from_time_t(now)));
    if (zone.DaylightDate.wMonth == 0)
        return TIME_ZONE_ID_UNKNOWN;
    const time_t local = now - zone.Bias * 60;
    gmtime_r(&local, &utc);
    const int minute = (utc.tm_yday * 24 + utc.tm_hour) * 60 + utc.tm_min;
    return IsDaylightTime(zone, utc.tm_year + 1900, minute) ? TIME_ZONE_ID_DAYLIGHT : TIME_ZONE_ID_STANDARD;
}

DWORD WINAPI GetTimeZoneInformation(LPTIME_ZONE_INFORMATION information)
{
    return DescribeZone(time(nullptr), *information);
}
