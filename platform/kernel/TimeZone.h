#pragma once

#include "winbase.h"

#include <ctime>
#include <string_view>

// The rule at the end of a zone's file, such as "CET-1CEST,M3.5.0,M10.5.0/3".
// Empty when the file is none or has no rule.
std::string_view FindZoneRule(std::string_view file);

// Fills in what the rule says. Transitions that no weekday of a month describes
// are given as they fall in that year. False for a text that is no rule.
bool ReadZoneRule(std::string_view rule, int year, TIME_ZONE_INFORMATION& zone);

// What GetTimeZoneInformation answers at that time. In years whose changes the zone's file lists, those hold.
DWORD DescribeZone(time_t now, TIME_ZONE_INFORMATION& zone);

// Whether daylight time holds at a local standard time of the year, counted in
// minutes since its beginning.
bool IsDaylightTime(const TIME_ZONE_INFORMATION& zone, int year, int standardMinute);
