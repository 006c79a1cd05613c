#include "platform/desktop/Menus.h"
#include "platform/kernel/Resources.h"

#include <span>

namespace {

class AcceleratorsObject : public DesktopObject {
public:
    static constexpr DesktopType kType = DesktopType::Accelerators;

    explicit AcceleratorsObject(std::span<const AcceleratorResource> keys)
        : DesktopObject(kType)
        , keys(keys)
    {
    }

    const std::span<const AcceleratorResource> keys; // in the program itself
};

bool Matches(const AcceleratorResource& accelerator, const MSG& message)
{
    const bool isKey = message.message == WM_KEYDOWN || message.message == WM_SYSKEYDOWN;
    if (accelerator.key != message.wParam || isKey != bool(accelerator.flags & FVIRTKEY))
        return false;
    if (!isKey) // a character: only Alt is not part of it
        return (message.message == WM_SYSCHAR) == bool(accelerator.flags & FALT);
    const struct {
        int key;
        BYTE flag;
    } modifiers[] = { { VK_SHIFT, FSHIFT }, { VK_CONTROL, FCONTROL }, { VK_MENU, FALT } };
    for (const auto& each : modifiers) {
        if ((GetKeyState(each.key) < 0) != bool(accelerator.flags & each.flag))
            return false;
    }
    return true;
}

// 0 when no key of the table was pressed.
WORD FindCommand(HACCEL table, const MSG& message)
{
    const ObjectRef<AcceleratorsObject> object = FindDesktopObject<AcceleratorsObject>(table);
    if (!object)
        return 0;
    for (const AcceleratorResource& each : object->keys) {
        if (Matches(each, message))
            return each.command;
    }
    return 0;
}

} // namespace

HACCEL WINAPI LoadAcceleratorsW(HINSTANCE, LPCWSTR name)
{
    const ResourceEntry* entry
        = IS_INTRESOURCE(name) ? FindResourceEntry(ResourceType::Accelerators, WORD(ULONG_PTR(name))) : nullptr;
    if (!entry) {
        SetLastError(ERROR_RESOURCE_NAME_NOT_FOUND);
        return nullptr;
    }
    const std::span keys(
        static_cast<const AcceleratorResource*>(entry->data), entry->size / sizeof(AcceleratorResource));
    return static_cast<HACCEL>(AddHandle(new AcceleratorsObject(keys)));
}

int WINAPI TranslateAcceleratorW(HWND window, HACCEL table, LPMSG message)
{
    const UINT kind = message->message;
    if (kind != WM_KEYDOWN && kind != WM_SYSKEYDOWN && kind != WM_CHAR && kind != WM_SYSCHAR)
        return FALSE;
    const WORD command = FindCommand(table, *message);
    if (!command)
        return FALSE;
    // The program greys its items when a menu opens, so it is asked to do so now.
    const HMENU menu = GetMenu(window);
    for (int i = 0; menu && i < GetMenuItemCount(menu); i++) {
        const HMENU popup = GetSubMenu(menu, i);
        MENUITEMINFOW item {};
        item.fMask = MIIM_STATE;
        if (popup && GetMenuItemInfoW(popup, command, FALSE, &item))
            SendMessageW(window, WM_INITMENUPOPUP, reinterpret_cast<WPARAM>(popup), i);
    }
    MENUITEMINFOW item {};
    item.fMask = MIIM_STATE;
    const bool isGrey = menu && GetMenuItemInfoW(menu, command, FALSE, &item) && item.fState & MFS_GRAYED;
    if (!isGrey)
        SendMessageW(window, WM_COMMAND, WPARAM(DWORD(MAKELONG(command, 1))), 0);
    return TRUE;
}
