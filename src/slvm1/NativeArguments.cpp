#include "slvm1/NativeArguments.h"

#include "player/movie/ScriptThread.h"
#include "player/script/ScriptValues.h"

int VersionOfCall(const NativeCallRecord* call)
{
    return call->thread ? call->thread->GetRootSwfVersion() : call->player->GetSwfVersion();
}

bool HoldNumber(ScriptObject* object, int kind, double number)
{
    double* block = static_cast<double*>(FixedAlloc(sizeof(double)));
    *block = number;
    return object->BecomeNative(kind, block, FixedFree);
}

ScriptString* TextOf(CorePlayer& player, const ScriptValue& value)
{
    const ScriptObject* object = value.IsObject() ? value.GetObject() : nullptr;
    if (object && object->GetKind() == ScriptObject::kString)
        return object->NativeDataAs<ScriptString>();
    return player.values.ToScriptString(value).GetString();
}
