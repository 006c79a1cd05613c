#pragma once

#include "rtmp/MessageStream.h"
#include "rtmp/RtmpChunkReader.h"
#include "rtmp/RtmptTunnel.h"

#include <atomic>
#include <deque>
#include <memory>
#include <string>

class CorePlayer;

// One connection to a server, on a thread that looks the host up, connects, shakes hands
// and then reads and writes. The thread shares this object with whoever started it, so
// nobody ever waits for it.
class NetConnectionIO : private RtmpMessageListener {
public:
    enum Protocol : int {
        kNoProtocol = 0,
        kRtmp = 1,
        kRtmpt = 3,
        kRtmps = 4,
    };

    struct Target {
        std::string host;
        int port = -1; // the usual one
        Protocol protocol = kRtmp;
        RtmptTunnel::Options tunnel;
    };

    // The player is told of messages, and of the end, by a tick.
    // Null when there is no thread to be had.
    static std::shared_ptr<NetConnectionIO> StartConnect(CorePlayer* player, const Target& target);

    NetConnectionIO(CorePlayer* player, const Target& target);

    MessageStream commands { 0 }; // sent as soon as the connection stands

    std::unique_ptr<TCMessage> TakeMessage(); // null when there is none
    bool HasEnded() const { return m_hasEnded; }

    // What is queued still goes out, when the connection stands. The player hears
    // nothing more.
    void Close();
    void Abort(); // at once

private:
    static void ThreadEntry(void* self);
    void Run();
    void Exchange();
    void OnMessage(std::unique_ptr<TCMessage> message) override;
    void WakePlayer();
    bool IsQueueFull();

    const std::string m_host;
    const uint16_t m_port;
    const std::unique_ptr<RtmpTransport> m_transport;

    CriticalSectionLock m_lock; // guards the next three
    CorePlayer* m_player;       // null once it is no longer interested
    std::deque<std::unique_ptr<TCMessage>> m_received;
    uint64_t m_receivedBytes = 0;

    std::atomic<bool> m_isOpen = false;
    std::atomic<bool> m_isClosing = false;
    std::atomic<bool> m_hasEnded = false;
};
