#pragma once

#include <windows.h>

// What the script machine asks of the system. Times are milliseconds since 1970, UTC
// unless a line says otherwise.

double VmGetTime();
double VmLocalTZA();                    // of the local zone's standard time, east positive
double VmDaylightSavingTA(double time); // what summer time adds: 3600000 or 0
double daylightSavingTA(const TIME_ZONE_INFORMATION& zone, double time); // the same for any zone
// Read at most once a minute; any thread.
void VmGetTimeZoneInfo(TIME_ZONE_INFORMATION& zone);

double fileTimeToMs(uint64_t intervals); // of 100 ns since 1601
double systemTimeToMs(const SYSTEMTIME& time);
// The local time at which a rule of a zone takes effect in a year.
double dstTransitionTime(const SYSTEMTIME& rule, double year);

// The same under the names that the player knows.
inline double GetLocalTimeZoneOffsetMs()
{
    return VmLocalTZA();
}
inline double GetDaylightSavingOffsetMs(double time)
{
    return VmDaylightSavingTA(time);
}
