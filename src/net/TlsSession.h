#pragma once

#include "memory/FixedSizeHeap.h"
#include "net/ServerCertificate.h"

#include <security.h>
#include <string>
#include <vector>

class TlsLibrary;

// How a secure connection came out. Script knows the numbers.
enum class TlsResult : int {
    good = 0,
    noLibrary = 1,
    noConnection = 2,
    handshakeFailed = 3,
    callFailed = 4,
    expired = 5,
    nameMismatch = 6,
    unknownRoot = 7,
    revoked = 8,
    invalid = 9,
    brokenChain = 10,
    notYetValid = 11,
    certificateCallFailed = 12,
};

// Certificates that script hands to one connection, as bytes.
struct TlsCertificates {
    std::vector<std::string> trusted; // vouch as the system's roots do
    std::vector<std::string> others;  // only help to find the issuers

    bool operator==(const TlsCertificates&) const = default;
};

// A client's side of one TLS connection. It never sees the socket: bytes go in and out
// as strings, so one thread after the other may use it.
class TlsSession : public FixedObject {
public:
    enum Progress { kGoesOn, kDone, kClosed, kFailed };

    explicit TlsSession(std::shared_ptr<const TlsLibrary> library);
    ~TlsSession();
    TlsSession(const TlsSession&) = delete;
    TlsSession& operator=(const TlsSession&) = delete;

    // What these append to out goes to the server, also after a failure.
    bool Start(const char* host, std::string& out);
    Progress Step(const char* bytes, size_t count, std::string& out); // of the handshake

    // Proves that the other end is the host that was named. Nothing passes before.
    TlsResult CheckServer(const TlsCertificates& known = {});
    const ServerCertificateRef& Certificate() const { return m_certificate; }

    bool Encrypt(const void* bytes, size_t count, std::string& out);
    // Appends the plain text of what has come whole; kGoesOn, kClosed by the server's
    // notice, or kFailed.
    Progress Decrypt(const char* bytes, size_t count, std::string& plain);
    void Close(std::string& out); // the closing notice

private:
    long Advance(SecBufferDesc* input, std::string& out);
    TlsResult CheckChain(PCCERT_CONTEXT certificate, HCERTSTORE store, const TlsCertificates& known) const;

    const std::shared_ptr<const TlsLibrary> m_keptLibrary;
    const TlsLibrary& m_library;
    CtxtHandle m_context = {};
    std::string m_host;
    std::string m_unread; // the beginning of a record
    ServerCertificateRef m_certificate;
};
