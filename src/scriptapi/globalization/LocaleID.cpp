#include "scriptapi/globalization/LocaleID.h"

void LocaleIDObject::ctor(String* name)
{
    toplevel()->checkNullArgument(name, "name");
    m_locale = LocaleIdRecord(Utf8StringCopy(name).view());
}

String* LocaleIDObject::tell(std::string_view part, int status)
{
    m_status = status;
    return core()->newStringUTF8(part.data(), int(part.size()));
}

String* LocaleIDObject::getRegion()
{
    int status = 0;
    const std::string_view region = m_locale.Region(status);
    return tell(region, status);
}

String* LocaleIDObject::getScript()
{
    int status = 0;
    const std::string_view script = m_locale.Script(status);
    return tell(script, status);
}

Atom LocaleIDObject::getKeysAndValues()
{
    m_status = 0;
    VMObject* const values = toplevel()->newPlainObject();
    for (const LocaleIdRecord::Keyword& keyword : m_locale.Keywords()) {
        String* const key = core()->internStringUTF8(keyword.key.data(), int(keyword.key.size()));
        int status = m_status;
        const std::string_view value = m_locale.Value(keyword.key, status);
        toplevel()->setPublicProperty(values, key, Atom::Of(tell(value, status)));
    }
    return Atom::Of(values);
}

bool LocaleIDObject::isRightToLeft()
{
    m_status = 0;
    return m_locale.TextDirection() == LocaleIdRecord::kRightToLeft;
}
