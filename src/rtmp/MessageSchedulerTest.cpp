#include "rtmp/MessageScheduler.h"
#include "memory/MessageNumbers.h"
#include "rtmp/MessageStream.h"
#include "rtmp/RtmpChunkReader.h"
#include "tools/testkit/HeapTest.h"

namespace {

// Writes down what a server would read: "type@time " for each whole message.
struct MessageSchedulerTest : HeapTest, RtmpMessageListener {
    void OnMessage(std::unique_ptr<TCMessage> message) override
    {
        heard += std::to_string(message->Type()) + '@' + std::to_string(message->GetTimestamp().Ms()) + ' ';
    }

    bool SendChunks(int count)
    {
        for (int i = 0; i < count; i++) {
            std::string wire;
            if (!scheduler.AppendChunk(128, wire))
                return false;
            EXPECT_TRUE(reader.Take(reinterpret_cast<const uint8_t*>(wire.data()), wire.size()));
        }
        return true;
    }
    std::string SendAll()
    {
        while (SendChunks(1)) { }
        return std::exchange(heard, "");
    }
    static void Send(MessageStream& stream, int type, uint32_t time, size_t size = 10, int first = 0x2F)
    {
        std::string payload(size, 1);
        payload[0] = char(first);
        EXPECT_TRUE(stream.SendData(type, time, payload.data(), uint32_t(size)));
    }

    MessageStream commands;
    MessageScheduler scheduler { commands };
    RtmpChunkReader reader { *this };
    std::string heard;
};

} // namespace

TEST_F(MessageSchedulerTest, SoundGoesAheadOfPicturesAndBehindItsOwnCommands)
{
    MessageStream audio(1), video(1), control(1);
    scheduler.AddChannel(&audio, { 1000, 500 }, 100);
    scheduler.AddChannel(&video, {}, 1);
    scheduler.AddChannel(&control, {}, 10);
    Send(video, kVideoMessage, 1, 1000);
    EXPECT_TRUE(SendChunks(2));
    Send(audio, kAudioMessage, 2);
    EXPECT_EQ(SendAll(), "8@2 9@1 ");

    Send(control, kCommandMessage, 3, 1000);
    EXPECT_TRUE(SendChunks(1));
    Send(audio, kAudioMessage, 4);
    Send(video, kVideoMessage, 5);
    EXPECT_EQ(SendAll(), "20@3 8@4 9@5 ");

    Send(video, kVideoMessage, 6, 1000);
    Send(audio, kAudioMessage, 7, 1000);
    Send(control, kCommandMessage, 8); // closes the stream: what is said before that is heard
    EXPECT_EQ(SendAll(), "8@7 20@8 9@6 ");
    EXPECT_TRUE(scheduler.IsEmpty());
}

// By that a camera knows that the line is full.
TEST_F(MessageSchedulerTest, APictureIsLeavingUntilItsLastChunk)
{
    MessageStream video(1);
    const auto leavingMs = [&] { return video.LeavingMs(StreamTime(150)); };
    scheduler.AddChannel(&video, {}, 1);
    Send(video, kVideoMessage, 100, 300);
    EXPECT_EQ(leavingMs(), 50u);
    EXPECT_TRUE(SendChunks(2));
    EXPECT_EQ(leavingMs(), 50u);
    EXPECT_TRUE(SendChunks(1));
    EXPECT_EQ(leavingMs(), 0u);

    for (int i = 0; i < 2; i++)
        Send(video, kVideoMessage, 100, 300);
    EXPECT_TRUE(SendChunks(1));
    scheduler.RemoveChannel(&video); // with its connection
    EXPECT_EQ(leavingMs(), 0u);
}

TEST_F(MessageSchedulerTest, EqualsTakeTurns)
{
    MessageStream one(1), other(2);
    scheduler.AddChannel(&one, {}, 1);
    scheduler.AddChannel(&other, {}, 1);
    Send(one, kVideoMessage, 1, 100000);
    Send(other, kVideoMessage, 2, 1000);
    EXPECT_TRUE(SendChunks(16));
    EXPECT_EQ(heard, "9@2 ");
}

// Content may make thousands of streams, of which few have something to say.
TEST_F(MessageSchedulerTest, TakesAsManyChannelsAsChunksCanName)
{
    constexpr int kChannels = 65596;
    std::deque<MessageStream> streams;
    for (int i = 0; i < kChannels + 10; i++)
        scheduler.AddChannel(&streams.emplace_back(1), {}, 1);
    for (const int i : { 0, 60, 400, kChannels - 1, kChannels }) // the last one has no number left
        Send(streams[size_t(i)], kDataMessage, uint32_t(i));
    EXPECT_EQ(SendAll(), "18@0 18@60 18@400 18@65595 ");
    scheduler.RemoveChannel(&streams[60]);
    scheduler.AddChannel(&streams.back(), {}, 1); // in its place
    Send(streams.back(), kDataMessage, 7);
    EXPECT_EQ(SendAll(), "18@7 ");
    for (MessageStream& stream : streams)
        scheduler.RemoveChannel(&stream);
}

TEST_F(MessageSchedulerTest, OldSoundIsDroppedButNotWhatDecodersNeed)
{
    MessageStream audio(1);
    scheduler.AddChannel(&audio, { 1000, 500 }, 100);
    const std::string configuration { char(0xAF), 0, 0x12, 0x10 };
    EXPECT_TRUE(audio.SendData(kAudioMessage, 0, configuration.data(), 4));
    for (uint32_t time = 0; time <= 1000; time += 250)
        Send(audio, kAudioMessage, time, 10, 0xAF);
    EXPECT_EQ(SendAll(), "8@0 8@0 8@250 8@500 8@750 8@1000 ");

    EXPECT_TRUE(audio.SendData(kAudioMessage, 0, configuration.data(), 4));
    for (uint32_t time = 0; time <= 1250; time += 250)
        Send(audio, kAudioMessage, time, 10, 0xAF);
    EXPECT_EQ(SendAll(), "8@0 8@750 8@1000 8@1250 ");
}

TEST_F(MessageSchedulerTest, WhatIsHalfOutIsFinishedThoughItsChannelGoes)
{
    auto gone = std::make_unique<MessageStream>(1);
    scheduler.AddChannel(gone.get(), {}, 1);
    Send(*gone, kVideoMessage, 1, 1000);
    Send(*gone, kVideoMessage, 2, 1000);
    EXPECT_TRUE(SendChunks(3));
    scheduler.RemoveChannel(gone.get());
    gone.reset();

    MessageStream next(2);
    scheduler.AddChannel(&next, {}, 100); // on a chunk stream of its own
    Send(next, kVideoMessage, 3, 1000);
    EXPECT_EQ(SendAll(), "9@3 9@1 ");
    EXPECT_FALSE(reader.IsBroken());
}

TEST_F(MessageSchedulerTest, MessagesTakeTheNameThatTheirStreamGets)
{
    MessageStream control;
    Send(control, kCommandMessage, 1);
    EXPECT_FALSE(control.SendData(kAudioMessage, 1, "a", 1));
    control.AdoptStreamId(7);
    EXPECT_EQ(control.PopNext()->GetStreamId(), 7u);
    EXPECT_FALSE(control.CanSend());
    control.isConnected = true;
    EXPECT_TRUE(control.CanSend());
}
