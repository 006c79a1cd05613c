#include "platform/desktop/Controls.h"
#include "platform/desktop/Dialogs.h"
#include "platform/desktop/Keys.h"

#include <algorithm>
#include <cmath>

namespace {

constexpr DWORD kKind = 0x0f;

struct ButtonState : ControlState {
    bool isChecked = false;
    bool isPressed = false;
};

DWORD KindOf(HWND window)
{
    return StyleOf(window) & kKind;
}

bool IsRadio(DWORD kind)
{
    return kind == BS_RADIOBUTTON || kind == BS_AUTORADIOBUTTON;
}

bool HasBox(DWORD kind)
{
    return IsRadio(kind) || kind == BS_CHECKBOX || kind == BS_AUTOCHECKBOX;
}

void SetPressed(HWND window, bool isPressed)
{
    ButtonState* state = StateOf<ButtonState>(window);
    if (!state || state->isPressed == isPressed)
        return;
    state->isPressed = isPressed;
    InvalidateRect(window, nullptr, TRUE);
}

void SetChecked(HWND window, bool isChecked)
{
    if (ButtonState* state = StateOf<ButtonState>(window))
        state->isChecked = isChecked;
    InvalidateRect(window, nullptr, TRUE);
}

// One of a group is checked, and Tab leads to that one.
void ChooseRadio(HWND window)
{
    WindowHandles group;
    CollectGroup(window, group);
    for (int i = 0; i < group.count; i++) {
        const HWND each = group[i];
        if (!StateOf<ButtonState>(each) || KindOf(each) != BS_AUTORADIOBUTTON)
            continue;
        const DWORD style = StyleOf(each) & ~WS_TABSTOP;
        SetWindowLongPtrW(each, GWL_STYLE, LONG_PTR(each == window ? style | WS_TABSTOP : style));
        SetChecked(each, each == window);
    }
}

void Click(HWND window)
{
    const ButtonState* state = StateOf<ButtonState>(window);
    if (!state)
        return;
    if (KindOf(window) == BS_AUTOCHECKBOX)
        SetChecked(window, !state->isChecked);
    else if (KindOf(window) == BS_AUTORADIOBUTTON)
        ChooseRadio(window);
    NotifyParent(window, BN_CLICKED);
}

void PaintGroupBox(HDC dc, RECT area, const std::u16string& text)
{
    RECT label = { area.left + 8, area.top, area.right - 8, area.bottom };
    DrawTextW(dc, text.c_str(), -1, &label, DT_SINGLELINE | DT_CALCRECT);
    area.top += (label.bottom - label.top) / 2;
    DrawBorder(dc, area, COLOR_BTNSHADOW);
    if (text.empty())
        return;
    const RECT gap = { label.left - 3, label.top, label.right + 3, label.bottom };
    FillRect(dc, &gap, reinterpret_cast<HBRUSH>(uintptr_t(COLOR_BTNFACE + 1)));
    DrawTextW(dc, text.c_str(), -1, &label, DT_SINGLELINE);
}

int LineHeight(HDC dc)
{
    RECT line = {};
    DrawTextW(dc, u"X", 1, &line, DT_SINGLELINE | DT_CALCRECT);
    return int(line.bottom);
}

// How far in a circle begins in one of its rows.
int InsetOf(int row, int size)
{
    const double radius = size / 2.0, away = radius - row - 0.5;
    return int(std::lround(radius - std::sqrt(radius * radius - away * away)));
}

void PaintRound(HDC dc, const RECT& place, int colour)
{
    const int size = int(place.right - place.left);
    for (int y = 0; y < size; y++) {
        const int inset = InsetOf(y, size);
        const RECT row = { place.left + inset, place.top + y, place.right - inset, place.top + y + 1 };
        FillRect(dc, &row, reinterpret_cast<HBRUSH>(uintptr_t(colour + 1)));
    }
}

void PaintRadio(HDC dc, RECT box, bool isChecked, int colour)
{
    const int size = int(box.right - box.left), line = std::max(size / 13, 1);
    PaintRound(dc, box, COLOR_WINDOWFRAME);
    InflateRect(&box, -line, -line);
    PaintRound(dc, box, colour);
    InflateRect(&box, -size / 4, -size / 4);
    if (isChecked)
        PaintRound(dc, box, COLOR_WINDOWTEXT);
}

void PaintBox(HDC dc, const RECT& area, const ButtonState& state, bool isRadio, bool isAtTop)
{
    const int size = BoxSize(LineHeight(dc));
    const int top = isAtTop ? int(area.top) + 1 : int(area.top + area.bottom - size) / 2;
    (isRadio ? PaintRadio : PaintCheckBox)(dc, { area.left, top, area.left + size, top + size }, state.isChecked,
        state.isPressed ? COLOR_BTNFACE : COLOR_WINDOW);
}

void PaintDots(HDC dc, const RECT& frame)
{
    const HBRUSH dots = reinterpret_cast<HBRUSH>(uintptr_t(COLOR_BTNTEXT + 1));
    for (LONG y = frame.top; y < frame.bottom; y++) {
        const bool isEdge = y == frame.top || y == frame.bottom - 1;
        for (LONG x = frame.left; x < frame.right; x += isEdge ? 1 : std::max<LONG>(frame.right - frame.left - 1, 1)) {
            const RECT dot = { x, y, x + 1, y + 1 };
            if ((x + y) % 2 == 0)
                FillRect(dc, &dot, dots);
        }
    }
}

// Around the text: a solid frame as wide as the control would look like a field to type in.
void PaintFocus(HDC dc, const RECT& area, const std::u16string& text, UINT format)
{
    RECT label = area;
    DrawTextW(dc, text.c_str(), -1, &label, (format & ~DT_VCENTER) | DT_CALCRECT);
    if (format & DT_VCENTER)
        OffsetRect(&label, 0, int(area.bottom - label.bottom) / 2);
    label.bottom = std::min(label.bottom, area.bottom);
    InflateRect(&label, 2, 1);
    PaintDots(dc, label);
}

// What has no room is left out, rather than cut in the middle of its letters.
void PlaceLines(HDC dc, RECT& area, const std::u16string& text, bool isAtTop)
{
    const int line = LineHeight(dc);
    const LONG room = area.bottom;
    if (line > 0 && area.bottom - area.top > line)
        area.bottom -= (area.bottom - area.top) % line;
    RECT needed = area;
    DrawTextW(dc, text.c_str(), -1, &needed, DT_WORDBREAK | DT_CALCRECT);
    if (!isAtTop)
        OffsetRect(&area, 0, int(room - std::min(needed.bottom, area.bottom)) / 2);
}

// One button of a dialog looks as if Enter pressed it: the one that has the focus, else the default one.
bool IsForEnter(HWND button)
{
    constexpr LRESULT kPushButton = DLGC_DEFPUSHBUTTON | DLGC_UNDEFPUSHBUTTON;
    const HWND focus = GetFocus();
    return focus == button
        || (KindOf(button) == BS_DEFPUSHBUTTON
            && !(focus && GetAncestor(focus, GA_ROOT) == GetAncestor(button, GA_ROOT)
                && SendMessageW(focus, WM_GETDLGCODE, 0, 0) & kPushButton));
}

void RepaintDefaultButton(HWND sibling)
{
    for (HWND each = GetWindow(sibling, GW_HWNDFIRST); each; each = GetWindow(each, GW_HWNDNEXT)) {
        if (StateOf<ButtonState>(each) && KindOf(each) == BS_DEFPUSHBUTTON)
            InvalidateRect(each, nullptr, TRUE);
    }
}

void PaintPushButton(HDC dc, RECT area, const std::u16string& text, bool isPressed, bool isDefault, bool hasFocus)
{
    DrawBorder(dc, area, isDefault ? COLOR_HIGHLIGHT : COLOR_BTNSHADOW);
    InflateRect(&area, -1, -1);
    if (isPressed) {
        FillRect(dc, &area, reinterpret_cast<HBRUSH>(uintptr_t(COLOR_BTNSHADOW + 1)));
        OffsetRect(&area, 1, 1);
    } else {
        DrawBorder(dc, area, isDefault ? COLOR_HIGHLIGHT : COLOR_BTNHIGHLIGHT);
    }
    DrawTextW(dc, text.c_str(), -1, &area, DT_CENTER | DT_VCENTER | DT_SINGLELINE);
    InflateRect(&area, -2, -2);
    if (hasFocus)
        PaintDots(dc, area);
}

void Paint(HWND window)
{
    PAINTSTRUCT paint;
    const DWORD kind = KindOf(window);
    const HDC dc
        = BeginControl(window, paint, HasBox(kind) || kind == BS_GROUPBOX ? WM_CTLCOLORSTATIC : WM_CTLCOLORBTN);
    if (const ButtonState* state = StateOf<ButtonState>(window)) {
        const std::u16string text = WindowText(window);
        const bool hasFocus = GetFocus() == window;
        RECT area;
        GetClientRect(window, &area);
        if (kind == BS_GROUPBOX) {
            PaintGroupBox(dc, area, text);
        } else if (HasBox(kind)) {
            PaintBox(dc, area, *state, IsRadio(kind), StyleOf(window) & BS_TOP);
            area.left += BoxSize(LineHeight(dc)) + 4;
            const UINT format = StyleOf(window) & BS_MULTILINE ? DT_WORDBREAK : DT_VCENTER | DT_SINGLELINE;
            if (format == DT_WORDBREAK)
                PlaceLines(dc, area, text, StyleOf(window) & BS_TOP);
            DrawTextW(dc, text.c_str(), -1, &area, format);
            if (hasFocus)
                PaintFocus(dc, area, text, format);
        } else {
            PaintPushButton(dc, area, text, state->isPressed, IsForEnter(window), hasFocus);
        }
    }
    EndPaint(window, &paint);
}

LRESULT DialogCode(DWORD kind)
{
    if (kind == BS_GROUPBOX)
        return DLGC_STATIC;
    if (IsRadio(kind))
        return DLGC_BUTTON | DLGC_RADIOBUTTON;
    if (HasBox(kind))
        return DLGC_BUTTON;
    return DLGC_BUTTON | (kind == BS_DEFPUSHBUTTON ? DLGC_DEFPUSHBUTTON : DLGC_UNDEFPUSHBUTTON);
}

void Release(HWND window, bool clicks)
{
    const ButtonState* state = StateOf<ButtonState>(window);
    const bool wasPressed = state && state->isPressed;
    SetPressed(window, false);
    if (wasPressed && clicks)
        Click(window);
}

} // namespace

LRESULT CALLBACK ButtonProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    RECT area;
    switch (message) {
    case WM_NCCREATE:
        SetState(window, std::make_unique<ButtonState>());
        return DefWindowProcW(window, message, wParam, lParam);
    case WM_PAINT:
        Paint(window);
        return 0;
    case WM_GETDLGCODE:
        return DialogCode(KindOf(window));

    case WM_LBUTTONDOWN:
    case WM_LBUTTONDBLCLK:
        if (KindOf(window) == BS_GROUPBOX)
            return 0;
        SetCapture(window);
        SetFocus(window);
        SetPressed(window, true);
        return 0;
    case WM_LBUTTONUP: {
        GetClientRect(window, &area);
        const ButtonState* state = StateOf<ButtonState>(window);
        const bool clicks = state && state->isPressed && PtInRect(&area, PointOf(lParam));
        ReleaseCapture(); // which lets go of the button
        if (clicks)
            Click(window);
        return 0;
    }
    case WM_CAPTURECHANGED:
        SetPressed(window, false);
        return 0;
    case WM_KEYDOWN:
        if (wParam == VK_SPACE && !(lParam & kWasDown))
            SetPressed(window, true);
        return 0;
    case WM_KEYUP:
        if (wParam == VK_SPACE)
            Release(window, true);
        return 0;
    case WM_KILLFOCUS:
        SetPressed(window, false);
        [[fallthrough]];
    case WM_SETFOCUS:
        RepaintDefaultButton(window);
        return ControlDefault(window, message, wParam, lParam);

    case BM_CLICK:
        Click(window);
        return 0;
    case BM_GETCHECK: {
        const ButtonState* state = StateOf<ButtonState>(window);
        return LRESULT(state && state->isChecked ? BST_CHECKED : BST_UNCHECKED);
    }
    case BM_SETCHECK:
        if (wParam == BST_CHECKED && KindOf(window) == BS_AUTORADIOBUTTON)
            ChooseRadio(window);
        else
            SetChecked(window, wParam == BST_CHECKED);
        return 0;
    case BM_SETSTYLE:
        SetWindowLongPtrW(window, GWL_STYLE, LONG_PTR((StyleOf(window) & ~kKind) | (wParam & kKind)));
        InvalidateRect(window, nullptr, TRUE);
        return 0;
    default:
        return ControlDefault(window, message, wParam, lParam);
    }
}
