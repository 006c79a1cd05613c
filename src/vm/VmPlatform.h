#pragma once

#include <cstdarg>
#include <cstddef>
#include <windows.h>

// What the script machine asks of the system. Times are milliseconds since 1970, UTC
// unless a line says otherwise.

double VmGetTime();
double VmLocalTZA();                    // of the local zone's standard time, east positive
double VmDaylightSavingTA(double time); // what summer time adds: 3600000 or 0
double daylightSavingTA(const TIME_ZONE_INFORMATION& zone, double time); // the same for any zone
// Read at most once a minute; any thread.
void VmGetTimeZoneInfo(TIME_ZONE_INFORMATION& zone);

uint32_t VmTickCount(); // milliseconds
uint64_t VmPerformanceCounter();
uint64_t VmPerformanceFrequency();

void* VmAlloc(size_t bytes); // memory of the process, null when there is none
void VmFree(void* block);
uint32_t VmGetPageSize();

int VmSnprintf(char* buffer, size_t size, const char* format, va_list arguments); // always terminated
void VmDebugLog(const char* text); // to the debugger, and to the routine or standard output
void VmSetLogRoutine(void (*routine)(const char* text));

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
