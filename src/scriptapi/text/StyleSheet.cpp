#include "scriptapi/text/StyleSheet.h"

#include "scriptapi/text/TextFormat.h"
#include "text/RichEdit.h"
#include "vm/String.h"

#include <cstring>

bool StyleSheetObject::gcTrace(Collector* collector, uint32_t cursor)
{
    slots.trace(collector);
    collector->TraceObject(m_formats);
    return EventDispatcherObject::gcTrace(collector, cursor);
}

// Only stored values are looked at: a field is in the middle of its work.
const TextFormatData* StyleSheetObject::FindStyle(const char* name)
{
    Atom value = kNullAtom;
    String* const key = core()->internStringUTF8(name, int(std::strlen(name)));
    if (!m_formats || !m_formats->findOwnProperty(Atom::Of(key), value) || !value.isObject())
        return nullptr;
    const auto* const format = dynamic_cast<TextFormatObject*>(value.object());
    return format ? &format->data : nullptr;
}

void StyleSheetObject::refreshFields()
{
    RefreshStyledFields(*player(), this);
}

int32_t StyleSheetObject::readCSS(String* text)
{
    return text && m_css.Read(Utf8StringCopy(text).c_str()) ? m_css.Count() : -1;
}

String* StyleSheetObject::nameAt(int32_t index)
{
    return isListed(index) ? core()->newStringUTF8(m_css.NameAt(index)) : nullptr;
}

String* StyleSheetObject::valueAt(int32_t index)
{
    return isListed(index) && m_css.ValueAt(index) ? core()->newStringUTF8(m_css.ValueAt(index)) : nullptr;
}

String* StyleSheetObject::mapFonts(String* list)
{
    const CharString fonts = list ? MapFontFamilies(Utf8StringCopy(list).c_str(), false) : CharString();
    return fonts.IsEmpty() ? nullptr : core()->newStringUTF8(fonts.Text());
}

uint32_t StyleSheetObject::readColor(String* text)
{
    return text ? uint32_t(std::max(ParseCssColor(Utf8StringCopy(text).c_str()), 0)) : 0;
}
