#include "slvm1/RenderAfterEvent.h"

#include "player/CorePlayer.h"
#include "player/FrameLoop.h"
#include "player/script/ScriptValue.h"

void SetRenderAfterEventFlag(NativeCallRecord* call)
{
    call->player->frames.renderAfterEvent = true;
}
