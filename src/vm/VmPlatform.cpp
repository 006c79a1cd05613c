#include "vm/VmPlatform.h"

#include "memory/MemoryHooks.h"
#include "vm/DateValue.h"

#include <cmath>

// --- Time

double fileTimeToMs(uint64_t intervals)
{
    constexpr int64_t kFrom1601To1970 = 116444736000000000;
    return double(int64_t(intervals) - kFrom1601To1970) * 0.0001;
}

double systemTimeToMs(const SYSTEMTIME& time)
{
    FILETIME fileTime {};
    SystemTimeToFileTime(&time, &fileTime);
    return fileTimeToMs(uint64_t(fileTime.dwHighDateTime) << 32 | fileTime.dwLowDateTime);
}

double VmGetTime()
{
    SYSTEMTIME now;
    GetSystemTime(&now);
    return systemTimeToMs(now);
}

void VmGetTimeZoneInfo(TIME_ZONE_INFORMATION& zone)
{
    static SpinLockWord lock;
    static TIME_ZONE_INFORMATION cached;
    static SYSTEMTIME stamp; // when it was read

    lock.Lock();
    SYSTEMTIME now;
    GetSystemTime(&now);
    if (now.wMinute != stamp.wMinute || now.wHour != stamp.wHour || now.wDay != stamp.wDay || now.wMonth != stamp.wMonth
        || now.wYear != stamp.wYear) {
        GetTimeZoneInformation(&cached);
        stamp = now;
    }
    zone = cached;
    lock.Unlock();
}

double VmLocalTZA()
{
    TIME_ZONE_INFORMATION zone;
    VmGetTimeZoneInfo(zone);
    return -double(zone.Bias) * 60000;
}

double dstTransitionTime(const SYSTEMTIME& rule, double year)
{
    constexpr double kDay = 86400000;
    const double time = DateValue::makeTime(rule.wHour, rule.wMinute, rule.wSecond, rule.wMilliseconds);
    if (rule.wYear)
        return DateValue::makeDate(DateValue::makeDay(year, rule.wMonth - 1, rule.wDay), time);

    // The day tells which of the month's such weekdays it is; 5 is the last.
    double result = DateValue::makeDate(DateValue::makeDay(year, rule.wMonth - 1, 1), time);
    const int ahead = (rule.wDayOfWeek - int(DateValue::weekDay(result)) + 7) % 7;
    result += (ahead + 7 * (rule.wDay - 1)) * kDay;
    const double nextMonth = DateValue::makeDate(DateValue::makeDay(year, rule.wMonth, 1), 0);
    while (result >= nextMonth)
        result -= 7 * kDay;
    return result;
}

double VmDaylightSavingTA(double time)
{
    TIME_ZONE_INFORMATION zone;
    VmGetTimeZoneInfo(zone);
    return daylightSavingTA(zone, time);
}

double daylightSavingTA(const TIME_ZONE_INFORMATION& zone, double time)
{
    constexpr double kHour = 3600000;
    if (zone.DaylightBias != -60 || zone.DaylightDate.wMonth == 0)
        return 0;
    const double year = DateValue::yearFromTime(time);
    if (std::isnan(year)) // too far away for any rule
        return 0;
    const double start = dstTransitionTime(zone.DaylightDate, year);
    const double end = dstTransitionTime(zone.StandardDate, year) - kHour;
    const double local = time - double(zone.Bias) * 60000;
    const bool isSummer = start < end ? local >= start && local < end : local >= start || local < end;
    return isSummer ? kHour : 0;
}
