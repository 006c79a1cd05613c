#include "rirur/ShareTargets.h"

#include "windows.h"

#include <algorithm>

bool ShareSelection::IsEmpty() const
{
    switch (mode) {
    case kShareWindows:
        return windows.empty();
    case kShareApplications:
        return applications.empty();
    case kShareArea:
        return IsRectEmpty(&area);
    case kShareDesktop:
    case kShareSecureDesktop:
        return screen == kNoTarget;
    default:
        return true;
    }
}

bool ShareSelection::IsWholePicture() const
{
    return mode == kShareDesktop || (mode == kShareArea && !isGuarded);
}

std::vector<RECT> ListMonitors()
{
    std::vector<RECT> monitors;
    EnumDisplayMonitors(
        nullptr, nullptr,
        [](HMONITOR monitor, HDC, LPRECT rect, LPARAM found) -> BOOL {
            auto& all = *reinterpret_cast<std::vector<RECT>*>(found);
            MONITORINFO facts {};
            facts.cbSize = sizeof facts;
            const bool isPrimary = GetMonitorInfoW(monitor, &facts) && facts.dwFlags & MONITORINFOF_PRIMARY;
            all.insert(isPrimary ? all.begin() : all.end(), *rect);
            return TRUE;
        },
        reinterpret_cast<LPARAM>(&monitors));
    if (monitors.empty())
        monitors.push_back({ 0, 0, GetSystemMetrics(SM_CXSCREEN), GetSystemMetrics(SM_CYSCREEN) });
    return monitors;
}

RECT CaptureRectOf(const ShareSelection& selection)
{
    const std::vector<RECT> monitors = ListMonitors();
    RECT rect = selection.mode == kShareArea                        ? selection.area
        : selection.screen == kSecondMonitor && monitors.size() > 1 ? monitors[1]
                                                                    : monitors[0];
    rect.right -= (rect.right - rect.left) % 4;
    return rect;
}

RECT Intersect(const RECT& a, const RECT& b)
{
    const RECT both = { std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
        std::min(a.bottom, b.bottom) };
    return both.left < both.right && both.top < both.bottom ? both : RECT {};
}

std::vector<RECT> Without(const std::vector<RECT>& parts, const RECT& hole)
{
    std::vector<RECT> rest;
    for (const RECT& part : parts) {
        const RECT gone = Intersect(part, hole);
        if (IsRectEmpty(&gone)) {
            rest.push_back(part);
            continue;
        }
        const RECT around[]
            = { { part.left, part.top, part.right, gone.top }, { part.left, gone.bottom, part.right, part.bottom },
                  { part.left, gone.top, gone.left, gone.bottom }, { gone.right, gone.top, part.right, gone.bottom } };
        for (const RECT& each : around) {
            if (!IsRectEmpty(&each))
                rest.push_back(each);
        }
    }
    return rest;
}
