#pragma once

#include <string_view>

// Milliseconds since 1970-01-01 UTC, by the calendar of ECMAScript. NaN is an invalid
// date. Months count from 0, weekdays from Sunday.
class DateValue {
public:
    enum Component {
        kYear,
        kMonth,
        kDate,
        kWeekDay,
        kHours,
        kMinutes,
        kSeconds,
        kMilliseconds,
        kLocal = 8,           // added to the above
        kTimezoneOffset = 16, // minutes, west positive
        kTime,
    };
    enum class Format {
        DateTime,       // Thu Jan 1 01:00:00 GMT+0100 1970
        Date,           // Thu Jan 1 1970
        Time,           // 01:00:00 GMT+0100
        LocaleDateTime, // Thu Jan 1 1970 01:00:00 AM
        LocaleDate,
        LocaleTime,
        Utc, // Thu Jan 1 00:00:00 1970 UTC
    };
    static constexpr int kMaxTextLength = 64;

    DateValue() = default;
    explicit DateValue(double time)
        : m_time(time)
    {
    }

    void setNow();
    void setFromComponents(
        double year, double month, double date, double hours, double minutes, double seconds, double ms, bool isUtc);
    void setTime(double time);
    // NaN keeps a component.
    void setTimeComponents(double hours, double minutes, double seconds, double ms, bool isUtc);
    void setDateComponents(double year, double month, double date, bool isUtc);

    double time() const { return m_time; }
    double getComponent(int component) const; // 0 for an unknown one
    // Writes the text and a 0 behind it. False for an unknown format.
    bool format(char16_t (&buffer)[kMaxTextLength], Format format, int& length) const;

    // --- The calendar

    static double day(double time);
    static int daysInYear(int year);
    static double dayFromYear(double year);
    static double yearFromTime(double time);
    static int monthFromTime(double time);
    static int dateFromTime(double time);
    static int weekDay(double time);
    static int hourFromTime(double time);
    static int minFromTime(double time);
    static int secFromTime(double time);
    static int msFromTime(double time);
    static double localFromUtc(double time);
    static double utcFromLocal(double time);
    static double timezoneOffsetMinutes(double time);
    static double dayFromMonth(double year, double month);
    static double makeTime(double hours, double minutes, double seconds, double ms);
    static double makeDay(double year, double month, double date);
    static double makeDate(double day, double time);

private:
    double m_time = 0;
};

double TimeClip(double time); // whole milliseconds, NaN beyond 100 million days
