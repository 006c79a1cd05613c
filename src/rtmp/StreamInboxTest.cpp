#include "rtmp/StreamInbox.h"

#include "slvm1/ScriptedPlayer.h"

#include <gtest/gtest.h>

namespace {

struct Recorder : StreamReceiver {
    void OnMedia(std::unique_ptr<TCMessage> message) override
    {
        heard += std::to_string(message->GetTimestamp().Ms()) + ' ';
    }

    std::string heard;
};

std::unique_ptr<TCMessage> Make(int type, uint32_t stream, uint32_t time, const std::string& payload = "x")
{
    std::unique_ptr<TCMessage> message(TCMessage::Create(0));
    message->Append(payload.data(), uint32_t(payload.size()));
    message->header.type = uint8_t(type);
    message->SetStreamId(stream);
    message->SetTimestamp(time);
    return message;
}

struct StreamInboxTest : testing::Test {
    TestPlayer player;
    StreamInbox inbox { player.player };
    const std::shared_ptr<Recorder> one = std::make_shared<Recorder>(), other = std::make_shared<Recorder>();
};

} // namespace

TEST_F(StreamInboxTest, MediaWaitsBehindWhatItsStreamWasTold)
{
    const std::string begin { 0, 0, 0, 0, 0, 1 }; // names stream 1
    inbox.SetReceiver(1, one);
    inbox.SetReceiver(2, other);
    inbox.Put(Make(9, 1, 1));
    inbox.Put(Make(4, 0, 2, begin));
    inbox.Put(Make(9, 1, 3));
    inbox.Put(Make(9, 2, 4));
    EXPECT_EQ(one->heard, "1 ");
    EXPECT_EQ(other->heard, "4 ");

    EXPECT_EQ(inbox.Take()->Type(), 4);
    std::unique_ptr<TCMessage> media = inbox.Take();
    inbox.Put(Make(9, 1, 5)); // while the one before is being handled
    inbox.GiveToReceiver(std::move(media));
    inbox.GiveToReceiver(inbox.Take());
    EXPECT_FALSE(inbox.Take());
    inbox.Put(Make(9, 1, 6));
    EXPECT_EQ(one->heard, "1 3 5 6 ");
}

TEST_F(StreamInboxTest, EarlyMediaIsKeptWithinLimits)
{
    inbox.Put(Make(8, 1, 1, std::string(900 << 10, 'a')));
    inbox.Put(Make(8, 2, 2));
    inbox.Put(Make(8, 1, 3, std::string(500 << 10, 'a')));
    inbox.SetReceiver(1, one);
    inbox.SetReceiver(2, other);
    EXPECT_EQ(one->heard, "3 ");
    EXPECT_EQ(other->heard, "2 ");

    inbox.SetReceiver(1, nullptr);
    EXPECT_EQ(one.use_count(), 1);
    inbox.Put(Make(8, 1, 4));
    EXPECT_EQ(one->heard, "3 ");
}

TEST_F(StreamInboxTest, WhoSaysMuchWaitsAlone)
{
    for (int i = 0; i < 1000; i++)
        inbox.Put(Make(20, 1, 1, "command"));
    inbox.Put(Make(20, 2, 1, "command"));
    EXPECT_TRUE(inbox.HasManyOf(1));
    EXPECT_FALSE(inbox.HasManyOf(2) || inbox.IsFull());
    while (inbox.Take()) { }
    EXPECT_FALSE(inbox.HasManyOf(1));
    inbox.Put(Make(20, 1, 1, std::string(300 << 10, 'a')));
    EXPECT_TRUE(inbox.HasManyOf(1));
}
