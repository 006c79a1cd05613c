// Connections over datagrams, to the small server on this machine.

#include "rtmp/peers/RtmfpBridge.h"
#include "platform/net/TestInterfaces.h"
#include "rtmfp/DatagramSockets.h"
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

// Numbers of streams have 24 bits, and those of the server are the lowest.
TEST_F(RtmfpBridgeTest, WhoAsksForCountlessStreamsNeverSpeaksAsTheServer)
{
    player.Run("var hear = function () { this.call('setPeerInfo', null, 'here'); trace(this.name); };"
               "c = new NetConnection(); c.name = 'c'; c.onStatus = hear; c.tell = function () { trace('told'); };"
               "d = new NetConnection(); d.name = 'd'; d.onStatus = hear;"
               "c.connect('"
        + Address() + "', 'Ann'); d.connect('" + Address() + "', 'Ben');");
    ASSERT_TRUE(TracesUntil("c\nd\n"));
    const auto connectionOf = [&](const char* name) {
        return NetConnectionCore::Of(
            player.player->RootMovie()->GetScriptObject()->FindMemberByName(name)->GetObject());
    };
    RtmfpBridge& asked = *connectionOf("c")->Bridge();
    const std::shared_ptr<void> publishing = asked.BeginPublishing();
    while (asked.MakeStreamId() < 0xFFFFFF) { }

    const std::shared_ptr<NetConnectionIO> asking = connectionOf("d")->IO();
    MessageStream words(asking->Bridge()->MakeStreamId());
    asked.SetMeetsPeers(true);
    asking->Bridge()->SetMeetsPeers(true);
    asking->Bridge()->AwaitPeer(RtmfpBridge::kFirstPeerStream);
    asking->scheduler.AddChannel(&words, {}, MessageScheduler::kCommandPriority);
    std::string peerId;
    ReadPeerId(asked.GetNames().nearId, peerId);
    asking->Bridge()->ConnectPeer(RtmfpBridge::kFirstPeerStream, peerId);
    constexpr std::string_view kTell("\2\0\4tell\0\0\0\0\0\0\0\0\0\5", 17);
    words.SendData(kCommandMessage, 0, kTell.data(), uint32_t(kTell.size()));
    player.WaitFor([&, until = GetClockMs() + 1000] { return GetClockMs() > until; });
    asking->scheduler.RemoveChannel(&words);
    EXPECT_EQ(player.TakeTraces(), "");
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
