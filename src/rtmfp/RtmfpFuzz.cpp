/*
 * Throws arbitrary bytes at the protocol code in three fuzz targets, which differ in how deep the
 * bytes get. ForEachPiece cuts the input into pieces; one target hands them to the nodes of a test
 * network, one seals them with the keys of a ready session, and one wraps and signs them as group
 * messages. The last two move their own clock after each piece, so that timed work runs too.
 * Besides crashes, they look for broken limits and then abort.
 */
#include "memory/PageHeap.h"
#include "rtmfp/TestNetwork.h"
#include "rtmfp/group/RtmfpGroup.h"
#include "tools/testkit/Fuzz.h"

#include <cmath>

// Datagrams are two bytes of length and that many bytes.
template <class Take> static void ForEachPiece(const uint8_t* data, size_t size, Take take)
{
    // A length beyond the end is cut to what is left: 00 05 41 42 gives the piece "AB". Empty
    // pieces are skipped because the takers read piece[0], and one or two bytes left at the end
    // are ignored.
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
    // Refuses one name, so that the input can reach both the accepting and the refusing path.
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
    // The keys outlive a run. MakeSessionKeys fills the nonces only when it succeeds, so an empty
    // one means that there are no keys yet.
    if (keys.nearNonce.empty())
        MakeSessionKeys(ann.keys, component(ann), component(ben), ben.certificate, true, keys);

    Listener listener;
    uint64_t now = 1000;
    RtmfpSession session(1, true, { 2, {}, {}, "rtmfp://server", true }, keys, listener, now);
    RtmfpCipher sender(keys.in);
    std::string datagram;
    std::shared_ptr<RtmfpSendFlow> flow;
    ForEachPiece(data, size, [&](std::string_view piece) {
        // Sealed with the keys for incoming packets, or the session couldn't read it. The low two
        // bits of the first byte make way for kFromResponder, as the keys were made for an
        // initiator; the other six stay with the input.
        session.Receive(
            sender.Seal(1, std::string(1, kFromResponder | (piece[0] & 0xFC)).append(piece.substr(1))), now);
        if (!flow && session.IsOpen()) {
            flow = session.OpenFlow({ "x" });
            // Lengths run from 0 to 4950 bytes, and those from 1100 on need several fragments, so
            // acknowledgements in the input have something to act on.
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

// What the members of a group send to one of them, whose script grants every request. Streams are signed, since
// unsigned ones are dropped at once.
FUZZ_TARGET(GroupMessages)
{
    if (!PageHeap::Get())
        PageHeap::Create();
    static const SigningKey key;
    const GroupSpecifier specifier("G:010001010102010301020e4100");
    RtmfpGroup group(specifier, std::string(kPeerIdSize, 'm'));
    const std::string others[] = { std::string(kPeerIdSize, 'a'), std::string(kPeerIdSize, 'z') };
    const int listener = group.AddListener();
    uint64_t now = 100000;
    for (const std::string& other : others)
        group.AddNeighbor(other);
    group.ChangeHave(true, 0, 9);
    group.ChangeWant(true, 5, 1000);
    group.Publish("own", now);
    group.Subscribe("s");
    ForEachPiece(data, size, [&](std::string_view piece) {
        const std::string& other = others[piece[0] & 1];
        const std::string head = std::string(1, piece[0] & 4 ? 9 : 12) + std::string("\0\1s", 3);
        std::string message(piece.substr(1));
        if ((piece[0] & 6) == 2) { // news
            // Cut or filled with zeros to five bytes. The public key is appended before signing,
            // so the signature covers it as well.
            message.resize(5);
            message = head + message + key.Public();
            message += key.Sign(message);
        } else if (piece[0] & 4) { // media, whose numbers are mostly small
            message.resize(std::max<size_t>(message.size(), 13));
            // Unless bit 8 is set, the first six of the 13 bytes become zero. The signature stands
            // between numbers and payload but covers both.
            std::fill_n(message.begin(), piece[0] & 8 ? 0 : 6, '\0');
            const std::string numbers = head + message.substr(0, 13), payload = message.substr(13);
            message = numbers + key.Sign(numbers + payload) + payload;
        }
        if (group.MayTake(other, message, now))
            group.Take(other, message, now);
        // Gets each message, even one that MayTake has refused.
        group.TakePart(other, message);
        now += uint8_t(piece[0]) * 10;
        group.Advance(now);
        for (const GroupEvent& event : group.TakeEvents(listener)) {
            const std::string_view value = "value";
            if (event.kind == GroupEvent::received)
                group.JudgeObject(event, event.value.size() % 2 == 0);
            else if (event.kind == GroupEvent::wanted)
                group.AnswerRequest(event.requestId, &value);
        }
        group.TakeMessages("s");
        if (group.TakeOutgoing().size() > 20000 || std::isnan(group.BytesPerSecond(RtmfpGroup::kPostIn, now)))
            abort();
    });
}
