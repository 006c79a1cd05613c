#include "platform/desktop/Controls.h"
#include "platform/desktop/Display.h"
#include "platform/desktop/Fonts.h"
#include "platform/desktop/Icons.h"
#include "platform/desktop/ImageLists.h"
#include "shellapi.h"

#include <algorithm>

// An icon in the tray is a small window of ours. A tray that comes takes it in; until then
// it stands where trays usually are.

namespace {

// With usual letters
constexpr int kIconSize = 24;
constexpr int kEdge = 8;     // from the edge of the work area, and between icons
constexpr int kCorner = 168; // where programs show their toasts
constexpr int kBalloonWidth = 280;
constexpr UINT_PTR kBalloonTimer = 1;
constexpr UINT kDockingMs = 400; // by then the icon is in its place

struct TrayIconState : ControlState {
    HWND target = nullptr;
    UINT id = 0;
    UINT message = 0;
    std::shared_ptr<const IconPicture> picture;
    HWND balloon = nullptr;
};

struct TrayBalloonState : ControlState {
    std::u16string title;
    std::u16string text;
    HWND icon = nullptr;
    UINT timeoutMs = 0;
};

struct TrayIcons {
    std::mutex lock;
    std::vector<HWND> windows;
};

TrayIcons& Icons()
{
    static TrayIcons* icons = new TrayIcons;
    return *icons;
}

HWND FindTrayIcon(HWND target, UINT id)
{
    std::lock_guard hold(Icons().lock);
    for (const HWND window : Icons().windows) {
        const TrayIconState* state = StateOf<TrayIconState>(window);
        if (state && state->target == target && state->id == id)
            return window;
    }
    return nullptr;
}

HWND MakeWindow(LPCWSTR className, LPCWSTR title, const RECT& rect)
{
    return CreateWindowExW(WS_EX_NOACTIVATE | WS_EX_TOPMOST | WS_EX_TOOLWINDOW, className, title, WS_POPUP, rect.left,
        rect.top, rect.right - rect.left, rect.bottom - rect.top, nullptr, nullptr, nullptr, nullptr);
}

// Beside the icons that are there already.
RECT FreePlace()
{
    RECT work;
    SystemParametersInfoW(SPI_GETWORKAREA, 0, &work, 0);
    const int size = WithLetters(kIconSize);
    const int edge = WithLetters(kEdge);
    const int corner = WithLetters(kCorner);
    std::lock_guard hold(Icons().lock);
    const int right = work.right - corner - int(Icons().windows.size()) * (size + edge);
    return { right - size, work.bottom - edge - size, right, work.bottom - edge };
}

void ShowBalloon(HWND icon, const NOTIFYICONDATAW& data)
{
    const HWND balloon = MakeWindow(u"TrayBalloon", data.szInfoTitle, { 0, 0, 1, 1 });
    TrayBalloonState* state = StateOf<TrayBalloonState>(balloon);
    if (!state)
        return;
    state->title = data.szInfoTitle;
    state->text = data.szInfo;
    state->icon = icon;
    SetWindowTextW(balloon, (state->title + u"\n" + state->text).c_str()); // for screen readers
    state->timeoutMs = data.uTimeout;
    if (TrayIconState* owner = StateOf<TrayIconState>(icon))
        owner->balloon = balloon;
    SetTimer(balloon, kBalloonTimer, kDockingMs, nullptr);
}

// Title and text, one below the other; answers the height.
int LayBalloon(HDC dc, const TrayBalloonState& state, bool isDrawn)
{
    constexpr int kMargin = 10;
    RECT area = { kMargin, kMargin, WithLetters(kBalloonWidth) - kMargin, kMargin };
    for (const std::u16string* part : { &state.title, &state.text }) {
        RECT text = area;
        DrawTextW(dc, part->c_str(), -1, &text, DT_WORDBREAK | DT_NOPREFIX | DT_CALCRECT);
        text.right = area.right;
        if (isDrawn)
            DrawTextW(dc, part->c_str(), -1, &text, DT_WORDBREAK | DT_NOPREFIX);
        area.top = text.bottom + kMargin / 2;
    }
    return area.top + kMargin / 2;
}

// Above the icon or below it, whichever has room.
void PlaceBalloon(HWND balloon, const TrayBalloonState& state)
{
    const HDC dc = MeasuringContext(balloon);
    const int height = LayBalloon(dc, state, false);
    ReleaseDC(balloon, dc);
    RECT icon = {};
    GetWindowRect(state.icon, &icon);
    if (icon.left == 0 && icon.top == 0) // in the screen's corner, since its tray shows only pictures
        icon = FreePlace();
    MONITORINFO monitor {};
    monitor.cbSize = sizeof monitor;
    GetMonitorInfoW(MonitorFromWindow(state.icon, MONITOR_DEFAULTTONEAREST), &monitor);
    const RECT& screen = monitor.rcMonitor;
    const int width = WithLetters(kBalloonWidth);
    const int left = std::max(int(std::min(icon.right, screen.right)) - width, int(screen.left));
    const int above = icon.top - kEdge - height;
    const int top = above >= screen.top ? above : icon.bottom + kEdge;
    SetWindowPos(balloon, nullptr, left, top, width, height, SWP_NOZORDER | SWP_NOACTIVATE);
    ShowWindow(balloon, SW_SHOWNA);
}

// On black, which the display cuts out: around the icon its tray is seen.
void PaintIconWindow(HWND window)
{
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(window, &paint);
    const TrayIconState* state = StateOf<TrayIconState>(window);
    RECT area;
    GetClientRect(window, &area);
    FillRect(dc, &area, static_cast<HBRUSH>(GetStockObject(BLACK_BRUSH)));
    const int size = std::min(area.right, area.bottom);
    const int left = (area.right - size) / 2;
    const int top = (area.bottom - size) / 2;
    if (state && state->picture) {
        const IconPicture& picture = *state->picture;
        PaintPicture(dc, { left, top, left + size, top + size },
            picture.larger && size > picture.width ? *picture.larger : picture);
    }
    EndPaint(window, &paint);
}

} // namespace

LRESULT CALLBACK TrayIconProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    const TrayIconState* state = StateOf<TrayIconState>(window);
    switch (message) {
    case WM_NCCREATE:
        SetState(window, std::make_unique<TrayIconState>());
        return DefWindowProcW(window, message, wParam, lParam);
    case WM_PAINT:
        PaintIconWindow(window);
        return 0;
    case WM_SIZE:
        InvalidateRect(window, nullptr, TRUE);
        return 0;
    case WM_LBUTTONDOWN:
    case WM_LBUTTONUP:
    case WM_LBUTTONDBLCLK:
    case WM_RBUTTONDOWN:
    case WM_RBUTTONUP:
        if (state)
            PostMessageW(state->target, state->message, state->id, LPARAM(message));
        return 0;
    case WM_DESTROY: {
        if (state && state->balloon)
            DestroyWindow(state->balloon);
        std::lock_guard hold(Icons().lock);
        std::erase(Icons().windows, window);
        return 0;
    }
    default:
        return ControlDefault(window, message, wParam, lParam);
    }
}

LRESULT CALLBACK TrayBalloonProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    TrayBalloonState* state = StateOf<TrayBalloonState>(window);
    switch (message) {
    case WM_NCCREATE:
        SetState(window, std::make_unique<TrayBalloonState>());
        return DefWindowProcW(window, message, wParam, lParam);
    case WM_PAINT: {
        PAINTSTRUCT paint;
        const HDC dc = BeginControl(window, paint, WM_CTLCOLOREDIT);
        RECT area;
        GetClientRect(window, &area);
        if (state)
            LayBalloon(dc, *state, true);
        DrawBorder(dc, area, COLOR_WINDOWFRAME);
        EndPaint(window, &paint);
        return 0;
    }
    case WM_TIMER:
        if (state && !IsWindowVisible(window)) {
            SetTimer(window, kBalloonTimer, state->timeoutMs, nullptr);
            PlaceBalloon(window, *state);
            return 0;
        }
        DestroyWindow(window);
        return 0;
    case WM_LBUTTONDOWN:
        if (const TrayIconState* icon = state ? StateOf<TrayIconState>(state->icon) : nullptr)
            PostMessageW(icon->target, icon->message, icon->id, NIN_BALLOONUSERCLICK);
        DestroyWindow(window);
        return 0;
    case WM_DESTROY:
        if (TrayIconState* icon = state ? StateOf<TrayIconState>(state->icon) : nullptr)
            icon->balloon = nullptr;
        return 0;
    default:
        return ControlDefault(window, message, wParam, lParam);
    }
}

BOOL WINAPI Shell_NotifyIconW(DWORD message, PNOTIFYICONDATAW data)
{
    const HWND old = FindTrayIcon(data->hWnd, data->uID);
    if (message == NIM_DELETE)
        return old && DestroyWindow(old);
    if (message != NIM_ADD || old || !IsWindow(data->hWnd))
        return FALSE;
    const HWND window = MakeWindow(u"TrayIcon", data->uFlags & NIF_TIP ? data->szTip : u"", FreePlace());
    TrayIconState* state = StateOf<TrayIconState>(window);
    if (!state)
        return FALSE;
    state->target = data->hWnd;
    state->id = data->uID;
    state->message = data->uFlags & NIF_MESSAGE ? data->uCallbackMessage : 0;
    if (const ObjectRef<IconObject> icon
        = data->uFlags & NIF_ICON && data->hIcon ? FindDesktopObject<IconObject>(data->hIcon) : ObjectRef<IconObject>())
        state->picture = icon->picture;
    {
        std::lock_guard hold(Icons().lock);
        Icons().windows.push_back(window);
    }
    ShowWindow(window, SW_SHOWNA);
    {
        DesktopAccess desktop;
        Order({ .kind = DisplayOrder::Dock, .window = window });
    }
    if (data->uFlags & NIF_INFO)
        ShowBalloon(window, *data);
    return TRUE;
}
