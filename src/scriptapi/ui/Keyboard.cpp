#include "scriptapi/ui/Keyboard.h"

#include "display/SObject.h"
#include "player/CorePlayer.h"
#include "player/DisplayContext.h"
#include "scriptapi/display/DisplayObject.h"

bool KeyboardClass::get_capsLock()
{
    constexpr int kCapsLock = 20;
    return player()->IsKeyToggled(kCapsLock);
}

bool KeyboardClass::get_numLock()
{
    constexpr int kNumLock = 144;
    return player()->IsKeyToggled(kNumLock);
}

bool KeyboardClass::isAccessible()
{
    const SObject* const focus = player()->mainDisplay->focusNode;
    const auto* const object = focus ? dynamic_cast<DisplayObject*>(focus->GetScriptObject()) : nullptr;
    return !object || object->isAccessible();
}
