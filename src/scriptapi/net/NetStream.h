#pragma once

#include "player/CoreHooks.h"
#include "scriptapi/net/PeerDispatcher.h"

class NetConnectionObject;
class NetStream;
class SoundTransformObject;

// Plays and publishes over a connection. Its peer's native side is a ScriptNetStream.
class NetStreamObject final : public PeerDispatcherObject {
public:
    using PeerDispatcherObject::PeerDispatcherObject;
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    NetStream* stream() const; // null before the constructor
    bool invokeClientMethod(const char* name, const ScriptValue* arguments, int count, ScriptValue* result) override;

    // --- Natives

    void ctor(NetConnectionObject* connection, String* peerID);
    void onResult(int streamId);
    void dispose();
    void play(const Atom* arguments, int count);
    Atom get_client() { return Atom::Of(client()); }
    void set_client(Atom client);
    uint32_t get_objectEncoding();
    bool get_checkPolicyFile();
    void set_checkPolicyFile(bool on);
    SoundTransformObject* get_soundTransform();
    void set_soundTransform(SoundTransformObject* value);

private:
    VMObject* client() { return m_client ? m_client.get() : this; }
    NetStream& requireStream(); // 2154
    void checkFile(String* name);

    CountedRef<VMObject> m_client; // null: itself
    SoundTransform m_transform;
};
