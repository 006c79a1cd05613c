#pragma once

#include "memory/Collector.h"
#include "player/TracedPointer.h"
#include "rtmp/ConnectionStream.h"
#include "rtmp/NetConnectionIO.h"
#include "slvm1/ScriptValue.h"

#include <cstdint>
#include <memory>
#include <string>
#include <vector>

class CorePlayer;
class ScriptObject;
struct CrackedURL;

// A call whose answer is still to come.
class PendingCall : public CollectedObject {
public:
    PendingCall(ScriptObject* responder, uint32_t id)
        : id(id)
    {
        this->responder = responder;
    }

    const uint32_t id; // of the transaction
    CountedPointer<ScriptObject> responder;
    TracedPointer<PendingCall> next;
};

ScriptObject* FindCallResponder(PendingCall* list, uint32_t id); // null when there is none

// The connection behind a NetConnection object: it sends commands to a server, routes the
// answers, and lets the server call the object's own functions.
//
// Main thread only. Scripts run in ServiceFrame and while arguments are written.
class NetConnectionCore : public CollectedObject {
public:
    static constexpr int kMaxValues = 64; // of one command

    // Among a server's capabilities.
    static constexpr uint32_t kSeeksInBuffer = 0x40;
    static constexpr uint32_t kTakesOffsets = 0x80; // in play2

    static NetConnectionCore* Create(CorePlayer* player, ScriptObject* object);
    static NetConnectionCore* Of(const ScriptObject* object); // null for any other object

    NetConnectionCore(CorePlayer* player, ScriptObject* object);
    ~NetConnectionCore() override;

    // Null connects without a server. False: refused, and nothing follows.
    bool Connect(const ScriptValue& url, const ScriptValue* arguments, int count);
    // The responder may be null. False while there is no server.
    bool Call(const char* name, ScriptObject* responder, const ScriptValue* arguments, int count);
    void Close();

    // The connection holds its streams weakly.
    void AddStream(ConnectionStream* stream);
    void RemoveStream(const ConnectionStream* stream);
    ConnectionStream* FindStream(uint32_t id) const; // null when there is none

    CorePlayer* Player() const { return m_player; }
    ScriptObject* GetScriptObject() const { return m_object; }
    // Null without a server. Streams keep it to take their channels and receivers away again.
    const std::shared_ptr<NetConnectionIO>& IO() const { return m_io; }
    bool IsConnected() const { return m_isConnected; }
    bool IsLocal() const { return m_isConnected && !m_io; } // made with null: plays files
    const std::string& Uri() const { return m_uri; }
    uint32_t NextTransaction() { return m_nextTransaction++; }
    uint32_t ServerCapabilities() const { return m_serverCapabilities; }
    bool IsTunnelled() const { return m_isConnected && m_protocol == NetConnectionIO::kRtmpt; }
    bool UsesTls() const { return m_isConnected && m_protocol == NetConnectionIO::kRtmps; }
    const char* ProtocolName() const; // null while not connected

    void AddPendingCall(PendingCall* call);
    void RemovePendingCall(uint32_t id);

    // The next tick hands {code, level} to onStatus, with the stream's object when one is
    // named. Both texts are constants.
    void DispatchStatus(const char* code, const char* level, uint32_t streamId = 0);
    virtual bool RaiseStatus(const ScriptValue& info); // true when somebody handled it
    void ServiceFrame();

    // "rtmp:/app" names the base's host, "gateway" a place beside the base.
    static bool NormalizeURL(const char* text, const CrackedURL& base, CrackedURL& out);

private:
    struct Status {
        const char* code;
        const char* level;
        uint32_t streamId;
    };

    bool SendConnect(const CrackedURL& url, const ScriptValue* arguments, int count);
    bool SendCommand(const char* name, uint32_t id, const ScriptValue& object, const ScriptValue* arguments, int count);
    void DropTransport(bool atOnce);
    void SetConnected(bool connected);
    void OnTransportEnded();
    void DropStreams();
    void HandleWaiting(double endMs);
    void OnMessage(const TCMessage& message);
    void OnUserControl(const TCMessage& message);
    void OnCommand(const TCMessage& message);
    void OnConnectAnswer(bool isAccepted, const ScriptValue& properties, const ScriptValue& info);
    void OnCallAnswer(uint32_t id, const char* method, const ScriptValue& value);
    void OnServerCall(const ScriptValue& name, uint32_t id, const ScriptValue* arguments, int count);
    ScriptValue MakeInfo(const char* code, const char* level);

    CorePlayer* const m_player;
    CountedPointer<ScriptObject> m_object;
    TracedPointer<PendingCall> m_pendingCalls;
    TracedList<WeakHandle> m_streams;
    std::shared_ptr<NetConnectionIO> m_io; // null: no server
    std::unique_ptr<TCMessage> m_current;  // being handled; here a script's abort doesn't lose it
    std::vector<Status> m_statuses;
    uint32_t m_attempt = 0;         // which server it is
    uint32_t m_nextTransaction = 2; // 1 connects
    uint32_t m_serverCapabilities = 0;
    std::string m_uri;
    int m_protocol = NetConnectionIO::kNoProtocol;
    bool m_isConnected = false;
};
