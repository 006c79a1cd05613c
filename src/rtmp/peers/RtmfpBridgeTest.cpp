// Connections over datagrams, to the small server on this machine.

#include "rtmp/peers/RtmfpBridge.h"
#include "platform/net/TestInterfaces.h"
#include "player/script/ScriptValues.h"
#include "rtmfp/DatagramSockets.h"
#include "rtmfp/group/GroupBeacon.h"
#include "rtmfp/group/GroupSpecifier.h"
#include "rtmp/NetConnectionCore.h"
#include "rtmp/NetConnections.h"
#include "runtime/Clock.h"
#include "slvm1/ScriptedPlayer.h"
#include "tools/meetingserver/MeetingServer.h"

#include <gtest/gtest.h>
#include <thread>

namespace {

struct RtmfpBridgeTest : testing::Test {
    RtmfpBridgeTest()
    {
        NetConnections::Attach(*player.player);
        thread = std::thread([this] { server.Run(); });
    }
    ~RtmfpBridgeTest() override
    {
        NetConnections::Detach(*player.player);
        server.Stop();
        thread.join();
    }

    std::string Address() const { return "rtmfp://127.0.0.1:" + std::to_string(server.Port()) + "/room"; }
    bool TracesUntil(const std::string& end)
    {
        player.WaitFor([&] { return (traces += player.TakeTraces()).ends_with(end); });
        return traces.ends_with(end);
    }

    ScriptedPlayer player;
    MeetingServer server;
    std::thread thread;
    std::string traces;
};

} // namespace

TEST_F(RtmfpBridgeTest, ConnectsAndCallsLikeAnyOther)
{
    player.Run(
        "var c = new NetConnection(); c.onStatus = function (info) { trace(info.code + ' ' + this.isConnected);"
        "  if (this.isConnected) this.call('echo', { onResult: function (v) { trace(v.length); c.close(); } }, big);"
        "}; var big = 'x'; while (big.length < 30000) big += big; c.connect('"
        + Address() + "', 'Ann');");
    EXPECT_TRUE(TracesUntil("Closed false\n"));
    EXPECT_EQ(traces, "NetConnection.Connect.Success true\n32768\nNetConnection.Connect.Closed false\n");
}

namespace {

// Two who have been introduced; the first publishes.
struct RtmfpPeersTest : RtmfpBridgeTest {
    RtmfpPeersTest()
    {
        player.Run("var hear = function () { this.call('setPeerInfo', null, 'here'); trace(this.name); };"
                   "c = new NetConnection(); c.name = 'c'; c.onStatus = hear; c.tell = function () { trace('told'); };"
                   "d = new NetConnection(); d.name = 'd'; d.onStatus = hear;"
                   "c.connect('"
            + Address() + "', 'Ann'); d.connect('" + Address() + "', 'Ben');");
        EXPECT_TRUE(TracesUntil("c\nd\n"));
        asked = CoreOf("c")->IO();
        asking = CoreOf("d")->IO();
        publishing = asked->Bridge()->BeginPublishing();
        for (const auto& io : { asked, asking })
            io->Bridge()->SetMeetsPeers(true);
        ReadPeerId(asked->Bridge()->GetNames().nearId, peerId);
    }
    NetConnectionCore* CoreOf(const char* name) const
    {
        ScriptObject* const movie = player.player->RootMovie()->GetScriptObject();
        return NetConnectionCore::Of(movie->FindMemberByName(name)->GetObject());
    }
    // The second calls a function of the first, on a stream of its own.
    void Tell()
    {
        constexpr std::string_view kTell("\2\0\4tell\0\0\0\0\0\0\0\0\0\5", 17);
        const uint32_t streamId = asking->Bridge()->MakeStreamId();
        MessageStream words(streamId);
        asking->Bridge()->AwaitPeer(streamId);
        asking->scheduler.AddChannel(&words, {}, MessageScheduler::kCommandPriority);
        asking->Bridge()->ConnectPeer(streamId, peerId);
        words.SendData(kCommandMessage, 0, kTell.data(), uint32_t(kTell.size()));
        asking->scheduler.RemoveChannel(&words);
        streams.push_back(streamId);
    }

    std::shared_ptr<NetConnectionIO> asked, asking;
    std::shared_ptr<void> publishing;
    std::string peerId;
    std::vector<uint32_t> streams;
};

} // namespace

// Numbers of streams have 24 bits, and those of the server are the lowest.
TEST_F(RtmfpPeersTest, WhoAsksForCountlessStreamsNeverSpeaksAsTheServer)
{
    while (asked->Bridge()->MakeStreamId() < 0xFFFFFF) { }
    Tell();
    player.WaitFor([&, until = GetClockMs() + 1000] { return GetClockMs() > until; });
    EXPECT_EQ(player.TakeTraces(), "");
}

// While a question to the user stands, for one.
TEST_F(RtmfpPeersTest, WhoAsksForManyStreamsWaitsAsLongAsThePlayerDoes)
{
    for (int i = 0; i < 25; i++) {
        for (int j = 0; j < 40; j++)
            Tell();
        Sleep(50);
        for (const uint32_t stream : std::exchange(streams, {}))
            asking->Bridge()->DisconnectPeer(stream);
        Sleep(50);
    }
    const size_t events = asked->Bridge()->TakePeerEvents().size();
    EXPECT_GT(events, 100u);
    EXPECT_LT(events, 700u);
}

namespace {

// Of another program: it goes to the next server as soon as that one is there.
struct LeavingStream : ConnectionStream {
    ScriptObject* GetScriptObject() const override { return nullptr; }
    bool OnCommand(const char* name, const ScriptValue*, int, ScriptValue*) override
    {
        heard += name;
        return true;
    }
    void OnStreamEvent(uint16_t) override { }
    bool OnPeerEvent(const PeerEvent& event) override
    {
        streamId = event.streamId;
        heard += "leaves ";
        return connection->Connect(next, nullptr, 0);
    }
    void OnConnectionEnded() override { }
    void ServiceFrame() override { }

    NetConnectionCore* connection = nullptr;
    ScriptValue next;
    std::string heard;
};

} // namespace

TEST_F(RtmfpPeersTest, WhatWasSaidAtOneServerIsNotHeardAtTheNext)
{
    constexpr uint32_t kFlags = kGCZeroFill | kGCPointers | kGCFinalize;
    auto* const stream = new (player.player->collector, kFlags) LeavingStream;
    stream->connection = CoreOf("c");
    stream->next = player.player->values.MakeString(Address().c_str());
    stream->connection->AddStream(stream);
    Tell();
    for (int i = 0; i < 5000 && !asked->inbox.HasWaiting(); i++)
        Sleep(1);
    player.WaitFor([&] { return !stream->heard.empty(); });
    EXPECT_EQ(stream->heard, "leaves ");
}

// The user may take it back that others learn this machine's address.
TEST_F(RtmfpPeersTest, WhoMeetsNobodyIsSilentOnTheNetwork)
{
    // Its only option is the address 239.255.71.4:7104.
    const GroupSpecifier specifier("G:070aefff47041bc0");
    ASSERT_EQ(specifier.multicastAddresses.size(), 1u);
    const GroupBeacon listener(specifier.multicastAddresses[0], specifier.id, "somebody");
    const auto hears = [&] {
        std::string peerId;
        RtmfpAddress address;
        player.WaitFor(
            [&, until = GetClockMs() + 1000] { return listener.Hear(peerId, address) || GetClockMs() > until; });
        return peerId == this->peerId;
    };
    asked->Bridge()->SetMeetsPeers(false);
    const std::shared_ptr<RtmfpGroup> group = asked->Bridge()->JoinGroup(specifier);
    EXPECT_FALSE(hears());
    asked->Bridge()->SetMeetsPeers(true);
    if (!hears())
        GTEST_SKIP() << "this machine has no network for many";
}

TEST(DatagramSockets, TellOfAllNetworksOfTheMachine)
{
    std::thread([] {
        if (!EnterOwnNetwork())
            GTEST_SKIP() << "networks of one's own aren't allowed here";
        SetInterfaceAddress("lo:1", "10.1.0.1");
        SetInterfaceAddress("lo:2", "192.168.7.1");
        DatagramSockets sockets;
        ASSERT_TRUE(sockets.Open());
        std::string places;
        for (const RtmfpAddress& place : sockets.PlacesFacing({ { 192, 168, 7, 9 }, 1935 })) {
            EXPECT_NE(place.port, 0);
            places += TextOf(place).substr(0, TextOf(place).find(':')) + ' ';
        }
        EXPECT_EQ(places, "192.168.7.1 10.1.0.1 ");
    }).join();
}
