#pragma once

#include "memory/Collector.h"
#include "net/PlatformSocket.h"
#include "player/StreamRegistry.h"

class CorePlayer;
class ScriptObject;
class ScriptThread;
class ScriptValue;
class URLAccessCheck;

// What connects an XMLSocket object, which hears onConnect, onData and onClose. A
// connection keeps its object alive and ends with its movie.
class XMLSocketConnection : public CollectorRoot, public SocketListener, public RegisteredStream {
public:
    static XMLSocketConnection* Of(ScriptObject* object); // null when it isn't connected

    XMLSocketConnection(CorePlayer* player, ScriptObject* object, ScriptThread* movie);
    ~XMLSocketConnection() override;

    // False when it fails at once.
    bool Connect(const char* host, int port, uint32_t timeoutMs);
    void Send(const char* text);
    void Close() override; // deletes it soon

private:
    static void OnAnswer(URLAccessCheck& check);
    void OnPermission(const URLAccessCheck& check);
    void OnConnect(bool connected) override;
    void OnData(bool failed, const uint8_t* bytes, uint32_t count) override;
    void OnClose() override;
    void Call(const char* method, const ScriptValue* argument);

    CorePlayer* const m_player;
    ScriptObject* const m_object;
    PlatformSocket* m_socket;
    int m_registryId;
    CharString m_host;
    uint16_t m_port = 0;
    double m_endTime = 0; // of connecting
    bool m_isClosed = false;
    std::string m_message; // as far as it has come
};
