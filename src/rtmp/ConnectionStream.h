#pragma once

#include "display/VideoHooks.h"
#include "memory/MessageNumbers.h"

#include <cstdint>

class MessageStream;
class ScriptObject;
class ScriptValue;
struct PeerEvent;

// What a connection asks of the streams that run on it. NetStream is one.
//
// Main thread only. Any of these may run scripts, which may end this or other streams.
class ConnectionStream : public MediaStreamHooks {
public:
    using enum ControlEvent::Number;

    uint32_t streamId = 0; // 0 until the server has named it

    virtual ScriptObject* GetScriptObject() const = 0;
    // False: the content has no such function.
    virtual bool OnCommand(const char* name, const ScriptValue* arguments, int count, ScriptValue* result) = 0;
    virtual MessageStream* Channel() { return nullptr; } // for answers; null: it gives none
    virtual void OnStreamEvent(uint16_t event) = 0;
    virtual bool OnPeerEvent(const PeerEvent&) { return false; } // false: it isn't concerned
    virtual void OnConnectionEnded() = 0;
    virtual void ServiceFrame() = 0; // each tick
};
