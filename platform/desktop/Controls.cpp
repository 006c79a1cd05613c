#include "platform/desktop/Controls.h"

#include <algorithm>
#include <cmath>

HDC MeasuringContext(HWND window)
{
    const ControlState* state = StateOf<ControlState>(window);
    const HFONT font = state ? state->font : nullptr;
    const HDC dc = GetDC(window);
    SelectObject(dc, font ? font : GetStockObject(DEFAULT_GUI_FONT));
    return dc;
}

HDC BeginControl(HWND window, PAINTSTRUCT& paint, UINT colourMessage)
{
    const HDC dc = BeginPaint(window, &paint);
    const ControlState* state = StateOf<ControlState>(window);
    SelectObject(dc, state && state->font ? state->font : GetStockObject(DEFAULT_GUI_FONT));
    const LRESULT brush = SendMessageW(
        GetParent(window), colourMessage, reinterpret_cast<WPARAM>(dc), reinterpret_cast<LPARAM>(window));
    RECT area;
    GetClientRect(window, &area);
    const int usual
        = colourMessage == WM_CTLCOLOREDIT || colourMessage == WM_CTLCOLORLISTBOX ? COLOR_WINDOW : COLOR_BTNFACE;
    FillRect(dc, &area, reinterpret_cast<HBRUSH>(brush ? brush : LRESULT(usual + 1)));
    SetBkMode(dc, TRANSPARENT);
    if (StyleOf(window) & WS_DISABLED)
        SetTextColor(dc, RGB(109, 109, 109));
    return dc;
}

void DrawBorder(HDC dc, RECT rect, int colour)
{
    const HBRUSH brush = reinterpret_cast<HBRUSH>(uintptr_t(colour + 1));
    const RECT sides[] = { { rect.left, rect.top, rect.right, rect.top + 1 },
        { rect.left, rect.bottom - 1, rect.right, rect.bottom }, { rect.left, rect.top, rect.left + 1, rect.bottom },
        { rect.right - 1, rect.top, rect.right, rect.bottom } };
    for (const RECT& side : sides)
        FillRect(dc, &side, brush);
}

int BoxSize(int lineHeight)
{
    return std::max(13, lineHeight * 4 / 5);
}

void PaintCheckBox(HDC dc, RECT box, bool isChecked, int colour)
{
    const double unit = (box.right - box.left) / 13.0;
    RECT inside = box;
    InflateRect(&inside, -int(unit), -int(unit));
    FillRect(dc, &box, reinterpret_cast<HBRUSH>(uintptr_t(COLOR_WINDOWFRAME + 1)));
    FillRect(dc, &inside, reinterpret_cast<HBRUSH>(uintptr_t(colour + 1)));
    for (int x = 0; isChecked && x < int(7 * unit); x++) {
        const LONG left = box.left + LONG(3 * unit) + x;
        const LONG top = box.top + LONG(7 * unit - std::abs(x - 2 * unit)); // down two steps, then up
        const RECT column = { left, top, left + 1, top + LONG(3 * unit) };
        FillRect(dc, &column, reinterpret_cast<HBRUSH>(uintptr_t(COLOR_WINDOWTEXT + 1)));
    }
}

void NotifyParent(HWND control, WORD code)
{
    const WORD id = WORD(GetWindowLongPtrW(control, GWLP_ID));
    SendMessageW(GetParent(control), WM_COMMAND, WPARAM(DWORD(MAKELONG(id, code))), reinterpret_cast<LPARAM>(control));
}

std::u16string WindowText(HWND window)
{
    DesktopAccess desktop;
    const DesktopWindow* found = desktop->Known(window);
    return found ? found->title : std::u16string();
}

LRESULT ControlDefault(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    ControlState* state = StateOf<ControlState>(window);
    switch (message) {
    case WM_SETFONT:
        if (state)
            state->font = reinterpret_cast<HFONT>(wParam);
        InvalidateRect(window, nullptr, TRUE);
        return 0;
    case WM_GETFONT:
        return state ? reinterpret_cast<LRESULT>(state->font) : 0;
    case WM_SETTEXT:
    case WM_ENABLE:
    case WM_SETFOCUS:
    case WM_KILLFOCUS: {
        const LRESULT result = DefWindowProcW(window, message, wParam, lParam);
        InvalidateRect(window, nullptr, TRUE);
        return result;
    }
    case WM_ERASEBKGND: // painting fills it
        return TRUE;
    default:
        return DefWindowProcW(window, message, wParam, lParam);
    }
}
