#pragma once

#include "HarmlessBases.h"
#include "memory/TracedPointer.h"
#include "player/StreamRegistry.h"
#include "player/script/ScriptValue.h"
#include "rtmfp/group/RtmfpGroup.h"
#include "rtmp/ConnectionStream.h"

#include <deque>
#include <functional>
#include <memory>
#include <string>
#include <vector>

HARMLESS_BASES_BEGIN

class CorePlayer;
class NetConnectionCore;
struct NativeCallRecord;

enum class GroupEntry { joined, waits, rejected, failed }; // waits: for the user to allow it
GroupEntry EnterGroup(NetConnectionCore& connection, ScriptObject* asking, const std::string& specifier,
    std::shared_ptr<RtmfpGroup>& group);

// The group behind a NetGroup object. It tells its script of what happens there, until it is left, or its connection or
// its movie ends: scripts needn't hold it.
//
// Main thread only. Its connection's thread has the other half, the RtmfpGroup.
class NetGroupCore : public ConnectionStream, public RegisteredStream {
public:
    NetGroupCore(NetConnectionCore* connection, ScriptObject* object, std::string specifier);
    ~NetGroupCore() override;

    // Null for an object that is something else already.
    static NetGroupCore* Create(NetConnectionCore* connection, ScriptObject* object, const std::string& specifier);
    static NetGroupCore* Of(const ScriptObject* object); // null for any other object

    const std::shared_ptr<RtmfpGroup>& Group() const { return m_group; } // null before it has joined, and afterwards
    void Change(std::function<void(RtmfpGroup&)> change);                // now, or when it has joined
    NetConnectionCore* Connection() const { return m_connection; }
    void Leave();
    void Close() override { Leave(); } // its movie goes
    static void AskForMembers(NetConnectionCore& connection, const std::shared_ptr<RtmfpGroup>& group);
    void OnMembers(const ScriptValue& peerIds); // that the server knows

    // ---- With values of scripts. The texts are what they get as an answer.

    std::string Post(const ScriptValue& message);
    const char* SendToNearest(const ScriptValue& message, const std::string& address);
    const char* SendToNeighbor(const ScriptValue& message, const std::string& mode);
    void AnswerRequest(uint32_t requestId, const ScriptValue* object); // null: denied

    // ---- The connection

    ScriptObject* GetScriptObject() const override { return m_object; }
    // Servers know groups by their ID only.
    bool OnCommand(const char*, const ScriptValue*, int, ScriptValue*) override { return false; }
    void OnStreamEvent(uint16_t) override { }
    void OnConnectionEnded() override;
    void ServiceFrame() override;

protected:
    void Join();
    virtual void RaiseStatus(const ScriptValue& info);
    virtual ScriptThread* Movie() const; // with which it ends

private:
    void Enter();
    void DropGroup();
    bool WriteValue(const ScriptValue& value, std::string& out);
    void OnEvent(const GroupEvent& event);
    void RaiseOnConnection(const char* code, const char* level);

    CorePlayer* const m_player;
    TracedPointer<NetConnectionCore> m_connection;
    CountedPointer<ScriptObject> m_object;
    const std::string m_specifier;
    std::shared_ptr<RtmfpGroup> m_group;
    int m_listener = 0;                                      // of its events
    std::deque<GroupEvent> m_events;                         // here a script's abort doesn't lose them
    std::weak_ptr<RtmfpGroup> m_asking;                      // the server, about its members
    std::vector<std::function<void(RtmfpGroup&)>> m_changes; // that wait for it
    bool m_isWaiting = true;                                 // for the user to allow it
    bool m_isHeard = false;                                  // by its script, so that it stays
};

void DispatchNetGroupNative(NativeCallRecord* call);

HARMLESS_BASES_END
