#include "scriptapi/globalization/Collator.h"

void CollatorObject::ctor(String* requestedName, String* mode)
{
    toplevel()->checkNullArgument(requestedName, "requestedLocaleIDName");
    toplevel()->checkNullArgument(mode, "initialMode");
    const bool isMatching = mode->equalsLatin1("matching");
    if (!isMatching && !mode->equalsLatin1("sorting"))
        toplevel()->throwArgumentErrorNamed(ScriptError::WrongArgument, "initialMode");
    m_status = 0;
    m_record = std::make_unique<CollatorRecord>(Utf8StringCopy(requestedName).c_str(), m_status);
    m_record->SetAll(isMatching);
}

void CollatorObject::set(int option, bool on)
{
    CollatorRecord& collator = record();
    m_status = 0;
    collator.Set(option, on, m_status);
}

int32_t CollatorObject::compare(String* a, String* b)
{
    toplevel()->checkNullArgument(a, "string1");
    toplevel()->checkNullArgument(b, "string2");
    const CollatorRecord& collator = record();
    const Utf16StringCopy first(a), second(b);
    m_status = 0;
    return collator.Compare(
        { first.c_str(), size_t(first.length()) }, { second.c_str(), size_t(second.length()) }, m_status);
}

void StringToolsObject::ctor(String* requestedName)
{
    toplevel()->checkNullArgument(requestedName, "requestedLocaleIDName");
    m_status = 0;
    m_record = std::make_unique<CollatorRecord>(Utf8StringCopy(requestedName).c_str(), m_status);
}

String* StringToolsObject::changeCase(String* text, bool toUpper)
{
    toplevel()->checkNullArgument(text, "s");
    const LocaleIdRecord& locale = record().locales.Actual();
    const Utf16StringCopy source(text);
    m_status = 0;
    return textOf(ChangeCase(locale, { source.c_str(), size_t(source.length()) }, toUpper, m_status));
}
