#pragma once

#include "rtmfp/RtmfpEndpoint.h"
#include "tools/meetingserver/Client.h"

#include <cstdint>
#include <functional>
#include <map>
#include <memory>
#include <string>

// A client that comes by datagrams. Each of its streams has a flow, and one for sound, which doesn't wait for
// pictures.
class DatagramClient final : public Client {
public:
    DatagramClient(int id, RtmfpSession& session, Hear hear);

    void Send(
        ChunkStream chunkStream, int type, uint32_t streamId, uint32_t timestamp, std::string_view payload) override;
    size_t WaitingBytes() const override;
    bool IsFull() override;
    void OnStreamEnded(uint32_t streamId) override;
    void Greet() override;
    void SetPlace(const std::string& place) override;
    void Hide() override;
    std::string PeerId() const override { return HexOf(m_session.far.peerId); }

    bool AcceptFlow(const RtmfpReceiveFlow& flow);
    void TakeMessage(const RtmfpReceiveFlow& flow, const std::string& message);

private:
    struct Stream {
        uint64_t farFlow = 0; // the client's first for it
        std::shared_ptr<RtmfpSendFlow> flow, sound;
    };

    void Sync(const Stream& stream);

    RtmfpSession& m_session;
    std::map<uint32_t, Stream> m_streams;
    uint32_t m_syncs = 0;
    uint32_t m_leastRoundTripMs = UINT32_MAX;
    int64_t m_lateSinceMs = 0; // pictures; 0: they aren't
};

// All of them, through one socket. They are introduced to each other when they ask, and then
// talk without the server.
class DatagramClients : private RtmfpListener {
public:
    // Both are called in Step. Null: there is no room.
    using Welcome = std::function<DatagramClient*(RtmfpSession& session)>;
    using Leave = std::function<void(DatagramClient& client)>;

    DatagramClients(uint16_t port, Welcome welcome, Leave leave);
    ~DatagramClients();
    DatagramClients(const DatagramClients&) = delete;
    DatagramClients& operator=(const DatagramClients&) = delete;

    void Step();        // hears and says what there is
    int WaitMs() const; // until the next step, unless something comes to the socket

    const int socket;

private:
    void OnSessionOpened(RtmfpSession& session) override;
    void OnSessionEnded(RtmfpSession& session) override;
    void OnOpenFailed(const std::string&) override { } // it calls nobody
    bool OnFlow(RtmfpSession& session, const RtmfpReceiveFlow& flow) override;
    void OnFlowEnded(RtmfpSession&, const RtmfpReceiveFlow&) override { }
    void OnMessage(RtmfpSession& session, const RtmfpReceiveFlow& flow, std::string message) override;
    bool MayTake(const RtmfpSession& session, const RtmfpReceiveFlow& flow, std::string_view next) override;
    void MakeRoom();

    const Welcome m_welcome;
    const Leave m_leave;
    std::unique_ptr<RtmfpEndpoint> m_endpoint;
    std::map<uint32_t, DatagramClient*> m_clients; // by their sessions
    bool m_keepsWaiting = false;                   // messages of clients that have said much
};
