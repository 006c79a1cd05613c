/*
 * Checks the codec boxes and readers against bytes made by hand. Record assembles a decoder
 * configuration from the two sample sets, which has to come back unchanged through the parser and
 * the builder. The same inputs are also cut at each shorter length, where nothing but a refusal or
 * an unknown size is right.
 */
#include "f4v/CodecBoxes.h"

#include <gtest/gtest.h>

// 320 x 180, baseline: one row of blocks is cut off in part.
static const std::vector<uint8_t> kSps = { 0x67, 0x42, 0xC0, 0x1E, 0xDA, 0x05, 0x06, 0x7E, 0x74 };
static const std::vector<uint8_t> kPps = { 0x68, 0xCE, 0x3C, 0x80 };

static std::vector<uint8_t> Record(int spsCount, int ppsCount)
{
    // The reserved bits are set as Build sets them; otherwise the comparison of the whole record
    // would fail.
    std::vector<uint8_t> record = { 1, 0x42, 0xC0, 0x1E, 0xFF, uint8_t(0xE0 | spsCount) };
    const auto put = [&](const std::vector<uint8_t>& set) {
        record.insert(record.end(), { 0, uint8_t(set.size()) });
        record.insert(record.end(), set.begin(), set.end());
    };
    for (int i = 0; i < spsCount; i++)
        put(kSps);
    record.push_back(uint8_t(ppsCount));
    for (int i = 0; i < ppsCount; i++)
        put(kPps);
    return record;
}

TEST(AvcConfig, KeepsTheRecordAndNothingBehindItsEnd)
{
    const std::vector<uint8_t> record = Record(1, 2);
    std::vector<uint8_t> box;
    ASSERT_EQ(ParseAvcDecoderConfig(record)->Build(box), 0);
    // The record has 6 + 11 + 1 + 12 = 30 bytes and the box 38, so the last byte of its size field
    // is enough to compare.
    ASSERT_EQ(box.size(), record.size() + 8);
    EXPECT_EQ(box[3], box.size());
    EXPECT_EQ(std::vector<uint8_t>(box.begin() + 8, box.end()), record);

    for (size_t length = 0; length < record.size(); length++)
        EXPECT_FALSE(ParseAvcDecoderConfig(std::span(record).first(length))) << length;
    EXPECT_FALSE(ParseAvcDecoderConfig(Record(0, 1)));
    EXPECT_FALSE(ParseAvcDecoderConfig(Record(1, 0)));
}

TEST(AvcConfig, TellsThePictureSize)
{
    EXPECT_EQ(ReadSpsSize(kSps).width, 320);
    // 12 rows of 16 make 192, and cropping takes off 6 units of 2.
    EXPECT_EQ(ReadSpsSize(kSps).height, 180);
    for (size_t length = 0; length < kSps.size(); length++)
        EXPECT_EQ(ReadSpsSize(std::span(kSps).first(length)).width, 0) << length;
}

TEST(AvcConfig, CountsTheSets)
{
    AvcConfigBuilder builder(66, 0, 30, 4, 1, 2);
    std::vector<uint8_t> box;
    EXPECT_EQ(builder.Build(box), AvcConfigBuilder::kTooFewSps);
    EXPECT_EQ(builder.AddSps(kSps), 0);
    EXPECT_EQ(builder.AddSps(kSps), AvcConfigBuilder::kTooManySps);
    // One of two declared picture sets is added, so Build passes the first check and stops at the
    // second.
    EXPECT_EQ(builder.AddPps(kPps), 0);
    EXPECT_EQ(builder.Build(box), AvcConfigBuilder::kTooFewPps);
    EXPECT_TRUE(box.empty());
}

TEST(Esds, DescribesTheStream)
{
    const std::vector<uint8_t> expected = { 0, 0, 0, 51, 'e', 's', 'd', 's', 0, 0, 0, 0, 3, 0x80, 0x80, 0x80, 34, 0,
        0x40, 0x10, 4, 0x80, 0x80, 0x80, 20, 0x40, 0x15, 0, 6, 0, 0, 0, 0, 0, 0, 0, 0, 0, 5, 0x80, 0x80, 0x80, 2, 0x12,
        0x10, 6, 0x80, 0x80, 0x80, 1, 2 };
    EXPECT_EQ(BuildEsds(std::vector<uint8_t> { 0x12, 0x10 }, 0, 0), expected);
    // 200 needs more than 7 bits, so the length at offset 39 spreads over two of its four bytes.
    const std::vector<uint8_t> large = BuildEsds(std::vector<uint8_t>(200), 0, 0);
    EXPECT_EQ(std::vector<uint8_t>(large.begin() + 39, large.begin() + 43),
        (std::vector<uint8_t> { 0x80, 0x80, 0x81, 0x48 }));
}

TEST(AacConfig, TellsRateAndChannels)
{
    // Index 15 needs five bytes: the fourth case has them, while the fifth ends before its rate
    // and gives zeros.
    const struct {
        std::vector<uint8_t> config;
        uint32_t rate;
        int channels;
    } cases[] = {
        { { 0x12, 0x10 }, 44100, 2 },
        { { 0x13, 0x90 }, 22050, 2 },
        { { 0x11, 0x88 }, 48000, 1 },
        { { 0x17, 0x80, 0x1F, 0x40, 0x08 }, 16000, 1 },
        { { 0x17, 0x80 }, 0, 0 },
        { { 0x12 }, 0, 0 },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.config));
        EXPECT_EQ(ReadAacConfig(c.config).sampleRate, c.rate);
        EXPECT_EQ(ReadAacConfig(c.config).channels, c.channels);
    }
}
