#pragma once

#include "vm/ClassClosure.h"
#include "vm/DateValue.h"

class DateObject final : public VMObject {
public:
    DateObject(ScriptVTable* vtable, VMObject* prototype); // the current time
    DateObject(ScriptVTable* vtable, VMObject* prototype, DateValue value);

    const DateValue& value() const { return m_value; }

    // --- Natives

    double _get(int32_t component) { return m_value.getComponent(component); } // of DateValue's
    String* _toString(int32_t format); // of DateValue::Format; null for an unknown one
    double _setTime(double time);

    // From the named component on, as many as are given; the rest stays.
    double _setFullYear(const Atom* parts, int count) { return setParts(kYearPart, false, parts, count); }
    double _setMonth(const Atom* parts, int count) { return setParts(kMonthPart, false, parts, count); }
    double _setDate(const Atom* parts, int count) { return setParts(kDatePart, false, parts, count); }
    double _setHours(const Atom* parts, int count) { return setParts(kHoursPart, false, parts, count); }
    double _setMinutes(const Atom* parts, int count) { return setParts(kMinutesPart, false, parts, count); }
    double _setSeconds(const Atom* parts, int count) { return setParts(kSecondsPart, false, parts, count); }
    double _setMilliseconds(const Atom* parts, int count) { return setParts(kMillisecondsPart, false, parts, count); }
    double _setUTCFullYear(const Atom* parts, int count) { return setParts(kYearPart, true, parts, count); }
    double _setUTCMonth(const Atom* parts, int count) { return setParts(kMonthPart, true, parts, count); }
    double _setUTCDate(const Atom* parts, int count) { return setParts(kDatePart, true, parts, count); }
    double _setUTCHours(const Atom* parts, int count) { return setParts(kHoursPart, true, parts, count); }
    double _setUTCMinutes(const Atom* parts, int count) { return setParts(kMinutesPart, true, parts, count); }
    double _setUTCSeconds(const Atom* parts, int count) { return setParts(kSecondsPart, true, parts, count); }
    double _setUTCMilliseconds(const Atom* parts, int count) { return setParts(kMillisecondsPart, true, parts, count); }

    double valueOf() { return m_value.time(); }
    double getTime() { return m_value.time(); }
    double getTimezoneOffset() { return m_value.getComponent(DateValue::kTimezoneOffset); }
    double getFullYear() { return local(DateValue::kYear); }
    double getMonth() { return local(DateValue::kMonth); }
    double getDate() { return local(DateValue::kDate); }
    double getDay() { return local(DateValue::kWeekDay); }
    double getHours() { return local(DateValue::kHours); }
    double getMinutes() { return local(DateValue::kMinutes); }
    double getSeconds() { return local(DateValue::kSeconds); }
    double getMilliseconds() { return local(DateValue::kMilliseconds); }
    double getUTCFullYear() { return m_value.getComponent(DateValue::kYear); }
    double getUTCMonth() { return m_value.getComponent(DateValue::kMonth); }
    double getUTCDate() { return m_value.getComponent(DateValue::kDate); }
    double getUTCDay() { return m_value.getComponent(DateValue::kWeekDay); }
    double getUTCHours() { return m_value.getComponent(DateValue::kHours); }
    double getUTCMinutes() { return m_value.getComponent(DateValue::kMinutes); }
    double getUTCSeconds() { return m_value.getComponent(DateValue::kSeconds); }
    double getUTCMilliseconds() { return m_value.getComponent(DateValue::kMilliseconds); }

private:
    enum Part { kYearPart, kMonthPart, kDatePart, kHoursPart, kMinutesPart, kSecondsPart, kMillisecondsPart, kParts };

    double local(int component) const { return m_value.getComponent(component + DateValue::kLocal); }
    double setParts(Part first, bool isUtc, const Atom* parts, int count);

    DateValue m_value;
};

class DateClass final : public ClassClosure {
public:
    explicit DateClass(ScriptVTable* classVTable);

    Atom call(int argc, Atom* argv) override; // the current time as text
    Atom construct(int argc, Atom* argv) override;

    double parse(Atom text);
    double UTC(Atom year, Atom month, Atom date, Atom hours, Atom minutes, Atom seconds, Atom milliseconds,
        const Atom* ignored, int ignoredCount);

private:
    DateObject* newDate(DateValue value);
};
