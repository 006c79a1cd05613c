#pragma once

#include "player/script/VariableBindings.h"

class CorePlayer;
class ScriptObject;
class ScriptThread;
class ScriptValue;

// Members and variables by name, as SL1 and SL2 scripts name them.
class ScriptVariables {
public:
    enum MemberFlag : int {
        kNoResolve = 1,     // __resolve isn't asked
        kNoClipMembers = 2, // neither display properties nor child clips
    };

    explicit ScriptVariables(CorePlayer& player)
        : m_player(player)
    {
    }

    bool GetMember(ScriptObject* object, const ScriptValue& name, ScriptValue& out, int flags = 0);
    bool GetMemberByName(ScriptObject* object, const char* name, ScriptValue& out);
    void SetMember(ScriptObject* object, const ScriptValue& name, const ScriptValue& value);

    bool GetVariable(ScriptThread* target, const ScriptValue& name, ScriptValue& out);
    // Also tells the object that holds it; undefined for locals and paths.
    bool FindVariable(ScriptThread* target, const ScriptValue& name, ScriptValue& out, ScriptValue* scope);
    void SetVariable(ScriptThread* target, const ScriptValue& name, const ScriptValue& value);
    bool DeleteVariable(ScriptThread* target, const ScriptValue& name);
    bool SameNames(const ScriptValue& a, const ScriptValue& b) const; // by the running movie's case rule

    // Text fields show variables by their full path, as their clip knows it.
    bool GetVariableText(ScriptThread* clip, const char* path, CharString& out);
    void SetVariableText(ScriptThread* clip, const char* path, const char* text);
    bool ResolveVariablePath(ScriptThread* movie, const char* name, CharString& path);
    void SyncVariableOf(ScriptThread* clip, const ScriptValue& name); // a script has set it

    VariableBindings bindings;

private:
    ScriptObject* FindOwner(ScriptThread* target, const char* path);

    CorePlayer& m_player;
};
