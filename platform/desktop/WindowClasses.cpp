#include "platform/desktop/Desktop.h"
#include "platform/desktop/SystemClasses.h"
#include "platform/desktop/WindowTree.h"
#include "platform/kernel/Text.h"

#include <algorithm>

namespace {

constexpr ATOM kFirstAtom = 0xC000;

WindowClass* FindByName(Desktop& desktop, const std::u16string& folded)
{
    const auto found
        = std::ranges::find_if(desktop.classes, [&](const auto& each) { return FoldCase(each->name) == folded; });
    return found == desktop.classes.end() ? nullptr : found->get();
}

ATOM FreeAtom(const Desktop& desktop)
{
    ATOM atom = kFirstAtom;
    while (std::ranges::any_of(desktop.classes, [=](const auto& each) { return each->atom == atom; }))
        atom++;
    return atom;
}

ATOM Register(Desktop& desktop, const WNDCLASSEXW& given)
{
    auto made = std::make_unique<WindowClass>();
    made->name = View(given.lpszClassName);
    made->atom = FreeAtom(desktop);
    made->style = given.style;
    made->procedure = given.lpfnWndProc;
    made->extraSize = std::max(given.cbWndExtra, 0);
    made->instance = given.hInstance;
    made->icon = given.hIcon;
    made->smallIcon = given.hIconSm;
    made->cursor = given.hCursor;
    made->background = given.hbrBackground;
    desktop.classes.push_back(std::move(made));
    return desktop.classes.back()->atom;
}

} // namespace

WindowClass* FindWindowClass(Desktop& desktop, LPCWSTR name)
{
    WindowClass* found = nullptr;
    if (IS_INTRESOURCE(name)) {
        const auto hasAtom = [=](const auto& each) { return each->atom == ATOM(ULONG_PTR(name)); };
        const auto place = std::ranges::find_if(desktop.classes, hasAtom);
        found = place == desktop.classes.end() ? nullptr : place->get();
    } else {
        const std::u16string folded = FoldCase(name);
        found = FindByName(desktop, folded);
        if (!found) {
            // The system's own classes exist from their first use on.
            if (const WNDCLASSEXW* system = FindSystemClass(folded)) {
                Register(desktop, *system);
                found = desktop.classes.back().get();
            }
        }
    }
    if (!found)
        SetLastError(ERROR_CANNOT_FIND_WND_CLASS);
    return found;
}

ATOM WINAPI RegisterClassExW(const WNDCLASSEXW* given)
{
    if (!given->lpfnWndProc || IS_INTRESOURCE(given->lpszClassName) || !*given->lpszClassName) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return 0;
    }
    const std::u16string folded = FoldCase(given->lpszClassName);
    DesktopAccess desktop;
    if (FindByName(*desktop, folded) || FindSystemClass(folded)) {
        SetLastError(ERROR_CLASS_ALREADY_EXISTS);
        return 0;
    }
    return Register(*desktop, *given);
}

BOOL WINAPI UnregisterClassW(LPCWSTR name, HINSTANCE)
{
    DesktopAccess desktop;
    const WindowClass* found = FindWindowClass(*desktop, name);
    if (!found)
        return FALSE;
    if (found->windowCount > 0) {
        SetLastError(ERROR_CLASS_HAS_WINDOWS);
        return FALSE;
    }
    std::erase_if(desktop->classes, [=](const auto& each) { return each.get() == found; });
    return TRUE;
}
