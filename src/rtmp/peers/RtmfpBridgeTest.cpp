// Connections over datagrams, to the small server on this machine.

#include "platform/net/TestInterfaces.h"
#include "rtmfp/DatagramSockets.h"
#include "rtmp/NetConnections.h"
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
