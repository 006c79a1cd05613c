#include "scriptapi/system/ApplicationController.h"

#include "capture/camera/PlatformCameraManager.h"
#include "config/CoreGlobals.h"
#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "vm/String.h"

void ApplicationControllerClass::requireOwner()
{
    const SecurityContext* const caller = toplevel()->getCurrentSecurityContext();
    if (!SecurityContext::CanAccess(caller, player()->GetRootSecurityContext(), true))
        toplevel()->throwSecurityError(2070);
}

ScreenShareHooks& ApplicationControllerClass::share() const
{
    constexpr int kNoCapture = 2501;
    ScreenShareHooks& hooks = *player()->globals->cameras->screenShare;
    if (!hooks.HasSource())
        toplevel()->throwTypeError(kNoCapture);
    return hooks;
}

bool ApplicationControllerClass::get_controlling()
{
    requireOwner();
    return player()->globals->controlling;
}

void ApplicationControllerClass::set_controlling(bool isControlling)
{
    requireOwner();
    player()->globals->controlling = isControlling;
}

void ApplicationControllerClass::nameController(String* name)
{
    requireOwner();
    ScreenShareHooks& hooks = share();
    const Utf8StringCopy text(name);
    hooks.SetControllerName(text.c_str());
}

void ApplicationControllerClass::sendMouse(double x, double y, int32_t event)
{
    requireOwner();
    share().InjectMouseEvent(x, y, ScreenShareHooks::MouseEvent(event));
}

void ApplicationControllerClass::sendKey(int32_t keyCode, bool isUp)
{
    requireOwner();
    share().InjectKeyEvent(keyCode, isUp);
}

void ApplicationControllerClass::sendText(String* text)
{
    ScreenShareHooks& hooks = share();
    const Utf8StringCopy copy(text);
    hooks.InjectImeText(copy.c_str());
}

void ApplicationControllerClass::imePosition(double x, double y)
{
    requireOwner();
    share().SetImePosition(x, y);
}

void ApplicationControllerClass::imeCaretMessageFrequency(double intervalMs)
{
    requireOwner();
    share().SetCaretInterval(intervalMs);
}
