#include "host/AccessNatives.h"

#include "display/SObject.h"
#include "player/DisplayContext.h"
#include "player/input/WindowHooks.h"
#include "player/movie/ScriptThread.h"
#include "player/script/ScriptValues.h"
#include "slvm1/ClipOperations.h"
#include "slvm1/NativeArguments.h"

void DispatchAccessibilityNative(NativeCallRecord* call)
{
    enum : int { kIsActive, kSendEvent, kUpdateProperties };
    constexpr int kPropertiesChanged = 3;
    CorePlayer& player = *call->player;
    if (call->method == kSendEvent) {
        const uint32_t child = uint32_t(TruncatedArgument(call, 1));
        const uint32_t event = uint32_t(TruncatedArgument(call, 2));
        const bool inessential = player.values.ToBoolean(Argument(call, 3));
        SObject* const node = call->argumentCount >= 3 ? NodeOf(call, Argument(call, 0)) : nullptr;
        WindowHooks* const window = node ? WindowHooks::Of(node->GetDisplay()->stageHost) : nullptr;
        if (window)
            window->SendAccessibilityEvent(node, child, event, inessential);
        return;
    }
    bool isActive = false;
    SafeList::Iterator displays;
    for (displays.Begin(player.displays); auto* const display = displays.Next<DisplayContext>();) {
        WindowHooks* const window = WindowHooks::Of(display->stageHost);
        isActive |= window && window->IsAccessibilityActive();
        if (call->method == kUpdateProperties)
            display->stageHost->NotifyAccessibility(kPropertiesChanged);
    }
    if (call->method == kIsActive)
        call->result = ScriptValue::FromBoolean(isActive);
}
