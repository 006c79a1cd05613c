#pragma once

// The system's time as scripts count it: milliseconds since 1970, UTC.

struct FILETIME;
struct SYSTEMTIME;

double GetUtcTimeMs();
double FileTimeToMs(const FILETIME& time);
double SystemTimeToMs(const SYSTEMTIME& time);
