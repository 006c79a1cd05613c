#include "platform/desktop/Display.h"
#include "platform/desktop/MessageQueue.h"
#include "platform/desktop/WindowPosition.h"

// What the user or the window manager did to the thread's windows.

namespace {

bool NextReport(MessageQueue& queue, WindowReport& report)
{
    DesktopAccess desktop;
    if (queue.reports.empty())
        return false;
    report = queue.reports.front();
    queue.reports.erase(queue.reports.begin());
    return true;
}

void TakeRect(HWND window, const RECT& rect)
{
    if (IsIconic(window)) {
        DesktopAccess desktop;
        if (DesktopWindow* found = desktop->Known(window))
            found->normalRect = rect;
        return;
    }
    ChangePosition({ window, nullptr, rect.left, rect.top, rect.right - rect.left, rect.bottom - rect.top,
                       SWP_NOZORDER | SWP_NOACTIVATE },
        PositionSource::Display);
}

void Carry(const WindowReport& report)
{
    if (report.isPing) {
        DesktopAccess desktop;
        Order({ .kind = DisplayOrder::Pong, .window = report.window });
    }
    if (!report.hasPlacement)
        return;
    ChangeForm(report.window,
        report.isMinimized       ? WindowForm::Minimized
            : report.isMaximized ? WindowForm::Maximized
                                 : WindowForm::Normal,
        PositionSource::Display, &report.rect);
    TakeRect(report.window, report.rect);
    BringIntoSight(report.window);
    DesktopAccess desktop;
    if (DesktopWindow* const found = desktop->Known(report.window))
        found->isPlacedByDisplay = false;
}

} // namespace

void RunReports()
{
    MessageQueue& queue = OwnQueue();
    WindowReport report;
    while (NextReport(queue, report))
        Carry(report);
}
