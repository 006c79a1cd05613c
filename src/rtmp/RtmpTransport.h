#pragma once

#include "net/SecureTransport.h"

#include <cstdint>

// The way on which the bytes of a connection travel. One thread reads and writes; only
// Close may come from others: it ends a waiting call and fails all that follow.
class RtmpTransport {
public:
    static constexpr uint32_t kReadWaitMs = 5;
    static constexpr uint32_t kWriteWaitMs = 20000;

    virtual ~RtmpTransport() = default;

    virtual bool Connect(const char* host, uint16_t port, uint32_t timeoutMs) = 0;
    // Waits for kReadWaitMs at most, unless others have to be asked. 0: nothing yet; -1: closed.
    virtual int Read(void* buffer, uint32_t count) = 0;
    virtual bool Write(const void* bytes, uint32_t count) = 0;
    virtual void Finish() { } // says goodbye, when everything was written
    virtual void Close() = 0;
};

class RtmpSocketTransport : public RtmpTransport {
public:
    // Tries the host's addresses in their order, each for that long.
    bool Connect(const char* host, uint16_t port, uint32_t timeoutMs) override;
    int Read(void* buffer, uint32_t count) override;
    bool Write(const void* bytes, uint32_t count) override;
    void Close() override { m_socket.Abort(); }

protected:
    SocketDialer m_socket;
};

// Over TLS. Nothing is said to a server that isn't the host.
class RtmpSecureTransport : public RtmpSocketTransport {
public:
    bool Connect(const char* host, uint16_t port, uint32_t timeoutMs) override;
    int Read(void* buffer, uint32_t count) override;
    bool Write(const void* bytes, uint32_t count) override;

private:
    SecureTransport m_secure;
};
