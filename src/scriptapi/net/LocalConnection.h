#pragma once

#include "rtmp/local/LocalConnectionManager.h"
#include "scriptapi/events/EventDispatcher.h"

#include <string>
#include <vector>

// Calls between movies of all players of a user.
class LocalConnectionObject final : public EventDispatcherObject, public LocalConnectionEnd {
public:
    LocalConnectionObject(ScriptVTable* vtable, VMObject* prototype);
    bool gcTrace(Collector* collector, uint32_t cursor) override;

    void OnCall(const LocalMessageHeader& header, const uint8_t* arguments, uint32_t size) override;
    void OnSent(bool isDelivered) override;

    // --- Natives

    void connect(String* name);
    void close();
    void send(String* name, String* method, const Atom* arguments, int count);
    String* get_domain();
    Atom get_client() { return Atom::Of(client()); }
    void set_client(Atom client);
    bool get_isPerUser() { return m_isPerUser; }
    void set_isPerUser(bool isPerUser);
    void allowDomain(const Atom* domains, int count) { allow(domains, count, false); }
    void allowInsecureDomain(const Atom* domains, int count) { allow(domains, count, true); }

private:
    struct Allowed {
        std::string host; // empty: any
        bool fromInsecure;
    };

    VMObject* client() { return m_client ? m_client.get() : this; }
    void use();
    void checkName(String* name, const char* parameter);
    void allow(const Atom* domains, int count, bool fromInsecure);
    bool isListed(const std::string& domain, bool fromInsecure) const;
    ScriptException* writeMessage(
        class SerialStream& out, String* target, String* method, int version, const Atom* arguments, int count);
    void callClient(const LocalMessageHeader& header, const uint8_t* arguments, uint32_t size);

    CountedRef<VMObject> m_client; // null: itself
    std::vector<Allowed> m_allowed;
    bool m_isPerUser = false;
    bool m_isUsed = false;
};
