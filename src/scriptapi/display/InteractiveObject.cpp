#include "scriptapi/display/InteractiveObject.h"

#include "player/DisplayContext.h"

void InteractiveObject::setMouseFlag(uint32_t flag, bool on)
{
    if (bool(m_flags & flag) == on)
        return;
    setFlag(flag, on);
    if (DisplayContext* const display = getDisplay())
        display->ResetMouseHitCache();
}
