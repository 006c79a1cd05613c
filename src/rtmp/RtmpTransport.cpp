#include "rtmp/RtmpTransport.h"

// The sockets tell the end (0), a failure (-1) and a wait without a byte apart.
static int ReadResult(int count)
{
    if (count == SocketDialer::kTimeout)
        return 0;
    return count > 0 ? count : -1;
}

bool RtmpSocketTransport::Connect(const char* host, uint16_t port, uint32_t timeoutMs)
{
    for (const PlatformSocketAddress& address : ResolveHost(host, port)) {
        if (m_socket.Connect(address, timeoutMs))
            return true;
        if (m_socket.IsAborted())
            break;
    }
    return false;
}

int RtmpSocketTransport::Read(void* buffer, uint32_t count)
{
    return ReadResult(m_socket.Read(buffer, count, kReadWaitMs));
}

bool RtmpSocketTransport::Write(const void* bytes, uint32_t count)
{
    return m_socket.Write(bytes, count, kWriteWaitMs);
}

bool RtmpSecureTransport::Connect(const char* host, uint16_t port, uint32_t timeoutMs)
{
    return RtmpSocketTransport::Connect(host, port, timeoutMs) && m_secure.Connect(m_socket, host, timeoutMs);
}

int RtmpSecureTransport::Read(void* buffer, uint32_t count)
{
    return ReadResult(m_secure.Read(buffer, count, kReadWaitMs));
}

bool RtmpSecureTransport::Write(const void* bytes, uint32_t count)
{
    return m_secure.Write(bytes, count, kWriteWaitMs);
}
