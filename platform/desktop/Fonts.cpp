#include "platform/desktop/Fonts.h"

#include <algorithm>
#include <string_view>

LOGFONTW DefaultGuiFont()
{
    constexpr std::u16string_view kFace = u"Sans";
    LOGFONTW font {};
    font.lfHeight = -12;
    font.lfWeight = FW_NORMAL;
    font.lfCharSet = DEFAULT_CHARSET;
    font.lfQuality = ANTIALIASED_QUALITY;
    font.lfPitchAndFamily = VARIABLE_PITCH | FF_SWISS;
    std::ranges::copy(kFace, font.lfFaceName);
    return font;
}

HFONT WINAPI CreateFontIndirectW(const LOGFONTW* font)
{
    return static_cast<HFONT>(AddHandle(new FontObject(*font)));
}
