#include "platform/desktop/Painting.h"

#include "platform/desktop/DeviceContext.h"
#include "platform/desktop/Display.h"
#include "platform/desktop/MessageQueue.h"

#include <algorithm>

namespace {

bool HasFrame(const DesktopWindow& window)
{
    return window.Width() != window.ClientWidth() || window.Height() != window.ClientHeight();
}

bool HasToPaint(const DesktopWindow& window)
{
    return !IsEmpty(window.updateArea) || window.frameUpdate;
}

DesktopWindow* FindToPaint(
    Desktop& desktop, DesktopWindow* first, const MessageQueue& queue, const MessageFilter& filter)
{
    for (DesktopWindow* each = first; each; each = each->below) {
        if (!(each->style & WS_VISIBLE) || each->style & WS_MINIMIZE)
            continue;
        if (each->queue == &queue && HasToPaint(*each) && Accepts(desktop, filter, each->handle, WM_PAINT))
            return each;
        if (DesktopWindow* child = FindToPaint(desktop, each->firstChild, queue, filter))
            return child;
    }
    return nullptr;
}

struct PaintJob {
    RECT area;
    bool erase;
    bool frame;
};

// Empties the area: what is invalidated from now on is for the next time.
bool BeginJob(HWND handle, PaintJob& job)
{
    DesktopAccess desktop;
    DesktopWindow* window = desktop->Find(handle);
    if (!window)
        return false;
    job.area = std::exchange(window->updateArea, {});
    job.erase = std::exchange(window->eraseUpdate, false);
    job.frame = std::exchange(window->frameUpdate, false);
    return true;
}

// One that is still there belongs to painting that was left by longjmp.
void KeepPaintContext(HWND window, HDC context)
{
    DesktopAccess desktop;
    DesktopWindow* found = desktop->Known(window);
    const HDC left = found ? std::exchange(found->paintContext, context) : nullptr;
    if (left)
        RemoveHandle(left, ObjectKind::Desktop);
}

bool NeedsUpdate(HWND handle, HWND& firstChild, HWND& next)
{
    DesktopAccess desktop;
    const DesktopWindow* window = desktop->Known(handle);
    firstChild = window && window->firstChild ? window->firstChild->handle : nullptr;
    next = window && window->below ? window->below->handle : nullptr;
    return window && IsShown(*window) && HasToPaint(*window);
}

// Parents first: they may paint over their children.
void UpdateTree(HWND window, bool withSiblings)
{
    while (window) {
        HWND child;
        HWND next;
        if (NeedsUpdate(window, child, next))
            SendMessageW(window, WM_PAINT, 0, 0);
        UpdateTree(child, true);
        window = withSiblings ? next : nullptr;
    }
}

} // namespace

void Invalidate(Desktop& desktop, DesktopWindow& window, const RECT* rect, bool erase)
{
    if (!IsShown(window))
        return;
    const RECT area = rect ? Intersection(*rect, window.ClientArea()) : window.ClientArea();
    if (IsEmpty(area))
        return;
    window.updateArea = Union(window.updateArea, area);
    window.eraseUpdate |= erase;
    if (!(window.style & WS_CLIPCHILDREN)) {
        for (DesktopWindow* child = window.firstChild; child; child = child->below) {
            if (!IsEmpty(Intersection(area, child->rect)))
                InvalidateFrame(*child);
            const RECT inside
                = Moved(area, -child->rect.left - child->client.left, -child->rect.top - child->client.top);
            Invalidate(desktop, *child, &inside, true);
        }
    }
    if (window.queue)
        Notify(*window.queue, QS_PAINT);
}

void InvalidateFrame(DesktopWindow& window)
{
    if (!HasFrame(window) || !IsShown(window))
        return;
    window.frameUpdate = true;
    if (window.queue)
        Notify(*window.queue, QS_PAINT);
}

DesktopWindow* NextToPaint(Desktop& desktop, const MessageQueue& queue, const MessageFilter& filter)
{
    return FindToPaint(desktop, desktop.firstTop, queue, filter);
}

uint32_t BackgroundPixel(const DesktopWindow& window)
{
    // A layered window that brings its own alpha shows nothing at first.
    if (window.extendedStyle & WS_EX_LAYERED && !window.hasLayerAttributes)
        return 0;
    bool isHollow = true;
    const COLORREF colour = window.windowClass ? BrushColour(window.windowClass->background, isHollow) : 0;
    return PixelOf(isHollow ? SystemColour(COLOR_WINDOW) : colour);
}

void FitStore(DesktopWindow& window)
{
    if (window.Width() <= 0 || window.Height() <= 0)
        return;
    const std::shared_ptr<WindowStore> old = window.store;
    if (old && old->Fits(window.Width(), window.Height()))
        return;
    auto store = std::make_shared<WindowStore>(window.Width(), window.Height());
    if (!store->IsValid())
        return;
    const uint32_t background = BackgroundPixel(window);
    for (int y = 0; y < store->Height(); y++) {
        uint32_t* row = store->Row(y);
        const int kept = old && y < old->Height() ? std::min(old->Width(), store->Width()) : 0;
        if (kept)
            std::copy_n(old->Row(y), kept, row);
        std::fill(row + kept, row + store->Width(), background);
    }
    window.store = std::move(store);
    AddDamage(window, { 0, 0, window.Width(), window.Height() });
}

BOOL WINAPI InvalidateRect(HWND window, const RECT* rect, BOOL erase)
{
    DesktopAccess desktop;
    DesktopWindow* found = desktop->Find(window);
    if (!found)
        return FALSE;
    Invalidate(*desktop, *found, rect, erase);
    return TRUE;
}

BOOL WINAPI ValidateRect(HWND window, const RECT* rect)
{
    DesktopAccess desktop;
    DesktopWindow* found = desktop->Find(window);
    if (!found)
        return FALSE;
    // The area is one rectangle: what remains of it is the same as long as it isn't a smaller one.
    ClipRegion area(found->updateArea);
    area.Subtract(rect ? *rect : found->updateArea);
    found->updateArea = area.Bounds();
    if (area.IsEmpty())
        found->eraseUpdate = found->frameUpdate = false;
    return TRUE;
}

BOOL WINAPI UpdateWindow(HWND window)
{
    if (!IsWindow(window))
        return FALSE;
    UpdateTree(window, false);
    return TRUE;
}

HDC WINAPI BeginPaint(HWND window, LPPAINTSTRUCT paint)
{
    PaintJob job;
    *paint = {};
    if (!BeginJob(window, job))
        return nullptr;
    if (job.frame)
        SendMessageW(window, WM_NCPAINT, 1, 0);
    paint->hdc = OpenPaintContext(window, job.area);
    KeepPaintContext(window, paint->hdc);
    paint->rcPaint = job.area;
    if (paint->hdc && job.erase && !IsEmpty(job.area))
        paint->fErase = !SendMessageW(window, WM_ERASEBKGND, reinterpret_cast<WPARAM>(paint->hdc), 0);
    return paint->hdc;
}

BOOL WINAPI EndPaint(HWND window, const PAINTSTRUCT* paint)
{
    {
        DesktopAccess desktop;
        if (DesktopWindow* found = desktop->Known(window))
            found->paintContext = nullptr;
    }
    ReleaseDC(window, paint->hdc);
    return TRUE;
}
