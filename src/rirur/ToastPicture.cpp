#include "rirur/ToastPicture.h"

#include "rirur/ProcessApi.h"
#include "runtime/OsFacts.h"
#include "scriptapi/display/ToastHooks.h"

#include "LetterSize.h"
#include "windows.h"

#include <algorithm>
#include <iterator>
#include <string_view>

namespace {

constexpr COLORREF kFrame = RGB(119, 119, 119);

// Places and sizes for letters of the usual size. All grow with them.
constexpr int kWidth = 160, kHeight = 90;
constexpr RECT kTitle = { 1, 1, kWidth - 1, 17 };
constexpr RECT kClose = { 142, 3, 153, 15 };
constexpr RECT kFirstButton = { 3, 66, 80, 86 };
constexpr RECT kOnlyButton = { 3, 66, 108, 86 };
constexpr RECT kSecondButton = { 81, 66, 158, 86 };

RECT Grown(const RECT& place)
{
    return { WithLetters(int(place.left)), WithLetters(int(place.top)), WithLetters(int(place.right)),
        WithLetters(int(place.bottom)) };
}

bool HasFirst(const Toast& toast)
{
    return !toast.isTimed && !toast.firstButton.IsEmpty();
}

bool HasSecond(const Toast& toast)
{
    return !toast.isTimed && !toast.secondButton.IsEmpty();
}

// Paints from the corner of one toast.
class Painter {
public:
    Painter(HDC dc, POINT corner)
        : m_dc(dc)
        , m_corner(corner)
    {
        SetBkMode(dc, TRANSPARENT);
    }

    void Fill(RECT place, COLORREF colour) const
    {
        OffsetRect(&place, int(m_corner.x), int(m_corner.y));
        const HBRUSH brush = CreateSolidBrush(colour);
        FillRect(m_dc, &place, brush);
        DeleteObject(brush);
    }
    void Frame(const RECT& place, COLORREF colour) const
    {
        Fill({ place.left, place.top, place.right, place.top + 1 }, colour);
        Fill({ place.left, place.bottom - 1, place.right, place.bottom }, colour);
        Fill({ place.left, place.top, place.left + 1, place.bottom }, colour);
        Fill({ place.right - 1, place.top, place.right, place.bottom }, colour);
    }

    // Small letters of East Asian scripts can't be read.
    void Text(const CharString& text, RECT place, COLORREF colour, int height, LONG weight, UINT format) const
    {
        constexpr std::string_view kDense[] = { "ko", "ja", "zh", "zh-CN", "zh-TW" };
        const bool isDense = std::ranges::find(kDense, GetPlayerUILanguage()) != std::end(kDense);
        const std::u16string_view face = isDense ? u"_sans" : u"Verdana";
        LOGFONTW font {};
        font.lfHeight = WithLetters(isDense ? -11 : height);
        font.lfWeight = weight;
        font.lfUnderline = (format & DT_CENTER) != 0;
        font.lfCharSet = DEFAULT_CHARSET;
        font.lfQuality = ANTIALIASED_QUALITY;
        face.copy(font.lfFaceName, face.size());
        const HFONT made = CreateFontIndirectW(&font);
        const HGDIOBJ before = SelectObject(m_dc, made);
        OffsetRect(&place, int(m_corner.x), int(m_corner.y));
        SetTextColor(m_dc, colour);
        constexpr size_t kMostSeen = 1000;
        const std::u16string letters = ToUtf16Text(text.Text()).substr(0, kMostSeen);
        DrawTextW(m_dc, letters.c_str(), int(letters.size()), &place, format | DT_NOPREFIX);
        SelectObject(m_dc, before);
        DeleteObject(made);
    }

private:
    const HDC m_dc;
    const POINT m_corner;
};

void PaintBody(const Painter& painter, int height, COLORREF colour)
{
    constexpr int kInset[] = { 4, 2, 1, 1 }; // of the lowest rows
    constexpr int kRows = int(std::size(kInset));
    const int width = ToastWidth();
    painter.Fill({ 0, 0, width, height }, kFrame);
    painter.Fill({ 1, 1, width - 1, height - kRows - 1 }, colour);
    for (int i = 0; i < kRows; i++)
        painter.Fill({ 1 + kInset[i], height - 2 - i, width - 1 - kInset[i], height - 1 - i }, colour);
}

void PaintTitle(const Painter& painter, const Toast& toast, const ToastTheme& theme, const ToastLook& look)
{
    const uint32_t own = toast.titleBarColour;
    const COLORREF bar = look.theme ? theme.titleBar : RGB(BYTE(own >> 16), BYTE(own >> 8), BYTE(own));
    painter.Fill({ 1, 1, ToastWidth() - 1, WithLetters(int(kTitle.bottom)) }, bar); // within the frame
    painter.Text(toast.title, Grown({ look.hasMore ? 18 : 6, 2, kClose.left - 2, kTitle.bottom }), theme.titleText, -9,
        FW_BOLD, DT_WORD_ELLIPSIS | DT_SINGLELINE | DT_VCENTER);
    if (look.hasMore) { // two sheets, one behind the other
        painter.Fill(Grown({ 6, 3, 14, 10 }), theme.titleText);
        painter.Fill(Grown({ 3, 6, 12, 14 }), bar);
        painter.Fill(Grown({ 4, 7, 11, 13 }), theme.titleText);
    }
    const POINT cross = { WithLetters(int(kClose.left) + 2), WithLetters(int(kClose.top) + 2) };
    const int size = WithLetters(7), stroke = WithLetters(2);
    for (int i = 0; i < size; i++) {
        for (const int x : { i, size - 1 - i }) {
            const int left = int(cross.x) + x, top = int(cross.y) + i;
            painter.Fill({ left, top, left + stroke, top + 1 }, theme.titleText);
        }
    }
}

void PaintButton(const Painter& painter, const RECT& place, const CharString& label, const ToastTheme& theme)
{
    painter.Fill(place, theme.buttonBorder);
    painter.Fill({ place.left + 1, place.top + 1, place.right - 1, place.bottom - 1 }, theme.buttonFace);
    painter.Text(
        label, place, theme.buttonText, -10, FW_BOLD, DT_CENTER | DT_VCENTER | DT_SINGLELINE | DT_END_ELLIPSIS);
}

} // namespace

int ToastWidth()
{
    return WithLetters(kWidth);
}

int ToastHeight()
{
    return WithLetters(kHeight);
}

RECT ToastPlace(const Toast& toast, ToastPart part)
{
    switch (part) {
    case ToastPart::title:
        return Grown(kTitle);
    case ToastPart::message:
        return Grown({ 8, 20, 152, HasFirst(toast) || HasSecond(toast) ? 65 : 80 });
    case ToastPart::firstButton:
        return !HasFirst(toast) ? RECT() : Grown(HasSecond(toast) ? kFirstButton : kOnlyButton);
    case ToastPart::secondButton:
        return HasSecond(toast) ? Grown(kSecondButton) : RECT();
    case ToastPart::closeBox:
        return Grown(kClose);
    case ToastPart::none:
        break;
    }
    return {};
}

ToastPart ToastPartAt(const Toast& toast, POINT point)
{
    using enum ToastPart;
    for (const ToastPart part : { closeBox, title, firstButton, secondButton, message }) {
        const RECT place = ToastPlace(toast, part);
        if (PtInRect(&place, point))
            return part;
    }
    return none;
}

void PaintToast(HDC dc, POINT corner, int height, const Toast& toast, const ToastLook& look)
{
    const ToastTheme theme = look.theme ? *look.theme : ToastTheme();
    const Painter painter(dc, corner);
    PaintBody(painter, height, theme.background);
    PaintTitle(painter, toast, theme, look);
    painter.Text(toast.message, ToastPlace(toast, ToastPart::message),
        look.isMessageHot ? theme.messageHoverText : theme.messageText, -10, FW_NORMAL,
        DT_END_ELLIPSIS | DT_EDITCONTROL | DT_WORDBREAK);
    if (HasFirst(toast))
        PaintButton(painter, ToastPlace(toast, ToastPart::firstButton), toast.firstButton, theme);
    if (HasSecond(toast))
        PaintButton(painter, ToastPlace(toast, ToastPart::secondButton), toast.secondButton, theme);
    RECT focus = ToastPlace(toast, look.focus);
    if (IsRectEmpty(&focus))
        return;
    const bool isOnBar = look.focus == ToastPart::closeBox;
    InflateRect(&focus, isOnBar ? 1 : -1, isOnBar ? 1 : -1); // a button's border gets thicker
    painter.Frame(focus, isOnBar ? theme.titleText : theme.buttonBorder);
}
