#include "vm/DateValue.h"

#include "vm/VmPlatform.h"

#include <cmath>
#include <ctime>
#include <gtest/gtest.h>
#include <random>
#include <string>

static std::string TextOf(double time, DateValue::Format format)
{
    char16_t buffer[DateValue::kMaxTextLength];
    int length;
    EXPECT_TRUE(DateValue(time).format(buffer, format, length));
    return { buffer, buffer + length };
}

// Against the C library, which knows the same calendar.
TEST(DateValue, CalendarOfTheLastAndNextFiveThousandYears)
{
    std::mt19937_64 random(1);
    for (int i = 0; i < 200000; i++) {
        const int64_t seconds = int64_t(random() % 315576000000) - 157788000000;
        const double time = double(seconds) * 1000;
        tm expected;
        const time_t clock = seconds;
        gmtime_r(&clock, &expected);
        const DateValue date(time);
        ASSERT_EQ(date.getComponent(DateValue::kYear), expected.tm_year + 1900) << seconds;
        ASSERT_EQ(date.getComponent(DateValue::kMonth), expected.tm_mon);
        ASSERT_EQ(date.getComponent(DateValue::kDate), expected.tm_mday);
        ASSERT_EQ(date.getComponent(DateValue::kWeekDay), expected.tm_wday);
        ASSERT_EQ(date.getComponent(DateValue::kHours), expected.tm_hour);
        ASSERT_EQ(date.getComponent(DateValue::kMinutes), expected.tm_min);
        ASSERT_EQ(date.getComponent(DateValue::kSeconds), expected.tm_sec);
        const double day = DateValue::makeDay(expected.tm_year + 1900, expected.tm_mon, expected.tm_mday);
        ASSERT_EQ(
            DateValue::makeDate(day, DateValue::makeTime(expected.tm_hour, expected.tm_min, expected.tm_sec, 0)), time);
    }
}

TEST(DateValue, MonthsAndYearsOverflow)
{
    EXPECT_EQ(DateValue::makeDay(2000, 13, 1), DateValue::makeDay(2001, 1, 1));
    EXPECT_EQ(DateValue::makeDay(2000, -1, 1), DateValue::makeDay(1999, 11, 1));
    DateValue date;
    date.setFromComponents(99, 0, 1, 0, 0, 0, 0, true);
    EXPECT_EQ(date.getComponent(DateValue::kYear), 1999);
    date.setFromComponents(1e300, 0, 1, 0, 0, 0, 0, false);
    EXPECT_TRUE(std::isnan(date.time()));
    date.setDateComponents(NAN, 3, 1, true);
    EXPECT_TRUE(std::isnan(date.time()));
    date.setDateComponents(1970, NAN, NAN, true);
    EXPECT_EQ(date.time(), 0);
    date.setTimeComponents(NAN, NAN, NAN, NAN, false);
    EXPECT_EQ(date.time(), 0);
    EXPECT_TRUE(std::isnan(TimeClip(8.64e15 + 1)));
}

TEST(DateValue, Texts)
{
    using enum DateValue::Format;
    EXPECT_EQ(TextOf(0, Utc), "Thu Jan 1 00:00:00 1970 UTC");
    EXPECT_EQ(TextOf(NAN, Time), "Invalid Date");
    DateValue noon;
    noon.setFromComponents(2024, 1, 29, 12, 5, 9, 0, false);
    EXPECT_EQ(TextOf(noon.time(), LocaleDateTime), "Thu Feb 29 2024 12:05:09 PM");
    EXPECT_EQ(TextOf(noon.time() - 12 * 3600000, LocaleTime), "12:05:09 AM");
    EXPECT_EQ(TextOf(noon.time(), Date), "Thu Feb 29 2024");
    EXPECT_EQ(TextOf(noon.time(), DateTime).substr(0, 28),
        "Thu Feb 29 12:05:09 GMT" + TextOf(noon.time(), Time).substr(12, 5));
}

TEST(VmPlatform, RulesOfSummerTime)
{
    const SYSTEMTIME lastSundayOfMarch { 0, 3, 0, 5, 2, 0, 0, 0 };
    const SYSTEMTIME lastSundayOfOctober { 0, 10, 0, 5, 3, 0, 0, 0 };
    const SYSTEMTIME secondSundayOfMarch { 0, 3, 0, 2, 2, 0, 0, 0 };
    const SYSTEMTIME fixed { 2007, 4, 0, 1, 2, 0, 0, 0 };
    const auto date = [](double year, double month, double day, double hour) {
        return DateValue::makeDate(DateValue::makeDay(year, month, day), hour * 3600000);
    };
    EXPECT_EQ(dstTransitionTime(lastSundayOfMarch, 2024), date(2024, 2, 31, 2)); // the fifth
    EXPECT_EQ(dstTransitionTime(lastSundayOfMarch, 2023), date(2023, 2, 26, 2)); // the fourth
    EXPECT_EQ(dstTransitionTime(lastSundayOfOctober, 2024), date(2024, 9, 27, 3));
    EXPECT_EQ(dstTransitionTime(secondSundayOfMarch, 2024), date(2024, 2, 10, 2));
    EXPECT_EQ(dstTransitionTime(fixed, 2010), date(2010, 3, 1, 2));
}

TEST(VmPlatform, SummerTime)
{
    TIME_ZONE_INFORMATION berlin {};
    berlin.Bias = -60;
    berlin.StandardDate = { 0, 10, 0, 5, 3, 0, 0, 0 };
    berlin.DaylightBias = -60;
    berlin.DaylightDate = { 0, 3, 0, 5, 2, 0, 0, 0 };
    TIME_ZONE_INFORMATION sydney {};
    sydney.Bias = -600;
    sydney.StandardDate = { 0, 4, 0, 1, 3, 0, 0, 0 };
    sydney.DaylightBias = -60;
    sydney.DaylightDate = { 0, 10, 0, 1, 2, 0, 0, 0 };
    TIME_ZONE_INFORMATION halfAnHour = sydney;
    halfAnHour.DaylightBias = -30;
    const auto utc = [](double month, double day, double hour, double minute) {
        return DateValue::makeDate(DateValue::makeDay(2024, month, day), DateValue::makeTime(hour, minute, 0, 0));
    };
    const struct {
        const char* what;
        const TIME_ZONE_INFORMATION& zone;
        double time;
        double hours;
    } cases[] = {
        { "a minute before it begins", berlin, utc(2, 31, 0, 59), 0 },
        { "as it begins", berlin, utc(2, 31, 1, 0), 1 },
        { "a minute before it ends", berlin, utc(9, 27, 0, 59), 1 },
        { "as it ends", berlin, utc(9, 27, 1, 0), 0 },
        { "January in the south", sydney, utc(0, 1, 0, 0), 1 },
        { "July in the south", sydney, utc(6, 1, 0, 0), 0 },
        { "as it ends in the south", sydney, utc(3, 6, 16, 0), 0 },
        { "by less than an hour", halfAnHour, utc(0, 1, 0, 0), 0 },
        { "none", TIME_ZONE_INFORMATION {}, utc(6, 1, 0, 0), 0 },
        { "farther away than any date", berlin, 9e15, 0 },
        { "no date", berlin, NAN, 0 },
    };
    for (const auto& c : cases)
        EXPECT_EQ(daylightSavingTA(c.zone, c.time), c.hours * 3600000) << c.what;
}
