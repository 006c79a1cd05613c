#include "platform/desktop/Touch.h"

#include "platform/desktop/Desktop.h"
#include "platform/desktop/Display.h"

namespace {

class TouchObject : public DesktopObject {
public:
    static constexpr DesktopType kType = DesktopType::Touch;

    explicit TouchObject(const TOUCHINPUT& input)
        : DesktopObject(kType)
        , input(input)
    {
    }
    const TOUCHINPUT input;
};

BOOL SetWantsTouch(HWND window, bool wants)
{
    DesktopAccess desktop;
    DesktopWindow* found = desktop->Find(window);
    if (!found)
        return FALSE;
    DesktopWindow& top = TopLevelOf(*found); // the display only knows these
    top.wantsTouch = wants;
    ShowChange(top, kStyleChanged);
    return TRUE;
}

} // namespace

HTOUCHINPUT OpenTouchInput(const InputEvent& event)
{
    TOUCHINPUT input {};
    input.x = event.point.x * 100;
    input.y = event.point.y * 100;
    input.dwID = event.touchId;
    input.dwFlags = event.touchFlags;
    input.dwTime = event.time;
    if (event.contact.cx || event.contact.cy) {
        input.dwMask = TOUCHINPUTMASKF_CONTACT;
        input.cxContact = DWORD(event.contact.cx);
        input.cyContact = DWORD(event.contact.cy);
    }
    return static_cast<HTOUCHINPUT>(AddHandle(new TouchObject(input)));
}

BOOL WINAPI RegisterTouchWindow(HWND window, ULONG)
{
    return SetWantsTouch(window, true);
}

BOOL WINAPI UnregisterTouchWindow(HWND window)
{
    return SetWantsTouch(window, false);
}

BOOL WINAPI IsTouchWindow(HWND window, PULONG flags)
{
    if (flags)
        *flags = 0;
    DesktopAccess desktop;
    DesktopWindow* found = desktop->Find(window);
    return found && TopLevelOf(*found).wantsTouch;
}

BOOL WINAPI GetTouchInputInfo(HTOUCHINPUT handle, UINT count, PTOUCHINPUT inputs, int size)
{
    const ObjectRef<TouchObject> touch = FindDesktopObject<TouchObject>(handle);
    if (!touch)
        return FALSE;
    if (count < 1 || size != int(sizeof(TOUCHINPUT))) {
        SetLastError(ERROR_INVALID_PARAMETER);
        return FALSE;
    }
    inputs[0] = touch->input;
    return TRUE;
}

BOOL WINAPI CloseTouchInputHandle(HTOUCHINPUT handle)
{
    const ObjectRef<TouchObject> touch = FindDesktopObject<TouchObject>(handle);
    return touch && RemoveHandle(handle, ObjectKind::Desktop);
}
