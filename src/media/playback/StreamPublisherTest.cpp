#include "media/playback/StreamPublisher.h"

#include "media/TestMedia.h"
#include "tools/testkit/TestPlayer.h"

#include <gtest/gtest.h>

// A buffer time may change while the stream publishes: nothing is lost by it.
TEST(StreamPublisher, GoesOnWithAnotherBufferTime)
{
    TestPlayer player; // brings the heaps
    const Bytes key = { 0x12, 1, 2 };
    StreamPublisher publisher;
    const auto buffered = [&] { return publisher.Buffer().ByteCount(SendBuffer::kVideo); };
    publisher.Connect(nullptr, 1);
    publisher.Begin(1000, false);
    publisher.Send(MakeMessage(9, 0, key));
    EXPECT_EQ(buffered(), 3u);
    publisher.SetBufferTime(0);
    publisher.Send(MakeMessage(9, 40, key));
    EXPECT_EQ(buffered(), 3u);
    EXPECT_TRUE(publisher.IsVideoBehind()); // it waits for the connection itself
    publisher.SetBufferTime(1000);
    publisher.Send(MakeMessage(9, 80, key));
    EXPECT_EQ(buffered(), 6u);

    // A slow disk gets more time than a server, whatever the script says.
    publisher.Begin(0, true);
    publisher.SetBufferTime(100);
    for (uint32_t ms = 0; ms < 3000; ms += 100)
        publisher.Send(MakeMessage(9, ms, key));
    EXPECT_EQ(buffered(), 90u);
}
