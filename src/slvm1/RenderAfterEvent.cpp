#include "slvm1/RenderAfterEvent.h"

#include "player/CorePlayer.h"
#include "slvm1/ScriptValue.h"

void SetRenderAfterEventFlag(NativeCallRecord* call)
{
    call->player->renderAfterEvent = true;
}
