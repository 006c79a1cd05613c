#include "libraries/tolvanhook/CaptionButton.h"

#include "libraries/tolvanhook/CaptionTexts.h"

#include "windows.h"

#include <algorithm>
#include <string_view>

namespace {

constexpr int kHeight = 18;
constexpr int kLeastHeight = 10;
constexpr int kMargin = 2; // to the system's buttons
constexpr int kLabelLeft = 4;

HFONT CaptionFont()
{
    static const HFONT s_font = [] {
        const bool isAsian = HasAsianTexts(GetUserDefaultUILanguage());
        const std::u16string_view face = isAsian ? u"_sans" : u"Verdana";
        LOGFONTW font {};
        font.lfHeight = isAsian ? -11 : -9;
        font.lfWeight = FW_BOLD;
        font.lfCharSet = DEFAULT_CHARSET;
        std::copy_n(face.data(), face.size(), font.lfFaceName);
        return CreateFontIndirectW(&font);
    }();
    return s_font;
}

// As wide as the longer label needs it.
int ButtonWidth()
{
    static const int s_width = [] {
        const CaptionTexts& texts = TextsOf(GetUserDefaultUILanguage());
        const HDC dc = CreateCompatibleDC(nullptr);
        SelectObject(dc, CaptionFont());
        int width = 0;
        for (const char16_t* label : { texts.stop, texts.start }) {
            RECT text = {};
            DrawTextW(dc, label, -1, &text, DT_SINGLELINE | DT_CALCRECT | DT_NOPREFIX);
            width = std::max(width, int(text.right));
        }
        DeleteDC(dc);
        return width + kLabelLeft + kCaptionArrowWidth;
    }();
    return s_width;
}

int GetCaptionButtonsWidth(DWORD style, DWORD extendedStyle)
{
    const int size = GetSystemMetrics(SM_CXSIZE);
    const int width = 2 + (style & WS_SYSMENU ? size : 0);
    if (style & (WS_MINIMIZEBOX | WS_MAXIMIZEBOX))
        return width + 2 * size - 2;
    return width + (extendedStyle & WS_EX_CONTEXTHELP ? size : 0);
}

uint32_t Mix(COLORREF from, COLORREF to, int part, int whole)
{
    const auto mix = [=](int a, int b) { return a + (b - a) * part / whole; };
    return RGB(
        mix(GetRValue(from), GetRValue(to)), mix(GetGValue(from), GetGValue(to)), mix(GetBValue(from), GetBValue(to)));
}

void Fill(HDC dc, const RECT& rect, COLORREF colour)
{
    const HBRUSH brush = CreateSolidBrush(colour);
    FillRect(dc, &rect, brush);
    DeleteObject(brush);
}

} // namespace

bool GetCaptionButtonRect(HWND window, RECT& button)
{
    WINDOWINFO facts {};
    facts.cbSize = sizeof facts;
    if (!GetWindowInfo(window, &facts))
        return false;
    const int caption = facts.rcClient.top - facts.rcWindow.top;
    const int frame = facts.rcClient.left - facts.rcWindow.left;
    const int height = std::min(kHeight, caption - 2);
    const int right = facts.rcWindow.right - facts.rcWindow.left - frame
        - GetCaptionButtonsWidth(facts.dwStyle, facts.dwExStyle) - kMargin;
    const int top = (caption - height) / 2;
    button = { right - ButtonWidth(), top, right, top + height };
    return height >= kLeastHeight && button.left > frame + GetSystemMetrics(SM_CXSIZE);
}

void DrawCaptionButton(HWND window, const RECT& button, bool isShared)
{
    const COLORREF light = isShared ? RGB(214, 84, 66) : RGB(58, 140, 92);
    const COLORREF dark = isShared ? RGB(160, 38, 28) : RGB(24, 88, 52);
    const HDC dc = GetWindowDC(window);
    for (int y = button.top; y < button.bottom; y++)
        Fill(dc, { button.left, y, button.right, y + 1 },
            Mix(light, dark, int(y - button.top), int(button.bottom - button.top)));
    const int arrow = button.right - kCaptionArrowWidth;
    Fill(dc, { arrow, button.top + 3, arrow + 1, button.bottom - 3 }, light);

    const CaptionTexts& texts = TextsOf(GetUserDefaultUILanguage());
    RECT label = { button.left + kLabelLeft, button.top, arrow, button.bottom };
    SelectObject(dc, CaptionFont());
    SetBkMode(dc, TRANSPARENT);
    SetTextColor(dc, RGB(255, 255, 255));
    DrawTextW(dc, isShared ? texts.stop : texts.start, -1, &label,
        DT_END_ELLIPSIS | DT_NOPREFIX | DT_SINGLELINE | DT_VCENTER);
    for (int i = 0; i < 4; i++) { // an arrow downwards
        const int middle = arrow + kCaptionArrowWidth / 2;
        const int top = int(button.top + button.bottom) / 2 - 2 + i;
        Fill(dc, { middle - 3 + i, top, middle + 4 - i, top + 1 }, RGB(255, 255, 255));
    }
    ReleaseDC(window, dc);
}
