#include "memory/SerialStream.h"
#include "memory/TCMessage.h"
#include "tools/testkit/HeapTest.h"

#include <string>

class SerialStreamTest : public HeapTest { };

TEST_F(SerialStreamTest, ReadsWhatItWrote)
{
    SerialStream out;
    const std::string longText(70000, 'y');
    out.WriteByte(0xfe);
    out.WriteU16(0x0102);
    out.WriteU32(0x03040506);
    out.WriteDouble(-0.5);
    out.WriteString("short", SerialStream::kShortString);
    out.WriteString(longText.c_str(), SerialStream::kLongString);
    out.WriteString(nullptr, SerialStream::kShortString);
    EXPECT_EQ(memcmp(out.Data(), "\xfe\x01\x02\x03\x04\x05\x06\xbf\xe0", 9), 0);

    SerialStream in(out.Data(), out.Position());
    EXPECT_EQ(in.ReadByte(), 0xfe);
    EXPECT_EQ(in.ReadU16(), 0x0102);
    EXPECT_EQ(in.ReadU32(), 0x03040506u);
    EXPECT_EQ(in.ReadDouble(), -0.5);
    EXPECT_STREQ(in.ReadString(SerialStream::kShortString).Text(), "short");
    EXPECT_EQ(in.ReadString(SerialStream::kLongString).Text(), longText);
    EXPECT_STREQ(in.ReadString(SerialStream::kShortString).Text(), "");
    EXPECT_EQ(in.Remaining(), 0u);
    EXPECT_FALSE(in.Failed());
}

TEST_F(SerialStreamTest, WritesAgainWhereItWas)
{
    SerialStream out;
    out.WriteU32(0);
    out.WriteU16(7);
    out.SetPosition(0);
    out.WriteU32(uint32_t(out.Size()));
    out.SetPosition(out.Size());
    out.WriteByte(8);
    EXPECT_EQ(out.Size(), 7u);
    EXPECT_EQ(memcmp(out.Data(), "\0\0\0\6\0\7\x08", 7), 0);
}

TEST_F(SerialStreamTest, AReadPastTheEndFailsAndMovesOn)
{
    const uint8_t bytes[] = { 0xff, 0xff, 0xff, 0xff, 'a' };
    SerialStream in(bytes, sizeof bytes);
    EXPECT_STREQ(in.ReadString(SerialStream::kLongString).Text(), "");
    EXPECT_TRUE(in.Failed());
    EXPECT_EQ(in.Position(), 4 + 0xffffffffull);
    EXPECT_EQ(in.ReadU32(), 0u);
    EXPECT_EQ(in.Remaining(), 0u);
    SerialStream near(bytes, sizeof bytes);
    near.ReadByte();
    EXPECT_EQ(near.ReadBytes(UINT64_MAX), nullptr); // its end would lie at 0
    EXPECT_TRUE(near.Failed());
}

TEST_F(SerialStreamTest, ATooLongShortStringStaysReadable)
{
    SerialStream out;
    out.WriteString(std::string(70000, 'y').c_str(), SerialStream::kShortString);
    out.WriteByte(7);
    EXPECT_TRUE(out.Failed());
    SerialStream in(out.Data(), out.Position());
    EXPECT_EQ(in.ReadString(SerialStream::kShortString).Length(), 65535);
    EXPECT_EQ(in.ReadByte(), 7);
}

TEST_F(SerialStreamTest, MessageHeaderHasTheFormOfATag)
{
    TCMessage message(0);
    message.header.type = 0x20 | 9;
    message.SetTimestamp(0x12345678);
    message.SetStreamId(0x01020304);
    ASSERT_TRUE(message.Append("ab", 2));
    ASSERT_TRUE(message.Append("c", 1));
    EXPECT_EQ(memcmp(&message.header, "\x29\0\0\3\x34\x56\x78\x12\2\3\4", 11), 0);
    EXPECT_EQ(message.GetMediaKind(), 1);
    EXPECT_EQ(message.GetTimestamp().Ms(), 0x12345678u);
    message.isResetMarker = true;

    TCMessage* const copy = message.Clone();
    EXPECT_EQ(std::string(reinterpret_cast<char*>(copy->Payload()), copy->Length()), "abc");
    EXPECT_EQ(memcmp(&message.header, &copy->header, 11), 0);
    EXPECT_TRUE(copy->isResetMarker);
    delete copy;
}

TEST_F(SerialStreamTest, MessagesStayBelow16MB)
{
    TCMessage message(3);
    EXPECT_FALSE(message.Resize(1 << 24));
    EXPECT_EQ(message.Length(), 0u);
    message.SetLength(5);
    EXPECT_EQ(message.Length(), 3u);
    EXPECT_TRUE(message.Resize((1 << 24) - 1));
    EXPECT_FALSE(message.Append("x", 1));
    EXPECT_EQ(TCMessage::Create(1 << 24), nullptr);
    const struct {
        int type, kind;
    } kinds[] = { { 8, 0 }, { 40, 0 }, { 9, 1 }, { 41, 1 }, { 23, 3 }, { 18, 2 }, { 15, 2 }, { 0x40 | 8, 0 } };
    for (const auto& c : kinds) {
        message.header.type = uint8_t(c.type);
        EXPECT_EQ(message.GetMediaKind(), c.kind);
    }
}
