#include "rtmp/NetConnectionIO.h"

#include "host/runtime/PlatformThread.h"
#include "player/CorePlayer.h"
#include "rtmp/RtmpLink.h"

static constexpr uint32_t kConnectMs = 20000;
static constexpr uint32_t kCommandChunkStream = 3;
static constexpr uint64_t kMaxReceivedBytes = 16u << 20; // waiting for the main thread
static constexpr uint64_t kMessageOverhead = 128;

static uint16_t PortOf(const NetConnectionIO::Target& target)
{
    if (target.port >= 0)
        return uint16_t(target.port);
    switch (target.protocol) {
    case NetConnectionIO::kRtmpt:
        return 80;
    case NetConnectionIO::kRtmps:
        return 443;
    default:
        return 1935;
    }
}

static std::unique_ptr<RtmpTransport> MakeTransport(CorePlayer* player, const NetConnectionIO::Target& target)
{
    switch (target.protocol) {
    case NetConnectionIO::kRtmpt:
        return std::make_unique<RtmptTunnel>(player, target.tunnel);
    case NetConnectionIO::kRtmps:
        return std::make_unique<RtmpSecureTransport>();
    default:
        return std::make_unique<RtmpSocketTransport>();
    }
}

std::shared_ptr<NetConnectionIO> NetConnectionIO::StartConnect(CorePlayer* player, const Target& target)
{
    if (target.protocol == kRtmps && !SecureTransport::IsAvailable())
        return nullptr;
    const auto io = std::make_shared<NetConnectionIO>(player, target);
    auto* const shared = new std::shared_ptr<NetConnectionIO>(io);
    if (StartRawThread(ThreadEntry, shared))
        return io;
    delete shared;
    return nullptr;
}

NetConnectionIO::NetConnectionIO(CorePlayer* player, const Target& target)
    : m_host(target.host)
    , m_port(PortOf(target))
    , m_transport(MakeTransport(player, target))
    , m_player(player)
{
}

// --- For the main thread

std::unique_ptr<TCMessage> NetConnectionIO::TakeMessage()
{
    const LockGuard guard(m_lock);
    if (m_received.empty())
        return nullptr;
    std::unique_ptr<TCMessage> message = std::move(m_received.front());
    m_received.pop_front();
    m_receivedBytes -= message->Length() + kMessageOverhead;
    return message;
}

void NetConnectionIO::Close()
{
    {
        const LockGuard guard(m_lock);
        m_player = nullptr;
    }
    m_isClosing = true;
    if (!m_isOpen)
        m_transport->Close();
}

void NetConnectionIO::Abort()
{
    Close();
    m_transport->Close();
}

// --- The thread

void NetConnectionIO::ThreadEntry(void* self)
{
    const std::unique_ptr<std::shared_ptr<NetConnectionIO>> io(static_cast<std::shared_ptr<NetConnectionIO>*>(self));
    (*io)->Run();
}

void NetConnectionIO::Run()
{
    if (m_transport->Connect(m_host.c_str(), m_port, kConnectMs))
        Exchange();
    m_transport->Close();
    m_hasEnded = true;
    WakePlayer();
}

void NetConnectionIO::Exchange()
{
    RtmpLink link(*m_transport, *this);
    if (!link.Open())
        return;
    m_isOpen = true;
    RtmpChunkWriter writer(kCommandChunkStream);
    for (;;) {
        // Asked first: what was sent before the close is then in the queue.
        const bool isClosing = m_isClosing;
        while (!link.IsWindowFull()) {
            if (!writer.HasMore())
                writer.Start(commands.PopNext());
            if (!writer.HasMore())
                break;
            if (!link.SendChunk(writer))
                return;
        }
        if (isClosing && !writer.HasMore() && commands.IsEmpty()) {
            m_transport->Finish();
            return;
        }
        // A server that sends faster than scripts run has to wait.
        if (IsQueueFull())
            PlatformSleep(RtmpTransport::kReadWaitMs);
        else if (!link.ReadStep())
            return;
    }
}

void NetConnectionIO::OnMessage(std::unique_ptr<TCMessage> message)
{
    // An aggregate can bring a million at once. Ends with the connection's owner, too.
    while (IsQueueFull())
        PlatformSleep(RtmpTransport::kReadWaitMs);
    {
        const LockGuard guard(m_lock);
        if (!m_player)
            return;
        m_receivedBytes += message->Length() + kMessageOverhead;
        m_received.push_back(std::move(message));
    }
    WakePlayer();
}

void NetConnectionIO::WakePlayer()
{
    const LockGuard guard(m_lock);
    if (m_player)
        m_player->RequestImmediateTick();
}

bool NetConnectionIO::IsQueueFull()
{
    const LockGuard guard(m_lock);
    return m_player && m_receivedBytes > kMaxReceivedBytes;
}
