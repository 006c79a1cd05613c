#pragma once

#include "scriptapi/net/PeerDispatcher.h"

class NetConnectionCore;

// A connection to a server. Its peer's native side is a ScriptNetConnectionCore.
class NetConnectionObject final : public PeerDispatcherObject {
public:
    NetConnectionObject(ScriptVTable* vtable, VMObject* prototype);
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    NetConnectionCore* connectionCore() const; // null without a peer
    // The client, or, for "close" when the client has none, this connection.
    bool invokeClientMethod(const char* name, const ScriptValue* arguments, int count, ScriptValue* result) override;
    bool mayHear(const PlayerEventObject* event, const SecurityContext* listener) const override;

    VMObject* client() { return m_client ? m_client.get() : this; }

    // --- Natives

    void connect(String* command, const Atom* arguments, int count);
    bool get_connected();
    String* get_uri() { return peerText("uri", nullptr); }
    Atom get_client() { return Atom::Of(client()); }
    void set_client(Atom client);
    uint32_t get_objectEncoding() const { return m_objectEncoding; }
    void set_objectEncoding(uint32_t encoding);
    String* get_proxyType() { return peerText("proxyType", "none"); }
    void set_proxyType(String* type);
    String* get_connectedProxyType() { return answerWhileConnected(4); }
    bool get_usingTLS();
    String* get_protocol() { return answerWhileConnected(6); }
    String* get_nearID() { return answerWhileConnected(7); }
    String* get_farID() { return answerWhileConnected(8); }
    String* get_nearNonce() { return answerWhileConnected(9); }
    String* get_farNonce() { return answerWhileConnected(10); }
    uint32_t get_maxPeerConnections();
    void set_maxPeerConnections(uint32_t count);
    ArrayObject* get_unconnectedPeerStreams();

private:
    void requirePeer();      // NetConnectionNotReady
    void requireConnected(); // ConnectionNotOpen
    void checkCommand(String* command);
    ScriptValue peerValue(const char* name);
    String* peerText(const char* name, const char* otherwise);
    String* answerWhileConnected(uint32_t method);

    uint32_t m_objectEncoding;
    CountedRef<VMObject> m_client; // null: itself
};

// Holds the encoding that new objects begin with. Not checked.
class EncodingHolderClass : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    uint32_t get_defaultObjectEncoding() { return m_defaultObjectEncoding; }
    void set_defaultObjectEncoding(uint32_t encoding) { m_defaultObjectEncoding = encoding; }

private:
    uint32_t m_defaultObjectEncoding = 3;
};

using NetConnectionClass = EncodingHolderClass;
