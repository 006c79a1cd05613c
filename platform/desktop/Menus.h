#pragma once

#include "platform/desktop/Objects.h"
#include "winuser.h"

#include <string>
#include <vector>

struct MenuItem {
    std::u16string text;
    UINT type = MFT_STRING;
    UINT state = 0; // MFS_...
    UINT id = 0;
    HMENU popup = nullptr;
    ULONG_PTR data = 0;

    bool IsSeparator() const { return type & MFT_SEPARATOR; }
    bool IsGrey() const { return state & MFS_GRAYED; }
};

// Read and changed only under the desktop's lock.
class DesktopMenu : public DesktopObject {
public:
    static constexpr DesktopType kType = DesktopType::Menu;

    DesktopMenu()
        : DesktopObject(kType)
    {
    }

    std::vector<MenuItem> items;
    ULONG_PTR data = 0;
};

// A copy: the program may change or destroy the menu meanwhile. Empty for a bad handle.
std::vector<MenuItem> ItemsOf(HMENU menu);
// The item with a letter underlined; -1 for none.
int FindMenuLetter(const std::vector<MenuItem>& items, WCHAR letter);

// ---- menus on the screen

// Among the flags: the window's own menu, the one of its frame.
constexpr UINT kWindowMenu = 0x10000;
// And that the keyboard has opened it, which begins with the first item.
constexpr UINT kByKeyboard = 0x20000;

struct MenuAnswer {
    UINT id = 0;               // of the chosen item; 0 for none
    int nextItem = -1;         // of the menu bar, when the user went on to another menu
    bool isByKeyboard = false; // how the item was chosen
};

// Runs until the popup is closed. field: on the screen, what it lies below, or above
// when there is no room. barItem: of the menu bar it hangs on; -1: a menu of its own.
MenuAnswer RunMenu(HWND owner, HMENU menu, RECT field, UINT flags, int barItem);
// What a popup shows; without items the window is none. On its thread.
struct MenuView {
    std::vector<MenuItem> items;
    std::vector<RECT> places; // on the screen
    int hot = -1;
};
MenuView ViewOfMenu(HWND popup);
void TurnToMenuItem(HWND popup, int index);
void ChooseMenuItem(HWND popup, int index); // as a click does
constexpr char16_t kMenuClass[] = u"#32768";

// Of the popups.
LRESULT CALLBACK MenuProcedure(HWND window, UINT message, WPARAM wParam, LPARAM lParam);

// The item of a window's menu bar at a point of the screen; -1 for none.
int MenuBarItemAt(HWND window, POINT point);
