#include "platform/desktop/Controls.h"
#include "platform/desktop/IconDrawing.h"

namespace {

constexpr DWORD kKind = 0x1f;

struct StaticState : ControlState {
    HICON icon = nullptr;
};

void Paint(HWND window)
{
    PAINTSTRUCT paint;
    const HDC dc = BeginControl(window, paint, WM_CTLCOLORSTATIC);
    const StaticState* state = StateOf<StaticState>(window);
    const DWORD style = StyleOf(window);
    RECT area;
    GetClientRect(window, &area);
    if ((style & kKind) == SS_ICON) {
        if (state && state->icon)
            PaintIcon(dc, 0, 0, state->icon);
    } else {
        UINT format = style & SS_NOPREFIX ? DT_NOPREFIX : 0;
        const DWORD kind = style & kKind;
        format |= kind == SS_CENTER ? DT_CENTER : kind == SS_RIGHT ? DT_RIGHT : DT_LEFT;
        if (style & SS_CENTERIMAGE)
            format |= DT_SINGLELINE | DT_VCENTER;
        else if (kind <= SS_RIGHT)
            format |= DT_WORDBREAK;
        DrawTextW(dc, WindowText(window).c_str(), -1, &area, format | DT_EXPANDTABS);
    }
    EndPaint(window, &paint);
}

} // namespace

LRESULT CALLBACK StaticProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    StaticState* state = StateOf<StaticState>(window);
    switch (message) {
    case WM_NCCREATE:
        SetState(window, std::make_unique<StaticState>());
        return DefWindowProcW(window, message, wParam, lParam);
    case WM_PAINT:
        Paint(window);
        return 0;
    case WM_GETDLGCODE:
        return DLGC_STATIC;
    case STM_GETICON:
        return state ? reinterpret_cast<LRESULT>(state->icon) : 0;
    case STM_SETICON: {
        const HICON old = state ? std::exchange(state->icon, reinterpret_cast<HICON>(wParam)) : nullptr;
        InvalidateRect(window, nullptr, TRUE);
        return reinterpret_cast<LRESULT>(old);
    }
    case WM_LBUTTONDOWN:
        if (StyleOf(window) & SS_NOTIFY)
            NotifyParent(window, 0);
        return 0;
    default:
        return ControlDefault(window, message, wParam, lParam);
    }
}
