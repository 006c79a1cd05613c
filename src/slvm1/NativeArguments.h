#pragma once

#include "player/CorePlayer.h"
#include "player/script/ScriptMachine.h"
#include "player/script/ScriptObject.h"
#include "player/script/ScriptValue.h"
#include "player/script/ScriptValues.h"

// Reading the arguments of a native call. What is missing is undefined.

inline ScriptValue Argument(const NativeCallRecord* call, int index)
{
    return index < call->argumentCount ? call->arguments[index] : ScriptValue();
}

inline double NumberArgument(const NativeCallRecord* call, int index)
{
    return call->player->values.ToNumber(Argument(call, index));
}

inline int TruncatedArgument(const NativeCallRecord* call, int index)
{
    return TruncateToInt(NumberArgument(call, index));
}

// By whose rules the call is made.
int VersionOfCall(const NativeCallRecord* call);

// The object that the method was called on, when it is one of this kind.
inline ScriptObject* ThisOfKind(const NativeCallRecord* call, int kind)
{
    ScriptObject* object = call->thisValue.IsObject() ? call->thisValue.GetObject() : nullptr;
    return object && object->GetKind() == kind ? object : nullptr;
}

// For loops up to a length that content has set: false when the scripts were aborted
// meanwhile.
class LoopGuard {
public:
    explicit LoopGuard(CorePlayer& player)
        : m_player(player)
    {
    }
    bool Next()
    {
        if (++m_rounds & 0xffff)
            return true;
        m_player.machine.CheckScriptStuck();
        return !m_player.machine.scriptsAborted;
    }

private:
    CorePlayer& m_player;
    uint32_t m_rounds = 0;
};

// Marks an object as one that holds a number of its own, which dies with it.
bool HoldNumber(ScriptObject* object, int kind, double number);

// The text of a value, that of a String object included.
ScriptString* TextOf(CorePlayer& player, const ScriptValue& value);
