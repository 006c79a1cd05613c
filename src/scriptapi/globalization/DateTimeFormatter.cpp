#include "scriptapi/globalization/DateTimeFormatter.h"

#include "swf/Geometry.h"
#include "vm/lib/Date.h"

static constexpr EnumName kStyles[] = { { "custom", DateTimeFormatterRecord::kCustom },
    { "long", DateTimeFormatterRecord::kLong }, { "short", DateTimeFormatterRecord::kShort },
    { "none", DateTimeFormatterRecord::kNone }, { "medium", DateTimeFormatterRecord::kMedium }, { nullptr, 0 } };

DateTimeFormatterRecord::Style DateTimeFormatterObject::styleOf(String* name, const char* parameter)
{
    toplevel()->checkNullArgument(name, parameter);
    return DateTimeFormatterRecord::Style(toplevel()->lookupEnumValue(kStyles, "DateTimeFormatterStyle", name));
}

void DateTimeFormatterObject::ctor(String* requestedName, String* dateStyle, String* timeStyle)
{
    toplevel()->checkNullArgument(requestedName, "requestedLocaleIDName");
    const DateTimeFormatterRecord::Style date = styleOf(dateStyle, "dateStyle");
    const DateTimeFormatterRecord::Style time = styleOf(timeStyle, "timeStyle");
    if (date == DateTimeFormatterRecord::kCustom || time == DateTimeFormatterRecord::kCustom)
        toplevel()->throwTypeErrorWithName(ScriptError::NullArgument, "Constructor Failed"); // there is no pattern yet
    m_status = 0;
    m_record = std::make_unique<DateTimeFormatterRecord>(date, time, Utf8StringCopy(requestedName).c_str(), m_status);
}

void DateTimeFormatterObject::setDateTimeStyles(String* dateStyle, String* timeStyle)
{
    const DateTimeFormatterRecord::Style date = styleOf(dateStyle, "dateStyle");
    const DateTimeFormatterRecord::Style time = styleOf(timeStyle, "timeStyle");
    DateTimeFormatterRecord& formatter = record();
    m_status = 0;
    formatter.SetStyles(date, time, m_status);
}

String* DateTimeFormatterObject::getDateStyle()
{
    m_status = 0;
    return toplevel()->lookupEnumName(kStyles, "getDateStyle", record().DateStyle());
}

String* DateTimeFormatterObject::getTimeStyle()
{
    m_status = 0;
    return toplevel()->lookupEnumName(kStyles, "getTimeStyle", record().TimeStyle());
}

String* DateTimeFormatterObject::getDateTimePattern()
{
    const DateTimeFormatterRecord& formatter = record();
    m_status = 0;
    return textOf(formatter.Pattern(m_status));
}

void DateTimeFormatterObject::setDateTimePattern(String* pattern)
{
    toplevel()->checkNullArgument(pattern, "pattern");
    DateTimeFormatterRecord& formatter = record();
    const Utf16StringCopy text(pattern);
    m_status = 0;
    formatter.SetPattern({ text.c_str(), size_t(text.length()) }, m_status);
}

int32_t DateTimeFormatterObject::getFirstWeekday()
{
    const DateTimeFormatterRecord& formatter = record();
    m_status = 0;
    return formatter.FirstWeekday(m_status);
}

String* DateTimeFormatterObject::formatImplementation(DateObject* date, bool isUtc)
{
    toplevel()->checkNullArgument(date, "dateTime");
    const DateTimeFormatterRecord& formatter = record();
    const auto part = [isUtc](double utc, double local) { return TruncateToInt(isUtc ? utc : local); };
    const DateTimeFormatterRecord::Time time = {
        part(date->getUTCFullYear(), date->getFullYear()),
        part(date->getUTCMonth(), date->getMonth()) + 1,
        part(date->getUTCDate(), date->getDate()),
        part(date->getUTCHours(), date->getHours()),
        part(date->getUTCMinutes(), date->getMinutes()),
        part(date->getUTCSeconds(), date->getSeconds()),
    };
    m_status = 0;
    return textOf(formatter.Format(time, m_status));
}

VMObject* DateTimeFormatterObject::_names(String* nameStyle, String* context, bool ofMonths)
{
    toplevel()->checkNullArgument(nameStyle, "nameStyle");
    toplevel()->checkNullArgument(context, "context");
    const bool isInDate = context->equalsLatin1("format");
    const bool isFull = nameStyle->equalsLatin1("full");
    const bool isLong = nameStyle->equalsLatin1("longAbbreviation");
    if ((!isInDate && !context->equalsLatin1("standalone"))
        || (!isFull && !isLong && !nameStyle->equalsLatin1("shortAbbreviation")))
        toplevel()->throwArgumentErrorNamed(ScriptError::NotAnAcceptedValue, "invalid style or context");
    const DateTimeFormatterRecord::NameList list = ofMonths ? (!isFull ? DateTimeFormatterRecord::kShortMonths
                                                           : isInDate  ? DateTimeFormatterRecord::kMonthsInDates
                                                                       : DateTimeFormatterRecord::kMonths)
        : isFull                                            ? DateTimeFormatterRecord::kWeekdays
        : isLong                                            ? DateTimeFormatterRecord::kShortWeekdays
                                                            : DateTimeFormatterRecord::kShortestWeekdays;
    const DateTimeFormatterRecord& formatter = record();
    m_status = 0;
    VMObject* const names = toplevel()->newArray(nullptr, 0);
    for (const std::u16string& name : formatter.Names(list, m_status))
        names->setPropertyByIndex(names->getLength(), Atom::Of(textOf(name)));
    return names;
}
