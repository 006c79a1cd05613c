#pragma once

#include "memory/TracedPointer.h"
#include "player/StreamRegistry.h"
#include "slvm1/ScriptValue.h"

class DeviceEventHooks;
class SecurityContext;
class VMObject;

// A camera or microphone as the scripts of one site have it: an object of the first script
// machine, and one of the second that hears of its events. Main thread.
class DeviceInstance : public CollectorRoot, private RegisteredStream {
public:
    ~DeviceInstance() override;

    static DeviceInstance* Of(const ScriptObject* object); // null for any other object

    CorePlayer& player;
    const bool isDefault; // asked for without a name or number; it follows the user's choice
    ScriptObject* Object() const { return m_object; }
    bool IsOpenTo(const SecurityContext* code) const; // whether that may use the object

    // The SL3 object made last. It stays until that movie ends: a script may keep nothing of it
    // but what listens.
    void SetListener(VMObject* object, DeviceEventHooks* events, ScriptThread* movie);
    bool DispatchStatus(const char* code, const char* level); // false without one

protected:
    DeviceInstance(CorePlayer& player, int kind, const char* className, bool isDefault);

    VMObject* Listener() const { return m_listener; }
    DeviceEventHooks& Events() const { return *m_events; } // for the listener
    void TellActivity(bool isActive);

private:
    void Close() override; // the listener's movie ends

    CountedPointer<ScriptObject> m_object;
    CountedPointer<VMObject> m_listener;
    DeviceEventHooks* m_events = nullptr;
};
