#pragma once

#include "net/ServerCertificate.h"
#include "scriptapi/net/Socket.h"

#include <string>
#include <vector>

class X509CertificateObject;

class SecureSocketObject final : public ScriptSocketObject {
public:
    using ScriptSocketObject::ScriptSocketObject;
    static void checkConstruct(ClassClosure* cls); // NotAvailable where the system has no TLS

    // --- Natives

    VMObject* get_serverCertificate();
    void addBinaryChainBuildingCertificate(ByteArrayObject* certificate, bool trusted);
    bool getConnectionResultSet() { return m_hasResult; }
    int32_t getConnectionResult() { return m_result; }

private:
    struct KnownCertificate {
        std::string bytes;
        bool isTrusted;
    };

    const char* scheme() const override { return "tlssocket"; }
    PlatformSocket* makeSocket(SocketListener* listener) override;
    void connectionEnds(PlatformSocket& socket) override;

    std::vector<KnownCertificate> m_known;
    ServerCertificateRef m_certificate;
    bool m_hasResult = false;
    int m_result = 0;
};

class SecureSocketClass final : public PlayerClassObject {
public:
    using PlayerClassObject::PlayerClassObject;

    bool get_isSupported();
};
