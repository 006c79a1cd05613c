#include "platform/desktop/MenuBar.h"

#include "platform/desktop/Controls.h"
#include "platform/desktop/Menus.h"

#include <algorithm>

namespace {

constexpr int kSideGap = 8; // of an item, on each side of its name
constexpr int kTopGap = 3;

// The fields of a bar's items, in the window.
std::vector<RECT> LayOut(const std::vector<MenuItem>& items, int width)
{
    std::vector<RECT> fields;
    const HDC dc = CreateCompatibleDC(nullptr);
    SelectObject(dc, GetStockObject(DEFAULT_GUI_FONT));
    POINT corner = {};
    for (const MenuItem& each : items) {
        RECT text = {};
        const int height = DrawTextW(dc, each.text.c_str(), -1, &text, DT_SINGLELINE | DT_CALCRECT) + 2 * kTopGap;
        const int itemWidth = int(text.right) + 2 * kSideGap;
        if (corner.x > 0 && corner.x + itemWidth > width)
            corner = { 0, corner.y + height };
        fields.push_back({ corner.x, corner.y, corner.x + itemWidth, corner.y + height });
        corner.x += itemWidth;
    }
    DeleteDC(dc);
    return fields;
}

// On the screen; empty when there is no such item.
RECT FieldOf(HWND window, int item)
{
    RECT rect = {};
    GetWindowRect(window, &rect);
    const std::vector<RECT> fields = LayOut(ItemsOf(GetMenu(window)), int(rect.right - rect.left));
    if (item < 0 || item >= int(fields.size()))
        return {};
    RECT field = fields[size_t(item)];
    OffsetRect(&field, int(rect.left), int(rect.top));
    return field;
}

// What a bar shows of its item; a copy, without anything to free.
struct BarItem {
    HMENU popup = nullptr;
    UINT id = 0;
    bool isGrey = true;
};

BarItem ItemOf(HWND window, int index)
{
    const std::vector<MenuItem> items = ItemsOf(GetMenu(window));
    if (index < 0 || index >= int(items.size()))
        return {};
    const MenuItem& item = items[size_t(index)];
    return { item.popup, item.id, item.IsGrey() };
}

void ShowOpen(HWND window, int item, bool isOpen)
{
    {
        const ObjectRef<DesktopMenu> menu = FindDesktopObject<DesktopMenu>(GetMenu(window));
        DesktopAccess desktop;
        if (!menu || item >= int(menu->items.size()))
            return;
        UINT& state = menu->items[size_t(item)].state;
        state = isOpen ? state | MFS_HILITE : state & ~MFS_HILITE;
    }
    const HDC dc = GetWindowDC(window);
    PaintMenuBar(window, dc);
    ReleaseDC(window, dc);
}

// From one menu of the bar to the next, until one is left for good.
void Track(HWND window, int index, UINT flags)
{
    SendMessageW(window, WM_ENTERMENULOOP, FALSE, 0);
    SendMessageW(window, WM_INITMENU, reinterpret_cast<WPARAM>(GetMenu(window)), 0);
    UINT command = 0;
    while (index >= 0 && !command) {
        const BarItem item = ItemOf(window, index);
        if (item.isGrey)
            break;
        if (!item.popup) {
            command = item.id;
            break;
        }
        ShowOpen(window, index, true);
        SendMessageW(window, WM_MENUSELECT, WPARAM(DWORD(MAKELONG(index, MF_POPUP | MF_HILITE))),
            reinterpret_cast<LPARAM>(GetMenu(window)));
        const MenuAnswer answer = RunMenu(window, item.popup, FieldOf(window, index), flags, index);
        ShowOpen(window, index, false);
        command = answer.id;
        index = answer.nextItem;
        flags = answer.isByKeyboard ? kByKeyboard : 0;
    }
    SendMessageW(window, WM_EXITMENULOOP, FALSE, 0);
    if (command)
        PostMessageW(window, WM_COMMAND, command, 0);
}

} // namespace

int MenuBarItemAt(HWND window, POINT point)
{
    RECT rect = {};
    GetWindowRect(window, &rect);
    const std::vector<RECT> fields = LayOut(ItemsOf(GetMenu(window)), int(rect.right - rect.left));
    const POINT inside = { point.x - rect.left, point.y - rect.top };
    const auto found = std::ranges::find_if(fields, [=](const RECT& each) { return PtInRect(&each, inside); });
    return found == fields.end() ? -1 : int(found - fields.begin());
}

int MenuBarHeight(HMENU menu, int width)
{
    const std::vector<RECT> fields = LayOut(ItemsOf(menu), width);
    return fields.empty() ? 0 : int(fields.back().bottom);
}

void PaintMenuBar(HWND window, HDC dc)
{
    RECT rect = {};
    GetWindowRect(window, &rect);
    const int width = int(rect.right - rect.left);
    const std::vector<MenuItem> items = ItemsOf(GetMenu(window));
    const std::vector<RECT> fields = LayOut(items, width);
    if (fields.empty())
        return;
    const RECT bar = { 0, 0, width, fields.back().bottom };
    FillRect(dc, &bar, reinterpret_cast<HBRUSH>(uintptr_t(COLOR_MENU + 1)));
    SelectObject(dc, GetStockObject(DEFAULT_GUI_FONT));
    SetBkMode(dc, TRANSPARENT);
    for (size_t i = 0; i < items.size(); i++) {
        RECT field = fields[i];
        const bool isOpen = items[i].state & MFS_HILITE;
        if (isOpen)
            FillRect(dc, &field, reinterpret_cast<HBRUSH>(uintptr_t(COLOR_HIGHLIGHT + 1)));
        SetTextColor(dc, items[i].IsGrey() ? RGB(140, 140, 140) : isOpen ? RGB(255, 255, 255) : RGB(0, 0, 0));
        DrawTextW(dc, items[i].text.c_str(), -1, &field, DT_SINGLELINE | DT_CENTER | DT_VCENTER);
    }
}

void TrackMenuBar(HWND window, POINT point)
{
    const int item = MenuBarItemAt(window, point);
    if (item >= 0 && CanAnyoneAnswer())
        Track(window, item, 0);
}

bool TrackMenuBar(HWND window, WCHAR letter)
{
    const std::vector<MenuItem> items = ItemsOf(GetMenu(window));
    const int item = letter || items.empty() ? FindMenuLetter(items, letter) : 0;
    if (item >= 0 && CanAnyoneAnswer())
        Track(window, item, kByKeyboard);
    return item >= 0;
}
