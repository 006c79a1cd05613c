#include "scriptapi/ui/Multitouch.h"

#include "player/CorePlayer.h"
#include "player/MovieWishes.h"
#include "player/input/PlayerInput.h"

static constexpr EnumName kModes[] = { { "none", 0 }, { "touchPoint", 1 }, { "gesture", 2 }, { nullptr, 0 } };

String* MultitouchClass::get_inputMode()
{
    return toplevel()->lookupEnumName(kModes, "inputMode", player()->GetTouchInputMode());
}

void MultitouchClass::set_inputMode(String* mode)
{
    const int wanted = toplevel()->lookupEnumValue(kModes, "inputMode", mode);
    if (wanted == player()->GetTouchInputMode())
        return;
    player()->SetTouchInputMode(0);
    player()->SetTouchInputMode(wanted);
}

bool MultitouchClass::get_supportsTouchEvents()
{
    return player()->GetTouchSupport() & 1;
}

bool MultitouchClass::get_supportsGestureEvents()
{
    return player()->GetTouchSupport() & 2;
}

int32_t MultitouchClass::get_maxTouchPoints()
{
    return player()->GetMaxTouchPoints();
}

bool MultitouchClass::get_mapTouchToMouse()
{
    return player()->wishes.mapTouchToMouse;
}

void MultitouchClass::set_mapTouchToMouse(bool on)
{
    player()->wishes.mapTouchToMouse = on;
}
