#pragma once

class CorePlayer;
class ScriptObject;
class ScriptValue;
class SecurityContext;
class SecurityDomain;

// The global objects of SL1 and SL2 scripts, one for each site, and their classes.
class ScriptClasses {
public:
    explicit ScriptClasses(CorePlayer& player)
        : m_player(player)
    {
    }

    ScriptObject* GetGlobalObject(bool create = true); // of the current security domain
    ScriptObject* NewObject();
    ScriptObject* NewArray();
    void SetObjectClass(ScriptObject* object, const ScriptValue& className, bool isFunction = false);
    void SetObjectClassByName(ScriptObject* object, const char* className, bool isFunction = false);
    bool RegisterClass(const char* name, ScriptObject* constructor); // null: removes it
    ScriptObject* FindRegisteredClass(const char* name, SecurityContext* context);
    bool InstanceOf(const ScriptValue& value, const ScriptValue& constructor);

private:
    void InitGlobalObject(SecurityDomain* domain);

    CorePlayer& m_player;
};
