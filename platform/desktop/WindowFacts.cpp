#include "ScreenChanges.h"
#include "platform/desktop/ClipRegion.h"
#include "platform/desktop/Display.h"
#include "platform/desktop/Guests.h"
#include "platform/desktop/MessageQueue.h"
#include "platform/desktop/Others.h"
#include "platform/desktop/Painting.h"
#include "platform/kernel/Text.h"

#include <algorithm>
#include <cstring>

// What can be asked of a window, and the words kept with it.

namespace {

// Calls answer(window) under the lock; its result, or failed when there is no such window.
template <class Result, class Answer> Result Ask(HWND handle, Result failed, Answer answer)
{
    DesktopAccess desktop;
    DesktopWindow* window = desktop->Find(handle);
    return window ? Result(answer(*desktop, *window)) : failed;
}

HWND HandleOf(const DesktopWindow* window)
{
    return window ? window->handle : nullptr;
}

// What shows of a new style.
void StyleChanged(Desktop& desktop, DesktopWindow& window, DWORD old, bool isExtended)
{
    if (!window.IsTopLevel())
        return;
    if (isExtended && (old ^ window.extendedStyle) & WS_EX_LAYERED) {
        window.hasLayerAttributes = false;
        window.layerKey = CLR_INVALID;
        window.layerAlpha = 255;
    }
    if (!isExtended && (old ^ window.style) & WS_VISIBLE)
        Invalidate(desktop, window, nullptr, true);
    const unsigned forNewOne = isExtended ? kTitleChanged | kIconChanged : 0; // some styles need another one there
    ShowChange(window, kStyleChanged | kShownChanged | kPixelsChanged | forNewOne);
}

bool IsStyle(int index)
{
    return index == GWL_STYLE || index == GWL_EXSTYLE;
}

// A place in the extra bytes; null, with the last error, outside of them.
BYTE* ExtraPlace(DesktopWindow& window, int index)
{
    if (index >= 0 && size_t(index) + sizeof(LONG_PTR) <= window.extra.size())
        return window.extra.data() + index;
    SetLastError(ERROR_INVALID_INDEX);
    return nullptr;
}

LONG_PTR ReadValue(DesktopWindow& window, int index)
{
    LONG_PTR value = 0;
    switch (index) {
    case GWL_STYLE:
        return window.style;
    case GWL_EXSTYLE:
        return window.extendedStyle;
    case GWLP_WNDPROC:
        return reinterpret_cast<LONG_PTR>(window.procedure);
    case GWLP_HINSTANCE:
        return reinterpret_cast<LONG_PTR>(window.instance);
    case GWLP_HWNDPARENT:
        return reinterpret_cast<LONG_PTR>(window.parent ? window.parent->handle : window.owner);
    case GWLP_ID:
        return window.id;
    case GWLP_USERDATA:
        return window.userData;
    default:
        if (const BYTE* place = ExtraPlace(window, index))
            memcpy(&value, place, sizeof value);
        return value;
    }
}

void WriteValue(Desktop& desktop, DesktopWindow& window, int index, LONG_PTR value)
{
    switch (index) {
    case GWL_STYLE: {
        const DWORD old = std::exchange(window.style, DWORD(value));
        StyleChanged(desktop, window, old, false);
        break;
    }
    case GWL_EXSTYLE: {
        // Only SetWindowPos() changes which windows are topmost: it moves the window as well.
        const DWORD topmost = window.extendedStyle & WS_EX_TOPMOST;
        const DWORD old = std::exchange(window.extendedStyle, (DWORD(value) & ~WS_EX_TOPMOST) | topmost);
        StyleChanged(desktop, window, old, true);
        break;
    }
    case GWLP_WNDPROC:
        window.procedure = reinterpret_cast<WNDPROC>(value);
        break;
    case GWLP_HINSTANCE:
        window.instance = reinterpret_cast<HINSTANCE>(value);
        break;
    case GWLP_HWNDPARENT:
        if (window.IsTopLevel()) {
            window.owner = reinterpret_cast<HWND>(value);
            ShowChange(window, kStyleChanged);
        }
        break;
    case GWLP_ID:
        window.id = value;
        break;
    case GWLP_USERDATA:
        window.userData = value;
        break;
    default:
        if (BYTE* place = ExtraPlace(window, index))
            memcpy(place, &value, sizeof value);
    }
}

} // namespace

LONG_PTR WINAPI GetWindowLongPtrW(HWND handle, int index)
{
    return Ask(handle, LONG_PTR(0), [=](Desktop&, DesktopWindow& window) { return ReadValue(window, index); });
}

LONG_PTR WINAPI SetWindowLongPtrW(HWND handle, int index, LONG_PTR value)
{
    STYLESTRUCT styles {};
    if (IsStyle(index)) {
        styles = { DWORD(GetWindowLongPtrW(handle, index)), DWORD(value) };
        SendMessageW(handle, WM_STYLECHANGING, WPARAM(index), reinterpret_cast<LPARAM>(&styles));
        value = styles.styleNew;
    }
    const LONG_PTR old = Ask(handle, LONG_PTR(0), [=](Desktop& desktop, DesktopWindow& window) {
        if (window.IsForeign() && !(IsGuest(window) && index == GWLP_WNDPROC)) {
            SetLastError(ERROR_ACCESS_DENIED);
            return LONG_PTR(0);
        }
        const LONG_PTR before = ReadValue(window, index);
        WriteValue(desktop, window, index, value);
        return before;
    });
    if (IsStyle(index))
        SendMessageW(handle, WM_STYLECHANGED, WPARAM(index), reinterpret_cast<LPARAM>(&styles));
    return old;
}

BOOL WINAPI GetWindowRect(HWND handle, LPRECT rect)
{
    return Ask(handle, FALSE, [=](Desktop&, DesktopWindow& window) {
        const POINT origin = window.parent ? ClientOrigin(*window.parent) : POINT {};
        *rect = Moved(window.rect, origin.x, origin.y);
        return TRUE;
    });
}

RECT PlaceWithFrame(HWND handle)
{
    return Ask(handle, RECT {}, [](Desktop&, DesktopWindow& window) { return Union(window.rect, window.frame); });
}

BOOL WINAPI GetClientRect(HWND handle, LPRECT rect)
{
    return Ask(handle, FALSE, [=](Desktop&, DesktopWindow& window) {
        *rect = window.ClientArea();
        return TRUE;
    });
}

BOOL WINAPI GetWindowInfo(HWND handle, PWINDOWINFO information)
{
    return Ask(handle, FALSE, [=](Desktop& desktop, DesktopWindow& window) {
        const DWORD size = information->cbSize;
        *information = {};
        information->cbSize = size;
        const POINT origin = ClientOrigin(window);
        information->rcClient = Moved(window.ClientArea(), origin.x, origin.y);
        information->rcWindow = Moved(
            { 0, 0, window.Width(), window.Height() }, origin.x - window.client.left, origin.y - window.client.top);
        information->dwStyle = window.style;
        information->dwExStyle = window.extendedStyle;
        information->dwWindowStatus = desktop.active == handle ? WS_ACTIVECAPTION : 0;
        information->cxWindowBorders = information->cyWindowBorders = UINT(window.client.left);
        information->atomWindowType = window.windowClass ? window.windowClass->atom : 0;
        information->wCreatorVersion = 0x0601;
        return TRUE;
    });
}

BOOL WINAPI IsWindow(HWND handle)
{
    DesktopAccess desktop;
    return desktop->Known(handle) != nullptr;
}

BOOL WINAPI IsWindowVisible(HWND handle)
{
    return Ask(handle, FALSE, [](Desktop&, DesktopWindow& window) {
        const DesktopWindow* each = &window;
        while (each && each->style & WS_VISIBLE)
            each = each->parent;
        return !each;
    });
}

BOOL WINAPI IsIconic(HWND handle)
{
    return (GetWindowLongPtrW(handle, GWL_STYLE) & WS_MINIMIZE) != 0;
}

BOOL WINAPI IsZoomed(HWND handle)
{
    return (GetWindowLongPtrW(handle, GWL_STYLE) & WS_MAXIMIZE) != 0;
}

BOOL WINAPI ClientToScreen(HWND handle, LPPOINT point)
{
    return Ask(handle, FALSE, [=](Desktop&, DesktopWindow& window) {
        const POINT origin = ClientOrigin(window);
        *point = { point->x + origin.x, point->y + origin.y };
        return TRUE;
    });
}

BOOL WINAPI ScreenToClient(HWND handle, LPPOINT point)
{
    return Ask(handle, FALSE, [=](Desktop&, DesktopWindow& window) {
        const POINT origin = ClientOrigin(window);
        *point = { point->x - origin.x, point->y - origin.y };
        return TRUE;
    });
}

HWND WINAPI GetAncestor(HWND handle, UINT which)
{
    return Ask(handle, HWND(nullptr), [=](Desktop& desktop, DesktopWindow& window) {
        if (which == GA_PARENT)
            return HandleOf(window.parent);
        DesktopWindow* root = &TopLevelOf(window);
        if (which == GA_ROOTOWNER) {
            // Owners could be set in a circle; no chain is longer than there are windows.
            for (int i = 0; i < desktop.windowCount; i++) {
                if (DesktopWindow* owner = desktop.Known(root->owner))
                    root = &TopLevelOf(*owner);
            }
        }
        return root->handle;
    });
}

HWND WINAPI GetParent(HWND handle)
{
    return Ask(handle, HWND(nullptr),
        [](Desktop&, DesktopWindow& window) { return window.parent ? window.parent->handle : window.owner; });
}

HWND WINAPI GetWindow(HWND handle, UINT which)
{
    return Ask(handle, HWND(nullptr), [=](Desktop& desktop, DesktopWindow& window) -> HWND {
        switch (which) {
        case GW_HWNDFIRST:
            return HandleOf(window.parent ? window.parent->firstChild : desktop.firstTop);
        case GW_HWNDLAST:
            return HandleOf(window.parent ? window.parent->lastChild : desktop.lastTop);
        case GW_HWNDNEXT:
            return HandleOf(window.below);
        case GW_HWNDPREV:
            return HandleOf(window.above);
        case GW_OWNER:
            return window.owner;
        case GW_CHILD:
            return HandleOf(window.firstChild);
        default:
            SetLastError(ERROR_INVALID_PARAMETER);
            return nullptr;
        }
    });
}

BOOL WINAPI EnumWindows(WNDENUMPROC procedure, LPARAM parameter)
{
    WaitForOthers();
    WindowHandles windows;
    {
        DesktopAccess desktop;
        for (const DesktopWindow* each = desktop->firstTop; each; each = each->below)
            windows.Add(each->handle);
    }
    for (int i = 0; i < windows.count; i++) {
        if (IsWindow(windows[i]) && !procedure(windows[i], parameter))
            return FALSE;
    }
    return TRUE;
}

DWORD WINAPI GetWindowThreadProcessId(HWND handle, LPDWORD processId)
{
    return Ask(handle, DWORD(0), [=](Desktop&, DesktopWindow& window) {
        if (processId)
            *processId = window.processId;
        // Nobody can address the threads of other programs; they only must have one.
        return window.queue ? window.queue->threadId : window.processId;
    });
}

BOOL WINAPI EnableWindow(HWND handle, BOOL enable)
{
    const DWORD style = DWORD(GetWindowLongPtrW(handle, GWL_STYLE));
    const bool wasDisabled = style & WS_DISABLED;
    if (wasDisabled == !enable)
        return wasDisabled;
    const bool isKnown = Ask(handle, false, [=](Desktop&, DesktopWindow& window) {
        window.style ^= WS_DISABLED;
        return true;
    });
    if (!isKnown)
        return FALSE;
    if (!enable) {
        SendMessageW(handle, WM_CANCELMODE, 0, 0);
        if (GetFocus() == handle)
            SetFocus(nullptr);
    }
    SendMessageW(handle, WM_ENABLE, WPARAM(enable), 0);
    return wasDisabled;
}

// ---- texts

int WINAPI GetWindowTextW(HWND handle, LPWSTR text, int size)
{
    if (size <= 0)
        return 0;
    *text = 0;
    bool isOwn = false;
    const int length = Ask(handle, 0, [&](Desktop&, DesktopWindow& window) {
        isOwn = window.queue && window.queue == OwnQueueIfAny();
        const size_t copied = std::min(window.title.size(), size_t(size) - 1);
        std::copy_n(window.title.data(), copied, text);
        text[copied] = 0;
        return int(copied);
    });
    // Controls keep their text themselves. Other threads are not kept waiting for.
    return isOwn ? int(SendMessageW(handle, WM_GETTEXT, WPARAM(size), reinterpret_cast<LPARAM>(text))) : length;
}

BOOL WINAPI SetWindowTextW(HWND handle, LPCWSTR text)
{
    return IsWindow(handle) && SendMessageW(handle, WM_SETTEXT, 0, reinterpret_cast<LPARAM>(text));
}

// ---- properties

HANDLE WINAPI GetPropW(HWND handle, LPCWSTR name)
{
    return Ask(handle, HANDLE(nullptr), [=](Desktop&, DesktopWindow& window) {
        const auto found = window.properties.find(FoldCase(name));
        return found == window.properties.end() ? nullptr : found->second;
    });
}

BOOL WINAPI SetPropW(HWND handle, LPCWSTR name, HANDLE value)
{
    return Ask(handle, FALSE, [=](Desktop&, DesktopWindow& window) {
        window.properties[FoldCase(name)] = value;
        return TRUE;
    });
}

HANDLE WINAPI RemovePropW(HWND handle, LPCWSTR name)
{
    return Ask(handle, HANDLE(nullptr), [=](Desktop&, DesktopWindow& window) -> HANDLE {
        const auto node = window.properties.extract(FoldCase(name));
        return node ? node.mapped() : nullptr;
    });
}

UINT WINAPI RegisterWindowMessageW(LPCWSTR name)
{
    constexpr UINT kFirst = 0xC000;
    constexpr UINT kLast = 0xFFFF;
    static std::vector<std::u16string>* names = new std::vector<std::u16string>;
    const std::u16string folded = FoldCase(View(name));
    DesktopAccess desktop; // also guards the names
    auto found = std::ranges::find(*names, folded);
    if (found == names->end()) {
        if (folded.empty() || names->size() > kLast - kFirst)
            return 0;
        found = names->insert(found, folded);
    }
    return kFirst + UINT(found - names->begin());
}

BOOL WINAPI FlashWindowEx(const FLASHWINFO* information)
{
    DesktopAccess desktop;
    DesktopWindow* window = desktop->Find(information->hwnd);
    if (!window)
        return FALSE;
    const bool wasActive = desktop->active == window->handle;
    const bool isWanted = information->dwFlags & FLASHW_ALL && !wasActive;
    Order({ .kind = DisplayOrder::Flash, .window = window->handle, .isOn = isWanted });
    return wasActive;
}
