#include "platform/desktop/Guests.h"

#include "platform/desktop/Canvas.h"
#include "platform/desktop/Display.h"
#include "platform/desktop/Hooks.h"
#include "platform/desktop/Menus.h"
#include "platform/desktop/MessageQueue.h"
#include "winbase.h"

#include <algorithm>

namespace {

constexpr UINT kNews = WM_APP; // to the window that stands for all guests

struct GuestState : WindowState {
    std::shared_ptr<WindowStore> caption; // what was drawn there
    RECT drawn = {};                      // of it
    bool hasNewPixels = false;

    // What the guest was last told.
    bool isTold = false;
    RECT rect = {};
    DWORD form = 0;
    bool isActive = false;
    std::u16string title;
};

GuestState& StateOfGuest(const DesktopWindow& guest)
{
    return static_cast<GuestState&>(*guest.state);
}

bool IsSame(const RECT& a, const RECT& b)
{
    return a.left == b.left && a.top == b.top && a.right == b.right && a.bottom == b.bottom;
}

// ---- what guests hear

struct GuestNews {
    WINDOWPOS place = {};
    bool hasMoved = false;
    bool hasTurned = false;
    bool isActive = false;
    bool hasTitle = false;
    WCHAR title[256] = {};
};

void FitCaption(GuestState& state, const DesktopWindow& guest)
{
    state.drawn = {};
    state.caption
        = guest.client.top > 0 ? std::make_shared<WindowStore>(guest.Width(), int(guest.client.top)) : nullptr;
    if (state.caption && !state.caption->IsValid())
        state.caption.reset();
}

void Compare(Desktop& desktop, const DesktopWindow& guest, GuestState& told, GuestNews& news)
{
    const DWORD form = guest.style & (WS_VISIBLE | WS_MINIMIZE);
    const bool isActive = desktop.foreignForeground == guest.handle;
    news.hasMoved = !told.isTold || !IsSame(told.rect, guest.rect) || told.form != form;
    news.hasTurned = !told.isTold || told.isActive != isActive;
    news.hasTitle = told.isTold && told.title != guest.title;
    news.isActive = isActive;
    news.place = { guest.handle, nullptr, int(guest.rect.left), int(guest.rect.top), guest.Width(), guest.Height(),
        SWP_NOZORDER | SWP_NOACTIVATE };
    *std::copy_n(guest.title.data(), std::min(guest.title.size(), std::size(news.title) - 1), news.title) = 0;
    const bool isSized = told.rect.right - told.rect.left != guest.Width();
    if (isSized || (told.caption && told.caption->Height() < guest.client.top) || !told.isTold)
        FitCaption(told, guest);
    told.isTold = true;
    told.rect = guest.rect;
    told.form = form;
    told.isActive = isActive;
    told.title = guest.title;
}

// The next guest that has not heard everything; false when there is none.
bool TakeNews(GuestNews& news)
{
    DesktopAccess desktop;
    for (DesktopWindow* each = desktop->firstTop; each; each = each->below) {
        if (!IsGuest(*each))
            continue;
        Compare(*desktop, *each, StateOfGuest(*each), news);
        if (news.hasMoved || news.hasTurned || news.hasTitle)
            return true;
    }
    return false;
}

void TellGuests()
{
    GuestNews news;
    while (TakeNews(news)) {
        const HWND guest = news.place.hwnd;
        if (news.hasMoved)
            SendMessageW(guest, WM_WINDOWPOSCHANGED, 0, reinterpret_cast<LPARAM>(&news.place));
        if (news.hasTitle)
            SendMessageW(guest, WM_SETTEXT, 0, reinterpret_cast<LPARAM>(news.title));
        if (news.hasTurned) {
            SendMessageW(guest, WM_NCACTIVATE, news.isActive, 0);
            SendMessageW(guest, WM_ACTIVATE, news.isActive ? WA_ACTIVE : WA_INACTIVE, 0);
        }
    }
}

// ---- strips

HWND GuestOf(const DesktopWindow& strip)
{
    return reinterpret_cast<HWND>(strip.userData);
}

DesktopWindow* FindStrip(const Desktop& desktop, HWND guest)
{
    DesktopWindow* each = desktop.firstTop;
    while (each && !(IsCaptionStrip(*each) && GuestOf(*each) == guest))
        each = each->below;
    return each;
}

// One whose guest has gone, or is none any more; null when there is none.
HWND FindUselessStrip()
{
    DesktopAccess desktop;
    for (const DesktopWindow* each = desktop->firstTop; each; each = each->below) {
        const DesktopWindow* guest = IsCaptionStrip(*each) ? desktop->Known(GuestOf(*each)) : nullptr;
        if (IsCaptionStrip(*each) && !(guest && IsGuest(*guest)))
            return each->handle;
    }
    return nullptr;
}

// The next one up that can be seen, or another program's.
const DesktopWindow* NearestAbove(const DesktopWindow& window)
{
    const DesktopWindow* each = window.above;
    while (each && !each->IsForeign() && !(each->style & WS_VISIBLE))
        each = each->above;
    return each;
}

// Right above the guest, whatever else lies there.
void Restack(Desktop& desktop, DesktopWindow& strip, const DesktopWindow& guest)
{
    if (NearestAbove(guest) == &strip)
        return;
    strip.extendedStyle = (strip.extendedStyle & ~WS_EX_TOPMOST) | (guest.extendedStyle & WS_EX_TOPMOST);
    TakeOut(desktop, strip);
    PlaceBelow(desktop, strip, guest.above);
    Order({ .kind = DisplayOrder::PutAbove, .window = strip.handle, .foreign = guest.foreignFrame });
}

void ShowStrip(HWND guest)
{
    HWND strip = nullptr;
    RECT place;
    bool isShown, isPlaced = false, hasNewPixels;
    {
        DesktopAccess desktop;
        const DesktopWindow* window = desktop->Known(guest);
        if (!window || !IsGuest(*window))
            return;
        GuestState& state = StateOfGuest(*window);
        isShown = IsShown(*window) && !IsEmpty(state.drawn);
        hasNewPixels = std::exchange(state.hasNewPixels, false);
        place = Moved(state.drawn, window->rect.left, window->rect.top);
        if (const DesktopWindow* found = FindStrip(*desktop, guest)) {
            strip = found->handle;
            isPlaced = IsSame(found->rect, place) && found->style & WS_VISIBLE;
        }
    }
    if (!isShown) {
        if (strip)
            ShowWindow(strip, SW_HIDE);
        return;
    }
    if (!strip) {
        strip = CreateWindowExW(WS_EX_NOACTIVATE | WS_EX_TOOLWINDOW, u"CaptionStrip", nullptr, WS_POPUP, 0, 0, 1, 1,
            nullptr, nullptr, nullptr, nullptr);
        SetWindowLongPtrW(strip, GWLP_USERDATA, reinterpret_cast<LONG_PTR>(guest));
    }
    if (!isPlaced)
        SetWindowPos(strip, nullptr, int(place.left), int(place.top), int(place.right - place.left),
            int(place.bottom - place.top), SWP_NOZORDER | SWP_NOACTIVATE | SWP_SHOWWINDOW);
    if (hasNewPixels || !isPlaced)
        InvalidateRect(strip, nullptr, FALSE);
    DesktopAccess desktop;
    DesktopWindow* const made = desktop->Known(strip);
    const DesktopWindow* const window = desktop->Known(guest);
    if (made && window)
        Restack(*desktop, *made, *window);
}

void ShowStrips()
{
    while (const HWND useless = FindUselessStrip())
        DestroyWindow(useless);
    WindowHandles guests;
    {
        DesktopAccess desktop;
        for (const DesktopWindow* each = desktop->firstTop; each; each = each->below) {
            if (IsGuest(*each))
                guests.Add(each->handle);
        }
    }
    for (int i = 0; i < guests.count; i++)
        ShowStrip(guests[i]);
}

void PaintStrip(HWND strip, HWND guest)
{
    PAINTSTRUCT paint;
    const HDC dc = BeginPaint(strip, &paint);
    std::shared_ptr<WindowStore> caption;
    RECT drawn = {};
    {
        DesktopAccess desktop;
        const DesktopWindow* window = desktop->Known(guest);
        if (window && IsGuest(*window)) {
            caption = StateOfGuest(*window).caption;
            drawn = StateOfGuest(*window).drawn;
        }
    }
    const ObjectRef<ContextObject> context = FindDesktopObject<ContextObject>(dc);
    if (caption && context) {
        Canvas canvas(*context);
        for (int y = drawn.top; y < drawn.bottom; y++)
            canvas.Write(0, y - drawn.top, drawn.right - drawn.left, caption->Row(y) + drawn.left);
    }
    EndPaint(strip, &paint);
}

// ---- their thread

DWORD WINAPI RunGuests(LPVOID ready)
{
    const HWND hub
        = CreateWindowExW(0, u"CaptionStrip", nullptr, WS_POPUP, 0, 0, 1, 1, nullptr, nullptr, nullptr, nullptr);
    {
        DesktopAccess desktop;
        desktop->guestHub = hub;
    }
    SetEvent(static_cast<HANDLE>(ready)); // the other side closes it
    MSG message;
    while (hub && GetMessageW(&message, nullptr, 0, 0) > 0)
        DispatchMessageW(&message);
    return 0;
}

void ShowWindowMenu(HWND window, LPARAM lParam)
{
    const int x = SHORT(LOWORD(DWORD_PTR(lParam)));
    const int y = SHORT(HIWORD(DWORD_PTR(lParam)));
    if (!CanAnyoneAnswer())
        return;
    const HMENU menu = GetSystemMenu(window, FALSE);
    RemoveMenu(menu, UINT(SC_MOVE), MF_BYCOMMAND); // with the mouse nobody needs them
    RemoveMenu(menu, UINT(SC_SIZE), MF_BYCOMMAND);
    const MenuAnswer answer = RunMenu(window, menu, { x, y, x, y }, kWindowMenu, -1);
    if (answer.id)
        PostMessageW(window, WM_SYSCOMMAND, answer.id, lParam);
    GetSystemMenu(window, TRUE);
}

} // namespace

bool StartGuests()
{
    {
        DesktopAccess desktop;
        if (desktop->guestHub)
            return true;
    }
    const HANDLE ready = CreateEventW(nullptr, TRUE, FALSE, nullptr);
    const HANDLE thread = CreateThread(nullptr, 0, RunGuests, ready, 0, nullptr);
    if (thread) {
        WaitForSingleObject(ready, INFINITE);
        CloseHandle(thread);
    }
    CloseHandle(ready);
    DesktopAccess desktop;
    return desktop->guestHub;
}

void StopGuests(Desktop& desktop)
{
    const DesktopWindow* hub = desktop.Known(std::exchange(desktop.guestHub, nullptr));
    if (hub)
        Post(*hub->queue, { hub->handle, WM_CLOSE, 0, 0, GetTickCount(), desktop.cursorPoint });
}

void InviteHooked(Desktop& desktop, DesktopWindow& window)
{
    if (!window.IsForeign() || window.procedure || (window.style & WS_CAPTION) != WS_CAPTION
        || !IsHookedProgram(window.processId))
        return;
    window.procedure = DefWindowProcW;
    window.state = std::make_unique<GuestState>();
    GuestsHaveNews(desktop);
}

void Dismiss(Desktop& desktop, DesktopWindow& guest)
{
    guest.procedure = nullptr;
    guest.state.reset();
    GuestsHaveNews(desktop);
}

void GuestsHaveNews(Desktop& desktop)
{
    const DesktopWindow* hub = desktop.Known(desktop.guestHub);
    if (!hub)
        return;
    const std::deque<MSG>& posted = hub->queue->posted;
    if (std::ranges::none_of(
            posted, [=](const MSG& each) { return each.hwnd == hub->handle && each.message == kNews; }))
        Post(*hub->queue, { hub->handle, kNews, 0, 0, GetTickCount(), desktop.cursorPoint });
}

MessageQueue* QueueOf(Desktop& desktop, const DesktopWindow& window)
{
    const DesktopWindow* hub = IsGuest(window) ? desktop.Known(desktop.guestHub) : nullptr;
    return hub ? hub->queue : window.queue;
}

bool IsCaptionStrip(const DesktopWindow& window)
{
    return !window.IsForeign() && window.procedure == StripProcedure && window.userData;
}

std::shared_ptr<WindowStore> CaptionOf(const DesktopWindow& window)
{
    return IsGuest(window) ? StateOfGuest(window).caption : nullptr;
}

void CaptionDrawn(Desktop& desktop, DesktopWindow& guest, const RECT& rect)
{
    GuestState& state = StateOfGuest(guest);
    state.drawn = Union(state.drawn, rect);
    state.hasNewPixels = true;
    GuestsHaveNews(desktop);
}

LRESULT GuestDefault(HWND handle, UINT message, WPARAM wParam, LPARAM lParam)
{
    switch (message) {
    case WM_NCPAINT: { // its own frame shows again
        DesktopAccess desktop;
        DesktopWindow* const guest = desktop->Known(handle);
        if (guest && IsGuest(*guest)) {
            StateOfGuest(*guest).drawn = {};
            GuestsHaveNews(*desktop);
        }
        return 0;
    }
    case WM_NCLBUTTONDOWN:
        SetForegroundWindow(handle);
        return 0;
    case WM_NCRBUTTONUP:
        ShowWindowMenu(handle, lParam);
        return 0;
    case WM_SYSCOMMAND: {
        DesktopAccess desktop;
        if (const DesktopWindow* const guest = desktop->Known(handle))
            Order({ .kind = DisplayOrder::Command, .foreign = guest->foreignId, .command = unsigned(wParam & 0xfff0) });
        return 0;
    }
    default:
        return 0;
    }
}

LRESULT CALLBACK StripProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    const HWND guest = reinterpret_cast<HWND>(GetWindowLongPtrW(window, GWLP_USERDATA));
    if (message >= WM_MOUSEFIRST && message <= WM_MBUTTONDBLCLK) {
        POINT point = { SHORT(LOWORD(DWORD_PTR(lParam))), SHORT(HIWORD(DWORD_PTR(lParam))) };
        ClientToScreen(window, &point);
        SendMessageW(guest, message - WM_MOUSEMOVE + WM_NCMOUSEMOVE, HTCAPTION, MAKELPARAM(point.x, point.y));
        return 0;
    }
    switch (message) {
    case kNews:
        TellGuests();
        ShowStrips();
        return 0;
    case WM_PAINT:
        PaintStrip(window, guest);
        return 0;
    case WM_ERASEBKGND:
        return TRUE;
    case WM_MOUSEACTIVATE:
        return MA_NOACTIVATE;
    case WM_DESTROY:
        if (!guest)
            PostQuitMessage(0);
        return 0;
    default:
        return DefWindowProcW(window, message, wParam, lParam);
    }
}
