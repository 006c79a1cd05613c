#pragma once

#include "memory/TracedPointer.h"
#include "player/script/ScriptValue.h"

#include <memory>
#include <vector>

class DeviceEventHooks;
class SecurityContext;
class VMObject;

// A camera or microphone as the scripts of one site have it: an object of the first script
// machine, and one of the second that hears of its events. Main thread.
class DeviceInstance : public CollectorRoot {
public:
    ~DeviceInstance() override;

    static DeviceInstance* Of(const ScriptObject* object); // null for any other object

    CorePlayer& player;
    const bool isDefault; // asked for without a name or number; it follows the user's choice
    ScriptObject* Object() const { return m_object; }
    bool IsOpenTo(const SecurityContext* code) const; // whether that may use the object

    void NoteWish() const; // a script turns to it

    // Of the SL3 objects the one made last hears. A movie's stays until the movie ends: a script may keep nothing
    // of it but what listens. Then the one before hears again.
    void SetListener(VMObject* object, DeviceEventHooks* events, ScriptThread* movie);
    bool DispatchStatus(const char* code, const char* level); // false without one

protected:
    DeviceInstance(CorePlayer& player, int kind, const char* className, bool isDefault);

    VMObject* Listener() const;
    DeviceEventHooks& Events() const { return *m_events; } // for the listener
    void TellActivity(bool isActive);
    // The movie has ended, and with it what it does with the device.
    virtual void ForgetMovie(const ScriptThread* /*movie*/) { }

private:
    class Client;

    CountedPointer<ScriptObject> m_object;
    std::vector<std::unique_ptr<Client>> m_clients; // one for each movie, the newest last
    DeviceEventHooks* m_events = nullptr;
};
