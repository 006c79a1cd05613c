#include "host/GdiTextMeasure.h"

#include "memory/ZyrelFileString.h"
#include "runtime/PlayerTrace.h"
#include "runtime/WideText.h"

#include <cstring>

GdiTextMeasure::GdiTextMeasure(HWND window)
    : m_window(window)
    , m_dc(GetDC(window))
    , m_oldFont(SelectObject(m_dc, GetStockObject(DEFAULT_GUI_FONT)))
{
}

GdiTextMeasure::~GdiTextMeasure()
{
    SelectObject(m_dc, m_oldFont);
    ReleaseDC(m_window, m_dc);
}

int GdiTextMeasure::TextWidth(const char* text) const
{
    const WideText wide(ZyrelFileString(text).GetUTF16());
    SIZE size = {};
    if (wide.IsEmpty())
        return 0;
    if (GetTextExtentPoint32W(m_dc, wide.Text(), wide.Length(), &size))
        return int(size.cx);
    TraceAssert();
    return 1;
}

CharString GdiTextMeasure::Shorten(const char* text, char separator, int width) const
{
    constexpr char kLeftOut[] = "...";
    const char* first = strchr(text, separator);
    if (!first || TextWidth(text) <= width)
        return CharString(text);
    CharString shorter;
    // The beginning stays as long as anything behind it does.
    for (const char* rest = first; (rest = strchr(rest + 1, separator));) {
        shorter.Assign(text, int(first + 1 - text));
        shorter.Append(kLeftOut);
        shorter.Append(rest);
        if (TextWidth(shorter.Text()) <= width)
            return shorter;
    }
    shorter = kLeftOut;
    shorter.Append(strrchr(text, separator));
    return shorter;
}
