#pragma once

#include "platform/net/HttpAnswer.h"

#include <atomic>
#include <chrono>
#include <memory>
#include <string>

// A connection to a server, over TLS if wanted. One thread uses it; only Abort and SetWait
// come from others.
class NetTransport : public ByteSource {
public:
    enum class Error {
        none,
        aborted,
        timeout,
        unknownHost,
        notConnected,
        // Of the server's certificate:
        wrongDate,
        wrongName,
        unknownIssuer,
        revoked,
        badCertificate,
        broken,
    };

    NetTransport();
    ~NetTransport() override;
    NetTransport(const NetTransport&) = delete;
    NetTransport& operator=(const NetTransport&) = delete;

    // Trusted are those that TLS will check, and whom the user has named. The names of others don't lead from the
    // internet to machines beside the user.
    bool Connect(const std::string& host, uint16_t port, int timeoutMs, bool isTrusted = false);
    // From here on over TLS. Only a server whose certificate is good for the host hears a
    // word.
    bool Secure(const std::string& host);
    bool IsIdle() const;             // connected, and the server has said nothing more
    std::string PeerAddress() const; // as numbers; empty when not connected
    bool Write(const char* bytes, size_t length);
    // Waits for something, then takes what else is at hand.
    int Read(char* buffer, int length) override;
    void Abort();         // ends a waiting call and fails all that follow
    void SetWait(int ms); // how long a call waits for the server, one that waits already included
    // The server has that time for all that is read from here on: some say a little now and then, for ever.
    void WaitAnew() { m_waitsSince = std::chrono::steady_clock::now(); }
    Error LastError() const { return m_error; }

private:
    struct Tls;

    bool Fail(Error error);
    bool WaitFor(short events, const std::atomic<int>& ms);
    bool Shake();
    bool SendRaw(const char* bytes, size_t length);
    // Without waiting, -1 may also mean that nothing is there.
    int ReceiveRaw(char* buffer, int length, bool waits);
    int ReceiveTls(char* buffer, int length, bool waits);
    bool FlushTls();
    bool FeedTls(bool waits);

    int m_socket = -1;
    int m_wake; // readable once aborted, or when the wait has changed
    std::atomic<bool> m_aborted { false };
    std::atomic<int> m_waitMs { 360000 };
    std::chrono::steady_clock::time_point m_waitsSince;
    Error m_error = Error::none;
    bool m_hasAsked = false;  // so the answer is still on its way
    bool m_wasCutOff = false; // while it sent: what the other end said before is still to be read
    std::unique_ptr<Tls> m_tls;
};
