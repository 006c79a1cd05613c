// Date (SlvmOneClass::kDate).

#include "slvm1/DateNatives.h"
#include "player/script/ScriptObject.h"
#include "player/script/ScriptValues.h"

#include "memory/Numbers.h"
#include "runtime/SystemTime.h"
#include "slvm1/NativeArguments.h"
#include "slvm1/NativeClasses.h"
#include "vm/DateValue.h"

#include <algorithm>
#include <cmath>

void FormatDateTime(double time, CharString& out, DateForm form)
{
    using Calendar = DateValue;
    const double shown = form == DateForm::full ? Calendar::localFromUtc(time) : time;
    if (IsNaN(time) || IsNaN(Calendar::yearFromTime(shown))) {
        out = "Invalid Date";
        return;
    }
    const int year = int(Calendar::yearFromTime(shown));
    const int month = Calendar::monthFromTime(shown);
    const int date = Calendar::dateFromTime(shown);
    const int hours = Calendar::hourFromTime(shown);
    const int minutes = Calendar::minFromTime(shown);
    const int seconds = Calendar::secFromTime(shown);
    switch (form) {
    case DateForm::fileName:
        out.Format("%d-%2-%2-%2-%2-%2", year, month + 1, date, hours, minutes, seconds);
        break;
    case DateForm::date:
        out.Format("%d-%2-%2", year, month + 1, date);
        break;
    case DateForm::time:
        out.Format("%2:%2:%2", hours, minutes, seconds);
        break;
    case DateForm::full: {
        const int offset = int((shown - time) / 60000);
        const int distance = std::abs(offset);
        out.Format("%3 %3 %d %2:%2:%2 GMT%c%2%2 %d", "SunMonTueWedThuFriSat", Calendar::weekDay(shown),
            "JanFebMarAprMayJunJulAugSepOctNovDec", month, date, hours, minutes, seconds, offset >= 0 ? '+' : '-',
            distance / 60, distance % 60, year);
        break;
    }
    }
}

namespace {

using Calendar = DateValue;

enum Method : int {
    kGetFullYear,
    kGetYear,
    kGetMonth,
    kGetDate,
    kGetDay,
    kGetHours,
    kGetMinutes,
    kGetSeconds,
    kGetMilliseconds,
    kSetFullYear,
    kSetMonth,
    kSetDate,
    kSetHours,
    kSetMinutes,
    kSetSeconds,
    kSetMilliseconds,
    kGetTime,
    kSetTime,
    kGetTimezoneOffset,
    kToString,
    kSetYear,
    kUtc = 128, // added to the first 16
    kConstructor = 256,
    kUTC = 257,
};

constexpr double kMsPerDay = 86400000;

// Half a millisecond before the hour counts as the hour.
double HourFromTime(double time)
{
    const double hour = std::fmod(std::floor((time + 0.5) / 3600000), 24);
    return hour < 0 ? hour + 24 : hour;
}

// The arguments of a call, up to the first undefined one.
struct Parts {
    explicit Parts(const NativeCallRecord* call)
    {
        for (; count < 7 && count < call->argumentCount && !call->arguments[count].IsUndefined(); count++)
            values[count] = call->player->values.ToNumber(call->arguments[count]);
    }
    double Or(int index, double otherwise) const { return index < count ? values[index] : otherwise; }

    double values[7] = { 0, 0, 1, 0, 0, 0, 0 };
    int count = 0;
};

double TimeFromParts(const Parts& parts)
{
    const double* p = parts.values;
    const double year = p[0] < 100 ? p[0] + 1900 : p[0];
    return Calendar::makeDate(Calendar::makeDay(year, p[1], p[2]), Calendar::makeTime(p[3], p[4], p[5], p[6]));
}

// Content below SWF 8 knows the time of days before 1970 as a negative number.
double TimeWithinDay(double time, int version)
{
    const double rest = std::fmod(time, kMsPerDay);
    return rest < 0 && version >= 8 ? rest + kMsPerDay : rest;
}

double GetPart(int method, double time)
{
    switch (method) {
    case kGetFullYear:
        return Calendar::yearFromTime(time);
    case kGetYear:
        return Calendar::yearFromTime(time) - 1900;
    case kGetMonth:
        return Calendar::monthFromTime(time);
    case kGetDate:
        return Calendar::dateFromTime(time);
    case kGetDay:
        return Calendar::weekDay(time);
    case kGetHours:
        return HourFromTime(time);
    case kGetMinutes:
        return Calendar::minFromTime(time);
    case kGetSeconds:
        return Calendar::secFromTime(time);
    case kGetMilliseconds:
    default:
        return Calendar::msFromTime(time);
    }
}

int DaysInMonth(double year, int month)
{
    return int(
        Calendar::dayFromMonth(month == 11 ? year + 1 : year, (month + 1) % 12) - Calendar::dayFromMonth(year, month));
}

double SetMonth(const Parts& parts, double time, int version)
{
    const double year = Calendar::yearFromTime(time);
    const double given = parts.Or(0, GetNaN());
    const double month = IsNaN(given) ? 0 : given;
    double date = parts.Or(1, Calendar::dateFromTime(time));
    // The 31st stays in a month of 30 days.
    if (parts.count < 2 && version >= 7 && month >= 0 && month < 12)
        date = std::min<double>(date, DaysInMonth(year, int(month)));
    return Calendar::makeDate(Calendar::makeDay(year, month, date), TimeWithinDay(time, version));
}

double SetPart(int method, const Parts& parts, double time, int version)
{
    const double first = parts.Or(0, GetNaN());
    const double day = Calendar::day(time);
    const double hours = HourFromTime(time);
    const double minutes = Calendar::minFromTime(time);
    const double seconds = Calendar::secFromTime(time);
    const double ms = Calendar::msFromTime(time);
    switch (method) {
    case kSetFullYear: {
        const double month = parts.Or(1, Calendar::monthFromTime(time));
        const double date = parts.Or(2, Calendar::dateFromTime(time));
        return Calendar::makeDate(Calendar::makeDay(first, month, date), TimeWithinDay(time, version));
    }
    case kSetMonth:
        return SetMonth(parts, time, version);
    case kSetDate:
        return Calendar::makeDate(Calendar::makeDay(Calendar::yearFromTime(time), Calendar::monthFromTime(time), first),
            TimeWithinDay(time, version));
    case kSetHours:
        return Calendar::makeDate(
            day, Calendar::makeTime(first, parts.Or(1, minutes), parts.Or(2, seconds), parts.Or(3, ms)));
    case kSetMinutes:
        return Calendar::makeDate(day, Calendar::makeTime(hours, first, parts.Or(1, seconds), parts.Or(2, ms)));
    case kSetSeconds:
        return Calendar::makeDate(day, Calendar::makeTime(hours, minutes, first, parts.Or(1, ms)));
    default:
        return Calendar::makeDate(day, Calendar::makeTime(hours, minutes, seconds, first));
    }
}

void Construct(NativeCallRecord* call, const Parts& parts)
{
    double time = parts.values[0];
    if (parts.count == 0)
        time = VersionOfCall(call) >= 8 ? std::floor(GetUtcTimeMs() + 0.5) : GetUtcTimeMs();
    else if (parts.count > 1)
        time = Calendar::utcFromLocal(TimeFromParts(parts));
    if (ScriptObject* object = call->player->values.ToObject(call->thisValue))
        HoldNumber(object, ScriptObject::kDate, time);
}

} // namespace

void DateDispatchProc(NativeCallRecord* call)
{
    CorePlayer& player = *call->player;
    const int version = VersionOfCall(call);
    const auto answerText = [&](double time) {
        CharString text;
        FormatDateTime(time, text, DateForm::full);
        call->result = player.values.MakeStringForVersion(text.Text(), version);
    };
    if (call->method == kConstructor && !call->constructing) {
        answerText(GetUtcTimeMs());
        return;
    }
    Parts parts(call);
    if (call->method == kUTC) {
        if (parts.count >= 2)
            call->result = player.values.MakeNumberValue(TimeFromParts(parts));
        return;
    }
    if (call->method == kConstructor) {
        Construct(call, parts);
        return;
    }
    const ScriptObject* object = ThisOfKind(call, ScriptObject::kDate);
    if (!object)
        return;
    double& time = *object->NativeDataAs<double>();
    const bool isUtc = call->method >= kUtc;
    int method = isUtc ? call->method - kUtc : call->method;
    if (method < 0 || method > (isUtc ? int(kSetMilliseconds) : int(kSetYear)))
        return;
    double result = time;
    switch (method) {
    case kGetTime:
        break;
    case kSetTime:
        result = time = TimeClip(parts.Or(0, GetNaN()));
        break;
    case kGetTimezoneOffset:
        result = Calendar::timezoneOffsetMinutes(time);
        break;
    case kToString:
        answerText(time);
        return;
    default: {
        if (method == kSetYear) {
            method = kSetFullYear;
            if (parts.count > 0 && parts.values[0] >= 0 && parts.values[0] <= 99)
                parts.values[0] += 1900;
        }
        const double shown = isUtc ? time : Calendar::localFromUtc(time);
        const bool isDate = !IsNaN(Calendar::yearFromTime(shown));
        if (method < kSetFullYear) {
            result = isDate ? GetPart(method, shown) : GetNaN();
            break;
        }
        const double changed = isDate ? SetPart(method, parts, shown, version) : GetNaN();
        result = time = TimeClip(isUtc ? changed : Calendar::utcFromLocal(changed));
    }
    }
    call->result = player.values.MakeNumberValue(result);
}
