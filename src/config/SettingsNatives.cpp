#include "config/SettingsNatives.h"

#include "config/SettingsManager.h"
#include "net/SecurityContext.h"
#include "player/CorePlayer.h"
#include "player/MovieWishes.h"
#include "player/script/ScriptValues.h"

void DispatchSystemNative(NativeCallRecord* call)
{
    CorePlayer& player = *call->player;
    const bool hasArgument = call->argumentCount > 0;
    SecurityContext* context = player.CurrentContext();
    switch (call->method) {
    case 0:
        player.settings->OfferPanel(
            hasArgument ? player.values.ToInteger(call->arguments[0]) : int(SettingsManager::kNoPanel));
        break;
    case 1:
        call->result.SetBoolean(!context || context->HasExactSettings());
        break;
    case 2:
        if (hasArgument && context)
            context->SetExactSettings(player.values.ToBoolean(call->arguments[0]));
        break;
    case 3:
        call->result.SetBoolean(player.wishes.useCodePage);
        break;
    case 4:
        if (hasArgument)
            player.wishes.useCodePage = player.values.ToBoolean(call->arguments[0]);
        break;
    }
}

void DispatchEmptyNative(NativeCallRecord*) { }
