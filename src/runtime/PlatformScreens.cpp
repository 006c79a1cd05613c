/*
 * Lists the desktop's monitors by way of the system's enumeration. The public functions differ in
 * the area and the main-screen filter that they give to FindScreens(), which passes a ScreenSearch
 * through to the AddScreen() callback; that fills the array and counts. Nothing is kept between
 * calls.
 */
#include "runtime/PlatformScreens.h"

#include "windows.h"

namespace {

struct ScreenSearch {
    ScreenRecord* out;
    bool onlyMain;
    int count = 0;
};

ScreenArea AreaOf(const RECT& rect)
{
    // RECT orders its fields left, top, right, bottom, so they can't be passed straight through.
    return { rect.left, rect.right, rect.top, rect.bottom };
}

BOOL CALLBACK AddScreen(HMONITOR monitor, HDC, LPRECT, LPARAM parameter)
{
    auto& search = *reinterpret_cast<ScreenSearch*>(parameter);
    MONITORINFOEXW info = {};
    info.cbSize = sizeof info;
    // A skipped monitor also answers TRUE, because FALSE would end the enumeration. The count test
    // protects the end of the array.
    if (search.count == kMostScreens || !GetMonitorInfoW(monitor, &info)
        || (search.onlyMain && !(info.dwFlags & MONITORINFOF_PRIMARY)))
        return TRUE;
    DEVMODEW mode = {};
    mode.dmSize = sizeof mode;
    const bool isKnown = EnumDisplaySettingsW(info.szDevice, ENUM_CURRENT_SETTINGS, &mode);
    search.out[search.count++]
        = { AreaOf(info.rcMonitor), AreaOf(info.rcWork), isKnown ? int32_t(mode.dmBitsPerPel) : -1 };
    return TRUE;
}

int FindScreens(const RECT* area, bool onlyMain, ScreenRecord* out)
{
    ScreenSearch search = { out, onlyMain };
    EnumDisplayMonitors(nullptr, area, AddScreen, reinterpret_cast<LPARAM>(&search));
    return search.count;
}

} // namespace

int GetScreens(ScreenRecord out[kMostScreens])
{
    return FindScreens(nullptr, false, out);
}

int GetScreensForRect(const ScreenArea& area, ScreenRecord out[kMostScreens])
{
    const RECT rect = { area.left, area.top, area.right, area.bottom };
    return FindScreens(&rect, false, out);
}

bool GetMainScreen(ScreenRecord& out)
{
    ScreenRecord found[kMostScreens];
    if (FindScreens(nullptr, true, found) == 0)
        return false;
    out = found[0];
    return true;
}
