#pragma once

#include "net/SocketDialer.h"
#include "net/TlsSession.h"

#include <memory>

// A TLS byte stream for worker threads over a connected socket, which stays the
// caller's.
class SecureTransport : public FixedObject {
public:
    // Loads the system's TLS: the main thread asks before its workers connect.
    static bool IsAvailable();
    static void Unload(); // at the end of the globals, when no transport is left

    // Shakes hands and checks that the server is the host. False: it has got no word.
    bool Connect(SocketDialer& socket, const char* host, uint32_t timeoutMs = 20000, const TlsCertificates& known = {});
    int Read(void* buffer, uint32_t count, uint32_t waitMs, SocketWake* wake = nullptr, bool untilWritable = false);
    bool Write(const void* bytes, uint32_t count, uint32_t timeoutMs = 20000);
    void Close(); // with a notice to the server
    TlsResult Result() const { return m_result; }

private:
    SocketDialer* m_socket = nullptr;
    std::unique_ptr<TlsSession> m_session;
    TlsResult m_result = TlsResult::noConnection;
    std::string m_plain; // read and not yet taken
    bool m_isClosed = false;
};

// Shakes hands over a socket that is connected, and checks the server's identity.
TlsResult ShakeHands(
    TlsSession& session, SocketDialer& socket, const char* host, const TlsCertificates& known, uint32_t timeoutMs);
