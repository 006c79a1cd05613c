#include "rtmfp/RtmfpWire.h"
#include "rtmfp/RtmfpCipher.h"
#include "rtmfp/RtmfpKeys.h"

#include <gtest/gtest.h>

TEST(RtmfpWire, NumbersOfAnyLength)
{
    for (const uint64_t value : { 0ull, 1ull, 127ull, 128ull, 16383ull, 16384ull, 1ull << 35, ~0ull >> 1, ~0ull }) {
        SCOPED_TRACE(value);
        std::string bytes;
        AppendVlu(bytes, value);
        SerialStream in(bytes.data(), bytes.size());
        EXPECT_EQ(ReadVlu(in), value);
        EXPECT_TRUE(!in.Failed() && !in.Remaining());
        SerialStream cut(bytes.data(), bytes.size() - 1);
        ReadVlu(cut);
        EXPECT_TRUE(cut.Failed());
    }
    const std::string endless(11, char(0x81));
    SerialStream in(endless.data(), endless.size());
    ReadVlu(in);
    EXPECT_TRUE(in.Failed());
}

// What programs of other makers send, byte for byte.
TEST(RtmfpWire, TheFirstDatagram)
{
    RtmfpCipher startup(RtmfpGuard {});
    std::string hello, discriminator, packet(1, 3);
    AppendOption(discriminator, 10, "rtmfp://a/b");
    AppendVluText(hello, discriminator);
    for (char i = 0; i < 16; i++)
        hello += i;
    AppendChunk(packet, kInitiatorHello, hello);
    const std::string datagram = startup.Seal(0, packet);
    EXPECT_EQ(HexOf(datagram),
        "62248dc60fcd95a26de91864d8eb158330fe3976f7bc7b2bc7b40ec3c58aa59ea7caf72a12473a0abc7e927757dae08039536c8a");
    EXPECT_EQ(SessionIdOf(datagram), 0u);
    std::string opened;
    EXPECT_TRUE(startup.Open(datagram, opened));
    EXPECT_EQ(opened.substr(0, packet.size()), packet);
    for (size_t length = 0; length < datagram.size(); length++)
        EXPECT_FALSE(startup.Open(std::string_view(datagram).substr(0, length), opened)) << length;
}

TEST(RtmfpWire, EachPacketGetsThroughOnceAndUnchanged)
{
    const RtmfpGuard guard { { 1, 2, 3 }, "secret", 16, true };
    RtmfpCipher sender(guard), receiver(guard);
    std::vector<std::string> datagrams;
    for (int i = 0; i < 1100; i++)
        datagrams.push_back(sender.Seal(7, "packet"));
    std::string packet;
    EXPECT_TRUE(receiver.Open(datagrams[5], packet));
    EXPECT_FALSE(receiver.Open(datagrams[5], packet)); // again
    EXPECT_TRUE(receiver.Open(datagrams[3], packet));  // overtaken
    for (size_t i = 4; i < datagrams[6].size(); i++) { // the session's ID isn't guarded
        std::string changed = datagrams[6];
        changed[i] ^= 1;
        EXPECT_FALSE(receiver.Open(changed, packet)) << i;
    }
    EXPECT_TRUE(receiver.Open(datagrams[1099], packet));
    EXPECT_FALSE(receiver.Open(datagrams[6], packet)); // too old
    EXPECT_TRUE(receiver.Open(datagrams[1098], packet));
    EXPECT_FALSE(receiver.Open(datagrams[1099], packet));
}

TEST(RtmfpWire, AddressesThatAreTried)
{
    const struct {
        std::array<uint8_t, 16> bytes;
        bool isIPv6, isUnicast;
    } cases[] = {
        { { 10, 0, 0, 1 }, false, true },
        { { 8, 8, 8, 8 }, false, true },
        { { 127, 0, 0, 1 }, false, false },
        { { 169, 254, 1, 1 }, false, false },
        { { 224, 0, 0, 1 }, false, false },
        { { 255, 255, 255, 255 }, false, false },
        { {}, false, false },
        { { 0x20, 1 }, true, true },
        { { 0xFD, 1 }, true, true },
        { { 0xFE, 0x80 }, true, false },
        { { 0xFF, 2 }, true, false },
        { {}, true, false },
        { { 0, 0, 0, 0, 0, 0, 0, 0, 0, 0, 0xFF, 0xFF, 127, 0, 0, 1 }, true, false },
    };
    for (const auto& c : cases) {
        const RtmfpAddress address { c.bytes, 1935, c.isIPv6 };
        EXPECT_EQ(address.IsUnicast(), c.isUnicast) << int(c.bytes[0]) << ' ' << c.isIPv6;
        std::string bytes;
        AppendAddress(bytes, address, RtmfpAddress::kObserved);
        SerialStream in(bytes.data(), bytes.size());
        EXPECT_EQ(ReadAddress(in), address);
        EXPECT_TRUE(!in.Failed() && !in.Remaining());
    }
}
