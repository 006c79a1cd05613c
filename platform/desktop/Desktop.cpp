#include "platform/desktop/Desktop.h"

#include "platform/desktop/Display.h"
#include "platform/desktop/MessageQueue.h"

#include <algorithm>

namespace {

struct SharedDesktop {
    std::mutex lock;
    Desktop state;
};

// Never destroyed: threads may still run while the process ends.
SharedDesktop& Shared()
{
    static SharedDesktop* shared = new SharedDesktop;
    return *shared;
}

void Link(DesktopWindow*& first, DesktopWindow*& last, DesktopWindow& window, DesktopWindow* above)
{
    window.above = above;
    window.below = above ? above->below : first;
    (window.above ? window.above->below : first) = &window;
    (window.below ? window.below->above : last) = &window;
}

DesktopWindow* LastTopmost(const Desktop& desktop)
{
    DesktopWindow* last = nullptr;
    for (DesktopWindow* each = desktop.firstTop; each && each->extendedStyle & WS_EX_TOPMOST; each = each->below)
        last = each;
    return last;
}

} // namespace

DesktopAccess::DesktopAccess()
{
    StartDisplay();
    Shared().lock.lock();
}

DesktopAccess::~DesktopAccess()
{
    Shared().lock.unlock();
}

Desktop* DesktopAccess::operator->() const
{
    return &Shared().state;
}

Desktop& DesktopAccess::operator*() const
{
    return Shared().state;
}

DesktopWindow* Desktop::Known(HWND handle)
{
    if (!handle)
        return nullptr;
    const DWORD error = GetLastError();
    const ObjectRef<DesktopWindow> window = FindDesktopObject<DesktopWindow>(handle);
    SetLastError(error);
    return window.Get(); // the table of handles holds it until DestroyWindow() takes it out, under the lock
}

DesktopWindow* Desktop::Find(HWND handle)
{
    DesktopWindow* window = Known(handle);
    if (!window)
        SetLastError(ERROR_INVALID_WINDOW_HANDLE);
    return window;
}

DesktopWindow& TopLevelOf(DesktopWindow& window)
{
    DesktopWindow* top = &window;
    while (top->parent)
        top = top->parent;
    return *top;
}

bool IsInside(const DesktopWindow& window, const DesktopWindow& ancestor)
{
    const DesktopWindow* each = &window;
    while (each && each != &ancestor)
        each = each->parent;
    return each != nullptr;
}

bool IsShown(const DesktopWindow& window)
{
    for (const DesktopWindow* each = &window; each; each = each->parent) {
        if (!(each->style & WS_VISIBLE) || each->style & WS_MINIMIZE)
            return false;
    }
    return true;
}

bool IsEnabled(const DesktopWindow& window)
{
    const DesktopWindow* each = &window;
    while (each && !(each->style & WS_DISABLED))
        each = each->parent;
    return !each;
}

POINT ClientOrigin(const DesktopWindow& window)
{
    POINT origin = {};
    for (const DesktopWindow* each = &window; each; each = each->parent) {
        origin.x += each->rect.left + each->client.left;
        origin.y += each->rect.top + each->client.top;
    }
    return origin;
}

POINT StoreOrigin(const DesktopWindow& window)
{
    POINT origin = {};
    for (const DesktopWindow* each = &window; each; each = each->parent) {
        origin.x += each->client.left + (each->parent ? each->rect.left : 0);
        origin.y += each->client.top + (each->parent ? each->rect.top : 0);
    }
    return origin;
}

ClipRegion VisibleRegion(const DesktopWindow& window, bool wholeWindow)
{
    if (!IsShown(window))
        return {};
    const POINT origin = StoreOrigin(window);
    RECT area = Moved(window.ClientArea(), origin.x, origin.y);
    if (wholeWindow)
        area = Moved(
            { 0, 0, window.Width(), window.Height() }, origin.x - window.client.left, origin.y - window.client.top);
    ClipRegion region(area);
    if (!wholeWindow && window.style & WS_CLIPCHILDREN) {
        for (const DesktopWindow* child = window.firstChild; child; child = child->below) {
            if (child->style & WS_VISIBLE)
                region.Subtract(Moved(child->rect, origin.x, origin.y));
        }
    }
    for (const DesktopWindow* each = &window; each->parent; each = each->parent) {
        const DesktopWindow& parent = *each->parent;
        const POINT parentOrigin = StoreOrigin(parent);
        region.Intersect(Moved(parent.ClientArea(), parentOrigin.x, parentOrigin.y));
        if (!(each->style & WS_CLIPSIBLINGS))
            continue;
        for (const DesktopWindow* sibling = each->above; sibling; sibling = sibling->above) {
            if (sibling->style & WS_VISIBLE)
                region.Subtract(Moved(sibling->rect, parentOrigin.x, parentOrigin.y));
        }
    }
    return region;
}

DesktopWindow& WindowAt(DesktopWindow& topLevel, POINT point)
{
    DesktopWindow* found = &topLevel;
    for (;;) {
        const POINT origin = ClientOrigin(*found);
        const POINT inside = { point.x - origin.x, point.y - origin.y };
        const RECT area = found->ClientArea();
        DesktopWindow* child = PtInRect(&area, inside) ? found->firstChild : nullptr;
        while (child && (!PtInRect(&child->rect, inside) || !(child->style & WS_VISIBLE) || child->style & WS_DISABLED))
            child = child->below;
        if (!child)
            return *found;
        found = child;
    }
}

void PlaceBelow(Desktop& desktop, DesktopWindow& window, DesktopWindow* above)
{
    if (window.parent) {
        Link(window.parent->firstChild, window.parent->lastChild, window, above);
        return;
    }
    // Topmost windows stay above all others.
    DesktopWindow* lastTopmost = LastTopmost(desktop);
    const bool isAmongTopmost = !above || above->extendedStyle & WS_EX_TOPMOST;
    if (window.extendedStyle & WS_EX_TOPMOST ? !isAmongTopmost : isAmongTopmost)
        above = lastTopmost;
    Link(desktop.firstTop, desktop.lastTop, window, above);
}

void TakeOut(Desktop& desktop, DesktopWindow& window)
{
    DesktopWindow*& first = window.parent ? window.parent->firstChild : desktop.firstTop;
    DesktopWindow*& last = window.parent ? window.parent->lastChild : desktop.lastTop;
    (window.above ? window.above->below : first) = window.below;
    (window.below ? window.below->above : last) = window.above;
    window.above = window.below = nullptr;
}

void SetState(HWND window, std::unique_ptr<WindowState> state)
{
    DesktopAccess desktop;
    if (DesktopWindow* found = desktop->Find(window))
        std::swap(found->state, state);
}

LRESULT CallProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam)
{
    WNDPROC procedure;
    {
        DesktopAccess desktop;
        DesktopWindow* found = desktop->Find(window);
        if (!found)
            return 0;
        procedure = found->procedure;
    }
    return procedure ? procedure(window, message, wParam, lParam) : 0;
}
