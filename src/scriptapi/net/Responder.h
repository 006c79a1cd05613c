#pragma once

#include "scriptapi/PlayerObjects.h"

class FunctionObject;
class PlayerCodeContext;

// Gets the answer to a call of a server's method.
class ResponderObject final : public PlayerScriptObject {
public:
    ResponderObject(ScriptVTable* vtable, VMObject* prototype);
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    void ctor(FunctionObject* result, FunctionObject* status);
    bool callResult(Atom value) { return call(m_result, value); } // false: there is no function
    bool callStatus(Atom value) { return call(m_status, value); }

private:
    bool call(FunctionObject* function, Atom value);

    CountedRef<FunctionObject> m_result;
    CountedRef<FunctionObject> m_status;
    TracedRef<PlayerCodeContext> m_context; // of the script that made it
};
