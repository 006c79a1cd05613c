#pragma once

#include "scriptapi/net/NetConnection.h"

class SharedObjectCore;
struct SharedObjectPlace;

// Data that is kept in a file, or the same for all who use it at a server. Its peer's
// native side is a ScriptSharedObjectCore.
class SharedObjectObject final : public PeerDispatcherObject {
public:
    SharedObjectObject(ScriptVTable* vtable, VMObject* prototype);
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    SharedObjectCore* sharedCore() const; // null without a peer
    VMObject* data() const { return m_data; }
    void clearData();
    void adoptEncoding(uint32_t encoding); // of its file
    bool invokeClientMethod(const char* name, const ScriptValue* arguments, int count, ScriptValue* result) override;

    VMObject* client() { return m_client ? m_client.get() : this; }

    // --- Natives

    Atom get_data() { return Atom::Of(data()); }
    Atom get_client() { return Atom::Of(client()); }
    void set_client(Atom client);
    uint32_t get_objectEncoding();
    void set_objectEncoding(uint32_t encoding);
    void setDirty(String* property);

private:
    void requirePeer(); // SharedObjectNotReady

    uint32_t m_objectEncoding;
    CountedRef<VMObject> m_data;
    CountedRef<VMObject> m_client; // null: itself
};

class SharedObjectClass final : public EncodingHolderClass {
public:
    using EncodingHolderClass::EncodingHolderClass;

    SharedObjectObject* getLocal(String* name, String* localPath, bool isSecure);
    SharedObjectObject* getRemote(String* name, String* remotePath, Atom persistence, bool isSecure);
    int32_t deleteAll(String* url);
    int32_t getDiskUsage(String* url);

private:
    void checkName(String* name);
    SharedObjectObject* findOrMake(const SharedObjectPlace& place);
};
