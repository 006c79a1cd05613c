#include "rirur/ShareTargets.h"

#include "windows.h"

#include <algorithm>
#include <iterator>

static RECT RectOf(HMONITOR monitor) // empty when it has gone
{
    MONITORINFO facts {};
    facts.cbSize = sizeof facts;
    GetMonitorInfoW(monitor, &facts);
    return facts.rcMonitor;
}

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
        return !monitor;
    default:
        return true;
    }
}

bool ShareSelection::IsWholePicture() const
{
    return mode == kShareDesktop || (mode == kShareArea && !isGuarded);
}

void ShareSelection::SetArea(const RECT& onScreen)
{
    monitor = MonitorOf({ onScreen });
    const RECT around = RectOf(monitor);
    monitorSize = { around.right - around.left, around.bottom - around.top };
    area = onScreen;
    OffsetRect(&area, -around.left, -around.top);
}

static std::string NameOfMonitor(size_t index, size_t count)
{
    constexpr const char* kNames[] = { "First", "Second", "Third", "Fourth", "Fifth", "Sixth" };
    if (count == 1)
        return "Desktop";
    return index < std::size(kNames) ? std::string(kNames[index]) + " Monitor" : "Monitor " + std::to_string(index + 1);
}

std::vector<ShareMonitor> ListMonitors()
{
    std::vector<ShareMonitor> monitors;
    EnumDisplayMonitors(
        nullptr, nullptr,
        [](HMONITOR monitor, HDC, LPRECT rect, LPARAM found) -> BOOL {
            auto& all = *reinterpret_cast<std::vector<ShareMonitor>*>(found);
            MONITORINFO facts {};
            facts.cbSize = sizeof facts;
            const bool isPrimary = GetMonitorInfoW(monitor, &facts) && facts.dwFlags & MONITORINFOF_PRIMARY;
            all.insert(isPrimary ? all.begin() : all.end(), { monitor, *rect, {} });
            return TRUE;
        },
        reinterpret_cast<LPARAM>(&monitors));
    for (size_t i = 0; i < monitors.size(); i++)
        monitors[i].name = NameOfMonitor(i, monitors.size());
    return monitors;
}

HMONITOR MonitorOf(const std::vector<RECT>& parts)
{
    HMONITOR best = nullptr;
    int64_t most = 0;
    for (const ShareMonitor& monitor : ListMonitors()) {
        int64_t shown = 0;
        for (const RECT& part : parts)
            shown += SizeOf(Intersect(part, monitor.rect));
        if (shown > most) {
            best = monitor.handle;
            most = shown;
        }
    }
    return best;
}

// An area goes where its monitor goes. It may reach beyond that, but not into what a smaller one has beside it.
static RECT AreaOn(const RECT& monitor, const ShareSelection& selection)
{
    RECT area = selection.area;
    OffsetRect(&area, monitor.left, monitor.top);
    const bool isAsBefore = monitor.right - monitor.left == selection.monitorSize.cx
        && monitor.bottom - monitor.top == selection.monitorSize.cy;
    return isAsBefore ? area : Intersect(area, monitor);
}

RECT CaptureRectOf(const ShareSelection& selection)
{
    RECT rect = RectOf(selection.monitor);
    if (selection.mode == kShareArea && !IsRectEmpty(&rect))
        rect = AreaOn(rect, selection);
    rect.right -= (rect.right - rect.left) % 4;
    return rect;
}

RECT Intersect(const RECT& a, const RECT& b)
{
    const RECT both = { std::max(a.left, b.left), std::max(a.top, b.top), std::min(a.right, b.right),
        std::min(a.bottom, b.bottom) };
    return both.left < both.right && both.top < both.bottom ? both : RECT {};
}

int64_t SizeOf(const RECT& rect)
{
    return int64_t(rect.right - rect.left) * int64_t(rect.bottom - rect.top);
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
