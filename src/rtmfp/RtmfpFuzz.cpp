#include "rtmfp/TestNetwork.h"
#include "tools/testkit/Fuzz.h"

// Datagrams are two bytes of length and that many bytes.
template <class Take> static void ForEachPiece(const uint8_t* data, size_t size, Take take)
{
    while (size > 2) {
        const size_t length = std::min<size_t>(size_t(data[0]) << 8 | data[1], size - 2);
        if (length)
            take(std::string_view(reinterpret_cast<const char*>(data) + 2, length));
        data += 2 + length;
        size -= 2 + length;
    }
}

// What anybody can send: plain datagrams, and packets under the key that everybody knows.
FUZZ_TARGET(RtmfpStartup)
{
    TestNetwork net(1);
    TestNetwork::Node& server = net.AddServer();
    TestNetwork::Node& ann = net.Add();
    ann.Call(server);
    RtmfpCipher startup(RtmfpGuard {});
    ForEachPiece(data, size, [&](std::string_view piece) {
        for (const auto& node : net.nodes) {
            node->endpoint->Receive(server.address, piece, net.now);
            node->endpoint->Receive(server.address, startup.Seal(0, piece), net.now);
        }
        net.Run(10);
    });
}

namespace {

struct Listener : RtmfpListener {
    void OnSessionOpened(RtmfpSession&) override { }
    void OnSessionEnded(RtmfpSession&) override { }
    void OnOpenFailed(const std::string&) override { }
    bool OnFlow(RtmfpSession&, const RtmfpReceiveFlow& flow) override { return flow.metadata != "unwanted"; }
    void OnFlowEnded(RtmfpSession&, const RtmfpReceiveFlow&) override { }
    void OnMessage(RtmfpSession&, const RtmfpReceiveFlow&, std::string) override { }
};

} // namespace

// What the other end of a session can send: packets as they are before they are sealed.
FUZZ_TARGET(RtmfpPackets)
{
    static const RtmfpIdentity ann, ben;
    const auto component = [](const RtmfpIdentity& identity) {
        return MakeKeyingComponent(identity, identity.keys, {}, identity.peerId);
    };
    static RtmfpSessionKeys keys;
    if (keys.nearNonce.empty())
        MakeSessionKeys(ann.keys, component(ann), component(ben), ben.certificate, true, keys);

    Listener listener;
    uint64_t now = 1000;
    RtmfpSession session(1, true, { 2, {}, {}, "rtmfp://server", true }, keys, listener, now);
    RtmfpCipher sender(keys.in);
    std::string datagram;
    std::shared_ptr<RtmfpSendFlow> flow;
    ForEachPiece(data, size, [&](std::string_view piece) {
        session.Receive(
            sender.Seal(1, std::string(1, kFromResponder | (piece[0] & 0xFC)).append(piece.substr(1))), now);
        if (!flow && session.IsOpen()) {
            flow = session.OpenFlow({ "x" });
            for (int i = 0; i < 100; i++)
                flow->Send(std::string(size_t(i) * 50, 'x'));
        }
        now += 30;
        session.Advance(now, true);
        for (int i = 0; session.MakeDatagram(now, datagram); i++) {
            if (datagram.size() > kMaxDatagram || i > 1000)
                abort();
        }
    });
}
