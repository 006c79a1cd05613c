#pragma once

#include "memory/CharString.h"
#include "memory/TracedPointer.h"
#include "player/input/HostMenuInterface.h"
#include "vm/Lists.h"

#include "windows.h"

class CorePlayer;
class MenuItemObject;

// The menus that scripts make.
class MenuObject : public HostMenuInterface {
public:
    static MenuObject* Make(CorePlayer& player);
    static MenuObject* Of(HMENU menu); // null for menus of the program's own
    ~MenuObject() override;

    HMENU Handle(); // made on first use
    // The window that has it as its menu bar; null: none any more.
    void AttachTo(HWND window) { m_window = window; }
    void RedrawBar(); // of the window that it, or the menu it hangs in, belongs to

    HostMenuInterface* GetParentMenu() override;
    int GetItemCount() override;
    bool AddItemAt(HostMenuItemInterface* item, int index) override;
    HostMenuItemInterface* GetItemAt(int index) override;
    HostMenuItemInterface* RemoveItemAt(int index) override;
    bool Display(StageHostHooks* stage, double x, double y) override;

private:
    friend class MenuItemObject;

    explicit MenuObject(CorePlayer& player);
    bool Contains(const HostMenuInterface* menu); // itself, or below it
    HMENU CopyOf(int depth);

    CorePlayer& m_player;
    HMENU m_handle = nullptr;
    HWND m_window = nullptr;
    CountedPointer<MenuItemObject> m_owner; // whose submenu it is
    RCList<MenuItemObject> m_items;
};

class MenuItemObject : public HostMenuItemInterface {
public:
    static MenuItemObject* Make(CorePlayer& player, bool separator);
    ~MenuItemObject() override;

    HostMenuInterface* GetMenu() override { return m_menu; }
    bool IsSeparator() override { return m_info.fType & MFT_SEPARATOR; }
    bool IsEnabled() override { return !(m_info.fState & MFS_GRAYED); }
    void SetEnabled(bool enabled) override { SetState(MFS_GRAYED, !enabled); }
    bool IsChecked() override { return m_info.fState & MFS_CHECKED; }
    void SetChecked(bool checked) override { SetState(MFS_CHECKED, checked); }
    const char* GetLabel() override { return m_label.Text(); }
    void SetLabel(const char* label) override;
    VMObject* GetData() override { return m_data; }
    void SetData(VMObject* data) override { m_data = data; }
    HostMenuInterface* GetSubmenu() override { return m_submenu; }
    void SetSubmenu(HostMenuInterface* menu) override;
    void Select(bool byUser) override;

private:
    friend class MenuObject;

    explicit MenuItemObject(bool separator);
    void SetState(UINT bits, bool on);
    void Apply(); // to the menu that holds it

    CountedPointer<MenuObject> m_menu;
    CountedPointer<MenuObject> m_submenu;
    CountedPointer<VMObject> m_data;
    CharString m_label;
    char16_t* m_wideLabel = nullptr;
    MENUITEMINFOW m_info = {};
};

// The numbers by which the system reports the items of all menus.
class MenuCommandTable {
public:
    static MenuCommandTable& Get();

    uint16_t Allocate(MenuItemObject* item); // the number freed last comes first; 0 when all are taken
    void Free(uint16_t id);
    MenuItemObject* Lookup(uint16_t id) const; // null for a free one

private:
    static constexpr int kNumbers = 0x10000;

    MenuItemObject* m_items[kNumbers] = {};
    uint16_t m_freed[kNumbers] = {}; // a stack
    int m_freedCount = 0;
    int m_next = 1;
};

// Runs the item with this number; false when there is none.
bool HandleMenuCommand(uint16_t id);

// Shows a popup at a pixel of the player's window; answers the command chosen, or 0.
int TrackPopup(CorePlayer& player, HMENU popup, int x, int y);
