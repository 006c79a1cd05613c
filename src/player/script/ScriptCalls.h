#pragma once

#include "player/script/ScriptValue.h"

#include <cstdint>

class CorePlayer;

// How a call went.
enum class CallResult {
    none,        // there is nothing to call; the arguments are still on the stack
    done,        // the result is on the stack
    framePushed, // ScriptMachine::DoActions(true) runs the function and leaves the result on the stack
};

struct CallRequest {
    ScriptValue thisValue;          // undefined: none
    ScriptThread* target = nullptr; // clip in whose context it runs
    ScriptValue function;           // a function, or the name of a member or variable
    int argumentCount = 0;          // on the operand stack, the first one on top
    bool construct = false;
    ScriptObject* object = nullptr; // to construct; null: a new one
    bool isPlayers = false;         // the player asks for it: it knows members that older content doesn't
};

// Calls of SL1 and SL2 functions, from scripts and from natives.
class ScriptCalls {
public:
    explicit ScriptCalls(CorePlayer& player)
        : m_player(player)
    {
    }

    // With the arguments on the operand stack, the first one on top.
    CallResult CallFunction(const CallRequest& request);
    CallResult InvokeFunction(const ScriptValue& thisValue, const ScriptValue& function, int argumentCount);
    CallResult CallMethodByName(ScriptObject* object, ScriptThread* movie, const char* name, int argumentCount,
        bool construct = false, const ScriptValue* function = nullptr);
    // With an array, run whole; the operand stack is as before. False when there is nothing
    // to call.
    bool CallFunction(const CallRequest& request, const ScriptValue* arguments, int count, ScriptValue* result);
    bool CallMethodByName(ScriptObject* object, const char* name, const ScriptValue* arguments, int count,
        ScriptValue* result = nullptr, ScriptThread* movie = nullptr);
    // Tells the object's own onStatus; without one, System.onStatus hears of errors. False when nobody does.
    bool TellStatus(ScriptObject* object, const ScriptValue& info, bool isError);
    // The clip that a call on this object runs in: the object's own, else the current one.
    ScriptThread* TargetOfObject(const ScriptValue& thisValue);
    // Whether built-in script runs for content of another site than its own, which may have put it anywhere: in the
    // place of a variable, a method or a class. It does nothing in that content's name.
    bool WorksForOthers() const;
    // True when a listener was called.
    bool BroadcastEvent(ScriptObject* object, const char* event, const ScriptValue* arguments = nullptr, int count = 0);
    bool BroadcastEvent(
        const char* globalName, const char* event, const ScriptValue* arguments = nullptr, int count = 0);

private:
    CorePlayer& m_player;
};
