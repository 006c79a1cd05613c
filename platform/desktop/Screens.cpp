/*
 * Answers Win32 questions about monitors, metrics and system settings, mostly from the one
 * ScreenFacts record inside the desktop. Functions that read this record first call
 * WaitForScreens, then hold a DesktopAccess while they look. The order of its monitor list carries
 * meaning: the front entry is the primary monitor, and ties between monitors go to the earlier
 * one. Rectangles are matched to monitors by shared area first and by distance only when nothing
 * is shared.
 */
#include "platform/desktop/Screens.h"

#include "platform/desktop/Display.h"
#include "platform/desktop/Fonts.h"
#include "platform/desktop/MessageQueue.h"

#include <algorithm>
#include <cstring>

namespace {

// Widened to 64 bits before multiplying, so 65536 by 65536 does not overflow. Two negative sides
// would give a positive area, so the rectangle must not be inverted both ways.
int64_t Area(const RECT& rect)
{
    return int64_t(rect.right - rect.left) * (rect.bottom - rect.top);
}

int64_t DistanceTo(const RECT& monitor, const RECT& rect)
{
    // On each axis the gap is 0 where the spans overlap or touch. The squares suffice because
    // distances are only compared: for a monitor of 0,0,1280,800, a rectangle starting at 1380,840
    // gives 100 and 40, so 11600.
    const int64_t x = std::max({ monitor.left - rect.right, rect.left - monitor.right, 0 });
    const int64_t y = std::max({ monitor.top - rect.bottom, rect.top - monitor.bottom, 0 });
    return x * x + y * y;
}

// The name must match exactly, case included. The result points into the monitor list, so use it
// only while the desktop is held.
const Monitor* FindMonitor(const ScreenFacts& screens, std::u16string_view device)
{
    const auto found = std::ranges::find(screens.monitors, device, &Monitor::name);
    return found == screens.monitors.end() ? nullptr : &*found;
}

// These pixels make the usual frames, buttons and bars; the window manager's own are not asked for.
int SizeOfPart(int index)
{
    // A result of 0 means that the index has no fixed size here, and GetSystemMetrics then goes on
    // to the screen facts.
    switch (index) {
    case SM_CXVSCROLL:
    case SM_CYHSCROLL:
        return 17;
    case SM_CYCAPTION:
        return 22;
    case SM_CXDLGFRAME:
    case SM_CYDLGFRAME:
        return 3;
    case SM_CXICON:
    case SM_CYICON:
    case SM_CXCURSOR:
    case SM_CYCURSOR:
        return 32;
    case SM_CYMENU:
        return 20;
    case SM_CXMIN:
    case SM_CXMINTRACK:
        return 120;
    case SM_CXSIZE:
    case SM_CYSIZE:
        return 21;
    case SM_CXFRAME:
    case SM_CYFRAME:
    case SM_CXDOUBLECLK:
    case SM_CYDOUBLECLK:
    case SM_CXDRAG:
    case SM_CYDRAG:
        return 4;
    case SM_CXSMICON:
    case SM_CYSMICON:
        return 16;
    case SM_CXBORDER:
    case SM_CYBORDER:
    case SM_CYMIN:
    case SM_CYMINTRACK:
        return 1;
    default:
        return 0;
    }
}

} // namespace

RECT ScreenFacts::Everything() const
{
    // Monitors left of or above the primary one make the corner negative: 0,0,1280,800 with
    // -1024,0,0,768 gives -1024,0,1280,800.
    RECT all = {};
    for (const Monitor& monitor : monitors)
        all = Union(all, monitor.rect);
    return all;
}

const Monitor* ScreenFacts::Showing(const RECT& rect) const
{
    // Of equal areas the first wins, which favours the primary monitor. The result is dereferenced
    // below, so the list must never be empty.
    const auto most = std::ranges::max_element(
        monitors, {}, [&](const Monitor& monitor) { return Area(Intersection(monitor.rect, rect)); });
    // There is a maximum even when every area is 0, hence this second look.
    return Area(Intersection(most->rect, rect)) > 0 ? &*most : nullptr;
}

const Monitor& ScreenFacts::Nearest(const RECT& rect) const
{
    if (const Monitor* showing = Showing(rect))
        return *showing;
    // Also reached by an empty rectangle, which has no area to show: one lying inside a monitor
    // has distance 0 and still finds it.
    return *std::ranges::min_element(
        monitors, {}, [&](const Monitor& monitor) { return DistanceTo(monitor.rect, rect); });
}

RECT WorkAreaFor(HWND owner)
{
    const HWND front = owner ? owner : GetForegroundWindow();
    WaitForScreens();
    DesktopAccess desktop;
    const POINT& mouse = desktop->cursorPoint;
    // One pixel wide and high, since an empty rectangle would share no area with any monitor.
    RECT place = { mouse.x, mouse.y, mouse.x + 1, mouse.y + 1 };
    if (DesktopWindow* const found = desktop->Known(front)) {
        const DesktopWindow& top = TopLevelOf(*found);
        // A minimized window counts at its normal place, not where it is now.
        const RECT& rect = top.style & WS_MINIMIZE ? top.normalRect : top.rect;
        // An owner always decides. The front window does so only when the mouse is outside it;
        // with the mouse over it, the pixel under the mouse picks the monitor, even if most of the
        // window lies on another.
        if (owner || !PtInRect(&rect, mouse)) // that of the desktop itself lies on all monitors
            place = rect;
    }
    return desktop->screens.Nearest(place).work;
}

// The flags matter only when the window is unknown or shows on no monitor. A child window is
// judged by its top-level window.
HMONITOR WINAPI MonitorFromWindow(HWND window, DWORD flags)
{
    WaitForScreens();
    DesktopAccess desktop;
    DesktopWindow* found = desktop->Known(window);
    if (found) {
        const DesktopWindow& top = TopLevelOf(*found);
        const RECT& rect = top.style & WS_MINIMIZE ? top.normalRect : top.rect;
        if (const Monitor* showing = desktop->screens.Showing(rect))
            return showing->handle;
        if (flags == MONITOR_DEFAULTTONEAREST)
            return desktop->screens.Nearest(rect).handle;
    }
    // An unknown window has no place to measure from, so MONITOR_DEFAULTTONEAREST also ends at the
    // primary monitor.
    return flags == MONITOR_DEFAULTTONULL ? nullptr : desktop->screens.Primary().handle;
}

BOOL WINAPI GetMonitorInfoW(HMONITOR monitor, LPMONITORINFO information)
{
    WaitForScreens();
    DesktopAccess desktop;
    const auto& monitors = desktop->screens.monitors;
    const auto found = std::ranges::find(monitors, monitor, &Monitor::handle);
    // The size is checked before anything is written; with both faults present, the bad handle is
    // the one reported.
    if (found == monitors.end() || information->cbSize < sizeof(MONITORINFO)) {
        SetLastError(found == monitors.end() ? ERROR_INVALID_MONITOR_HANDLE : ERROR_INVALID_PARAMETER);
        return FALSE;
    }
    information->rcMonitor = found->rect;
    information->rcWork = found->work;
    information->dwFlags = found == monitors.begin() ? MONITORINFOF_PRIMARY : 0;
    // A caller that passes the longer structure announces it through cbSize, and only then is
    // there room for the name.
    if (information->cbSize >= sizeof(MONITORINFOEXW)) {
        WCHAR(&name)[CCHDEVICENAME] = static_cast<MONITORINFOEXW*>(information)->szDevice;
        // Cut to leave space for the terminator: of the 32 units, at most 31 are name.
        const size_t length = std::min<size_t>(found->name.size(), CCHDEVICENAME - 1);
        std::copy_n(found->name.data(), length, name);
        name[length] = 0;
    }
    return TRUE;
}

// Copies the handles and rectangles first and calls the procedure afterwards, so the callback runs
// without the desktop held and may ask about monitors itself. Monitors beyond kMost are left out.
BOOL WINAPI EnumDisplayMonitors(HDC, LPCRECT clip, MONITORENUMPROC procedure, LPARAM parameter)
{
    constexpr int kMost = 64;
    HMONITOR handles[kMost];
    RECT rects[kMost];
    int count = 0;
    WaitForScreens();
    {
        DesktopAccess desktop;
        for (const Monitor& monitor : desktop->screens.monitors) {
            // With a clip, the callback gets only the shared part, and monitors outside it are
            // skipped.
            const RECT part = clip ? Intersection(monitor.rect, *clip) : monitor.rect;
            if (IsEmpty(part) || count == kMost)
                continue;
            handles[count] = monitor.handle;
            rects[count++] = part;
        }
    }
    // A callback that returns FALSE ends the enumeration, and the whole call then returns FALSE.
    for (int i = 0; i < count; i++) {
        if (!procedure(handles[i], nullptr, &rects[i], parameter))
            return FALSE;
    }
    return TRUE;
}

// A null device means the primary monitor. Mode 0 succeeds and mode 1 fails, which ends a caller's
// loop over the modes after one round.
BOOL WINAPI EnumDisplaySettingsW(LPCWSTR device, DWORD mode, DEVMODEW* settings)
{
    WaitForScreens();
    DesktopAccess desktop;
    const ScreenFacts& screens = desktop->screens;
    const Monitor* monitor = device ? FindMonitor(screens, device) : &screens.Primary();
    // The current settings are also the only ones that can be chosen.
    if (!monitor || (mode != ENUM_CURRENT_SETTINGS && mode != 0))
        return FALSE;
    // The position is in desktop coordinates and can be negative. The size is the difference of
    // the edges: 1280 to 3200 gives a width of 1920.
    settings->dmPosition = { monitor->rect.left, monitor->rect.top };
    settings->dmPelsWidth = DWORD(monitor->rect.right - monitor->rect.left);
    settings->dmPelsHeight = DWORD(monitor->rect.bottom - monitor->rect.top);
    settings->dmBitsPerPel = DWORD(screens.BitsPerPixel());
    settings->dmDisplayFrequency = 60;
    return TRUE;
}

BOOL WINAPI EnumDisplayDevicesA(LPCSTR device, DWORD index, DISPLAY_DEVICEA* information, DWORD)
{
    WaitForScreens();
    DesktopAccess desktop;
    const auto& monitors = desktop->screens.monitors;
    // Only the list of devices can be walked; asking for what hangs on a named device finds
    // nothing.
    if (device || index >= monitors.size())
        return FALSE;
    // Kept aside because clearing the structure would wipe the caller's size.
    const DWORD size = information->cb;
    *information = {};
    information->cb = size;
    // Each unit is narrowed by a plain cast, so only Latin-1 values keep their number. The last
    // byte is never written and stays 0 from the clearing, which ends the name.
    for (size_t i = 0; i < std::min<size_t>(monitors[index].name.size(), sizeof information->DeviceName - 1); i++)
        information->DeviceName[i] = char(monitors[index].name[i]);
    strcpy(information->DeviceString, HasDisplay() ? "X11 display" : "Memory display");
    information->StateFlags = DISPLAY_DEVICE_ATTACHED_TO_DESKTOP | (index == 0 ? DISPLAY_DEVICE_PRIMARY_DEVICE : 0);
    return TRUE;
}

int WINAPI GetSystemMetrics(int index)
{
    // Fixed sizes are answered without waiting for the screens or taking the desktop.
    if (const int size = SizeOfPart(index))
        return size;
    WaitForScreens();
    DesktopAccess desktop;
    const ScreenFacts& screens = desktop->screens;
    const RECT& primary = screens.Primary().rect;
    const RECT all = screens.Everything();
    switch (index) {
    case SM_CXSCREEN:
        return primary.right - primary.left;
    case SM_CYSCREEN:
        return primary.bottom - primary.top;
    case SM_CXMAXTRACK:
        // The limit spans all monitors together, not just the primary: a desktop 1280 wide gives
        // 1292.
        return all.right - all.left + 12;
    case SM_CYMAXTRACK:
        return all.bottom - all.top + 12;
    case SM_XVIRTUALSCREEN:
        return all.left;
    case SM_YVIRTUALSCREEN:
        return all.top;
    case SM_CXVIRTUALSCREEN:
        return all.right - all.left;
    case SM_CYVIRTUALSCREEN:
        return all.bottom - all.top;
    case SM_CMONITORS:
        return int(screens.monitors.size());
    case SM_DIGITIZER:
        return screens.touchContacts ? 0x41 : 0;
    case SM_MAXIMUMTOUCHES:
        return screens.touchContacts;
    default:
        return 0;
    }
}

// Takes its sizes from GetSystemMetrics so that both calls agree. The caption height becomes 22 -
// 1 = 21 and the menu height 20 - 1 = 19.
static void FillMetrics(NONCLIENTMETRICSW& metrics)
{
    const UINT size = metrics.cbSize;
    metrics = {};
    metrics.cbSize = size;
    metrics.iBorderWidth = GetSystemMetrics(SM_CXFRAME);
    metrics.iScrollWidth = metrics.iScrollHeight = GetSystemMetrics(SM_CXVSCROLL);
    metrics.iCaptionWidth = metrics.iSmCaptionWidth = GetSystemMetrics(SM_CXSIZE);
    metrics.iCaptionHeight = metrics.iSmCaptionHeight = GetSystemMetrics(SM_CYCAPTION) - 1;
    metrics.iMenuWidth = metrics.iMenuHeight = GetSystemMetrics(SM_CYMENU) - 1;
    metrics.lfCaptionFont = metrics.lfSmCaptionFont = metrics.lfMenuFont = metrics.lfStatusFont = metrics.lfMessageFont
        = DefaultGuiFont();
}

BOOL WINAPI SystemParametersInfoW(UINT action, UINT, PVOID data, UINT)
{
    constexpr UINT kWheelLines = 3;
    switch (action) {
    case SPI_GETWORKAREA: {
        WaitForScreens();
        DesktopAccess desktop;
        *static_cast<RECT*>(data) = desktop->screens.Primary().work;
        return TRUE;
    }
    case SPI_GETSCREENSAVETIMEOUT: {
        WaitForScreens();
        DesktopAccess desktop;
        *static_cast<UINT*>(data) = desktop->screens.screenSaverSeconds;
        return TRUE;
    }
    case SPI_SETSCREENSAVETIMEOUT: { // its time begins anew, whatever it is
        DesktopAccess desktop;
        // The timeout passed by the caller is not read; the order is given while the desktop is
        // held.
        Order({ .kind = DisplayOrder::UserActive });
        return TRUE;
    }
    case SPI_GETNONCLIENTMETRICS:
        FillMetrics(*static_cast<NONCLIENTMETRICSW*>(data));
        return TRUE;
    case SPI_GETWHEELSCROLLLINES:
        *static_cast<UINT*>(data) = kWheelLines;
        return TRUE;
    case SPI_GETFONTSMOOTHING:
        *static_cast<BOOL*>(data) = TRUE;
        return TRUE;
    case SPI_GETFONTSMOOTHINGTYPE: // in grey, not by the parts of a pixel
        *static_cast<UINT*>(data) = FE_FONTSMOOTHINGSTANDARD;
        return TRUE;
    default:
        // Unknown actions leave the caller's data untouched.
        SetLastError(ERROR_INVALID_PARAMETER);
        return FALSE;
    }
}
