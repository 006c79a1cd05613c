#pragma once

class CharString;

enum class DateForm {
    fileName, // 2001-02-03-04-05-06, without a time zone
    date,     // 2001-02-03, without a time zone
    time,     // 04:05:06, without a time zone
    full,     // Sat Feb 3 04:05:06 GMT+0100 2001, in local time
};

// Milliseconds since 1970 as text.
void FormatDateTime(double time, CharString& out, DateForm form);
