/*
 * Tests the decoder from its public calls, first with streams from an encoder, then with blocks
 * put together bit by bit. Player holds a decoder and collects its sound per channel; Play feeds
 * it bytes until they are used up or an error comes, and Render checks the record against the
 * buffer. Channel, Single, Pair and Fill build the syntax elements, so that a test can change one
 * field and watch the result or the sound. Since the first frame is silent, the expected lengths
 * are one frame short of what was played.
 */
#include "codecs/aac/AacDecoder.h"
#include "codecs/TestBits.h"
#include "codecs/TestSound.h"
#include "codecs/aac/AacConfig.h"
#include "codecs/aac/AacFilterbank.h"
#include "codecs/aac/AacPcmOutput.h"
#include "codecs/aac/AacTables.h"
#include "codecs/aac/AacTestStream.h"
#include "codecs/sbr/SbrTestPayload.h"
#include "tools/testkit/HeapTest.h"

namespace {
// A decoder and all the sound that it gave.
struct Player {
    explicit Player(AacStreamFormat stream, int channels = 2)
    {
        const AacOutputFormat output { 6, channels, 1, 0 };
        EXPECT_EQ(decoder.SetOutputFormat(&output), kAacOk);
        EXPECT_EQ(decoder.SetStreamFormat(&stream), kAacOk);
    }

    // Plays all frames in the bytes from their start. It stops at the first error, and the sound
    // of the frames before it stays in the channels. The decoder lives on, so a second call
    // continues with its state.
    int Play(const std::vector<uint8_t>& bytes)
    {
        AacAccessUnit unit { bytes.data(), 0, int32_t(bytes.size()), int32_t(bytes.size()) };
        while (unit.consumed < unit.length) {
            if (const int result = decoder.DecodeAccessUnit(&unit, &info))
                return result;
            Render();
        }
        return kAacOk;
    }

    void Render()
    {
        // Room for 8 channels of a doubled frame, which has 2048 samples each.
        std::vector<float> samples(2048 * 8);
        AacPcmBuffer buffer { reinterpret_cast<uint8_t*>(samples.data()), 0, 0, int32_t(samples.size() * 4) };
        EXPECT_EQ(decoder.RenderFrame(&buffer, &record), kAacOk);
        EXPECT_EQ(buffer.fill, record.bytesWritten);
        EXPECT_EQ(buffer.fill, record.channels * record.samplesPerChannel * 4);
        // A frame without sound has a fill of 0, and then the loop doesn't run; that matters
        // because record.channels may be 0 there.
        for (int i = 0; i < buffer.fill / 4; i++)
            channels[i % record.channels].push_back(samples[i]);
    }

    AacDecoder decoder;
    AacAccessUnitInfo info;
    AacFrameRecord record;
    std::vector<float> channels[8];
};
} // namespace

class AacTest : public HeapTest { };

constexpr int kEncoderAndDecoderDelay = 576; // the first frame gives no sound

TEST_F(AacTest, DecodesWhatAnEncoderMade)
{
    for (int rate : { 96000, 88200, 64000, 48000, 44100, 32000, 24000, 22050, 16000, 12000, 11025, 8000 }) {
        for (int channels = 1; channels <= 2; channels++) {
            SCOPED_TRACE(testing::Message() << rate << " Hz, channels: " << channels);
            const std::vector<int16_t> left = ToSamples(MakeMusic(rate, 30720, 1));
            // The second channel gets other music than the first, so swapped or mixed channels
            // would fail the comparison.
            const std::vector<int16_t> right = ToSamples(MakeMusic(rate, 30720, 2));
            // One channel is played as raw blocks and two with ADTS headers, so both ways of
            // framing meet every rate.
            const bool hasHeaders = channels == 2;
            Player player({ hasHeaders ? kAacAdts : kAacRaw, kAacLowComplexity, rate, channels });
            // About 3 bits per sample and channel: 264600 for stereo at 44100. At 96000 that would
            // be 576000, so the limit of 320000 applies.
            const int bitrate = std::min(rate * 3 * channels, 320000);
            for (const auto& unit :
                MakeAacUnits(rate, channels, bitrate, hasHeaders, channels == 1 ? left : Interleave(left, right)))
                ASSERT_EQ(player.Play(unit), kAacOk);
            EXPECT_EQ(player.record.sampleRate, rate);
            EXPECT_EQ(player.info.channels, channels);
            EXPECT_GT(SignalToNoise(left, player.channels[0], kEncoderAndDecoderDelay), 18);
            const std::vector<int16_t>& last = channels == 1 ? left : right;
            EXPECT_GT(SignalToNoise(last, player.channels[channels - 1], kEncoderAndDecoderDelay), 18);
        }
    }
}

TEST_F(AacTest, FindsFramesInAStream)
{
    const std::vector<int16_t> sound = ToSamples(MakeMusic(44100, 8 * 1024, 1));
    // The length sits in the low 2 bits of the fourth byte, the fifth byte and the top 3 bits of
    // the sixth. Here that is 0, 0 and 0xBF >> 5 = 5, less than the 7 bytes of the header itself,
    // so the search must go on.
    std::vector<uint8_t> stream = { 0xFF, 0xF1, 0x50, 0x80, 0x00, 0xBF, 0xFC }; // a header of 5 bytes is none
    for (const auto& unit : MakeAacUnits(44100, 1, 64000, true, sound))
        stream.insert(stream.end(), unit.begin(), unit.end());
    const size_t complete = stream.size();
    stream.insert(stream.end(), stream.begin() + 7, stream.begin() + 60); // the begin of another
    Player player({ kAacAdts, kAacLowComplexity, 44100, 1 });
    // The whole frames are played before the cut one at the end asks for more data.
    EXPECT_EQ(player.Play(stream), kAacNeedsData);
    EXPECT_EQ(player.channels[0].size() % 1024, 0u);
    EXPECT_GE(player.channels[0].size(), 6u * 1024);

    // A raw stream that turns out to have headers.
    Player unsure({ kAacRawOrAdts, kAacLowComplexity, 44100, 1 });
    stream.resize(complete);
    // Drops the false header, so the stream now starts with a real frame.
    stream.erase(stream.begin(), stream.begin() + 7);
    // The first call finds out that there are headers and gives no sound. The second starts at the
    // same bytes and plays them, which works only if the decoder remembers what it found. The
    // sound must then equal that of the player that knew from the start.
    EXPECT_EQ(unsure.Play(stream), kAacNeedsData);
    EXPECT_EQ(unsure.Play(stream), kAacOk);
    EXPECT_EQ(unsure.channels[0], player.channels[0]);
}

// --- Configuration

TEST_F(AacTest, ReadsConfigurations)
{
    // The first case by its bits: 0x12 0x10 is 00010 0100 0010 000, which is type 2, rate index 4
    // for 44100, two channels and three flags of 0. An sbrPresent of -1 means that the stream
    // doesn't say.
    const struct {
        std::vector<uint8_t> bytes;
        int result;
        int objectType, rate, channels, sbrPresent, extensionType, extensionRate;
    } cases[] = {
        { { 0x12, 0x10 }, kAacOk, 2, 44100, 2, -1, 0, 44100 },
        // SBR first, then the core type
        { TestBits().Add(5, 5).Add(7, 4).Add(1, 4).Add(4, 4).Add(2, 5).Add(0, 3).PadToByte().Bytes(), kAacOk, 2, 22050,
            1, 1, 5, 44100 },
        // behind the configuration
        { TestBits()
                .Add(2, 5)
                .Add(7, 4)
                .Add(2, 4)
                .Add(0, 3)
                .Add(0x2B7, 11)
                .Add(5, 5)
                .Add(1, 1)
                .Add(4, 4)
                .PadToByte()
                .Bytes(),
            kAacOk, 2, 22050, 2, 1, 5, 44100 },
        { TestBits().Add(1, 5).Add(15, 4).Add(44000, 24).Add(2, 4).Add(0, 3).PadToByte().Bytes(), kAacOk, 1, 44000, 2,
            -1, 0, 44000 },
        { { 0xFF, 0xF1, 0x50, 0x80, 0x10, 0x1F, 0xFC }, kAacOk, 2, 44100, 2, -1, 2, 44100 }, // ADTS
        { { 0x1A, 0x10 }, kAacUnsupported },                                                 // SSR
        { { 0x22, 0x10 }, kAacUnsupported },                                                 // LTP
        { { 'A', 'D', 'I', 'F', 0, 0 }, kAacUnsupported },
        { { 0x12 }, kAacUnsupported },
        { {}, kAacUnsupported },
    };
    // One decoder takes all cases, so a refused configuration must not spoil the next one.
    AacDecoder decoder;
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.bytes));
        AacDecoderSpecificInfo info {};
        info.data = c.bytes.data();
        info.length = int32_t(c.bytes.size());
        ASSERT_EQ(decoder.SetDecoderSpecificInfo(&info), c.result);
        // Nothing is promised about the fields after a refusal, so they aren't compared.
        if (c.result)
            continue;
        EXPECT_EQ(info.objectType, c.objectType);
        EXPECT_EQ(info.sampleRate, c.rate);
        EXPECT_EQ(info.channelConfiguration, c.channels);
        EXPECT_EQ(info.sbrPresent, c.sbrPresent);
        EXPECT_EQ(info.extensionObjectType, c.extensionType);
        EXPECT_EQ(info.extensionSampleRate, c.extensionRate);
    }
    EXPECT_STREQ(AacObjectTypeName(2), "AAC LC");
    EXPECT_STREQ(AacObjectTypeName(99), "Reserved 31");
}

// --- Blocks made by hand

// A channel stream with one band of lines 0 to 3, up to where its spectrum begins.
static TestBits Channel(int book, int gain, bool hasOwnWindow = true)
{
    TestBits bits;
    bits.Add(gain, 8);
    // The window: a reserved bit, a long sequence, its shape, one band in use and no prediction.
    // The channels of a pair with a common window leave it out, as Pair writes it once for both.
    if (hasOwnWindow)
        bits.Add(0, 1).Add(0, 2).Add(0, 1).Add(1, 6).Add(0, 1);
    return bits.Add(book, 4).Add(1, 5);
}

// Its one band would have 124 more behind it.
static TestBits LongSection()
{
    // A length of 31 in a long window means that more follows. Four of them and a 1 make 4 * 31 +
    // 1 = 125 bands, where the window has said that there is one.
    return TestBits()
        .Add(100, 8)
        .Add(0, 1)
        .Add(0, 2)
        .Add(0, 1)
        .Add(1, 6)
        .Add(0, 1)
        .Add(0, 4)
        .Add(0xFFFFF, 20)
        .Add(1, 5);
}

static const TestBits kNoChange = TestBits().Add(0, 1); // of the scale factor
static const TestBits kNoTools = TestBits().Add(0, 3);  // pulses, noise shaping, gain control

// Mask 0 turns mid/side off, 1 sends a flag for each band and 2 turns it on everywhere; 3 is
// forbidden and serves as an error. With mask 1 the one band needs one flag, which is set here.
static TestBits Pair(int mask, const TestBits& first, const TestBits& second)
{
    TestBits bits;
    bits.Add(1, 3).Add(0, 4).Add(1, 1).Add(0, 1).Add(0, 2).Add(0, 1).Add(1, 6).Add(0, 1).Add(mask, 2);
    if (mask == 1)
        bits.Add(1, 1);
    return bits.Add(first).Add(second).Add(7, 3).PadToByte();
}

static TestBits Single(const TestBits& channel)
{
    return TestBits().Add(0, 3).Add(0, 4).Add(channel).Add(7, 3).PadToByte();
}

TEST_F(AacTest, RefusesWhatTheSyntaxForbids)
{
    const TestBits silent = Channel(0, 100).Add(kNoTools);
    const TestBits silentOfPair = Channel(0, 100, false).Add(kNoTools);
    const auto escape = [](int ones, int value) { // one pair of codebook 11, then another
        TestBits bits = Channel(11, 100).Add(kNoChange).Add(kNoTools);
        // Symbol 16 * 17 is the pair 16 and 0, and 16 announces an escape. After the sign come the
        // ones, a 0 and then ones + 4 bits. With 8 ones and 4095 that gives 4096 + 4095 = 8191.
        // Nine ones are already too many, so nothing needs to follow them.
        bits.AddCode(kAacCodebooks[10].codes[16 * 17]).Add(0, 1).Add((1 << ones) - 1, ones);
        if (ones < 9)
            bits.Add(0, 1).Add(value, ones + 4);
        return bits.AddCode(kAacCodebooks[10].codes[0]);
    };
    // A block breaks one rule at a time, next to good blocks that are close to it. The scale
    // factor cases start from a gain of 0 or 255 and step by one through the codes 59 and 61,
    // around 60 for no change, to land on -1 and 256.
    const struct {
        const char* what;
        TestBits block;
        int result;
    } cases[] = {
        { "silence", Single(silent), kAacOk },
        { "nothing but the end", TestBits().Add(7, 3).PadTo(40), kAacBadStream },
        { "coupling channels", TestBits().Add(2, 3).PadTo(40), kAacUnsupported },
        { "gain control", Single(Channel(0, 100).Add(1, 3)), kAacUnsupported },
        { "intensity without a pair", Single(Channel(14, 100).Add(kNoChange).Add(kNoTools)), kAacBadStream },
        { "codebook 12", Single(Channel(12, 100).Add(kNoChange).Add(kNoTools)), kAacBadStream },
        { "a pair", Pair(0, silentOfPair, silentOfPair), kAacOk },
        { "mask 3", Pair(3, silentOfPair, silentOfPair), kAacBadStream },
        { "scale factor -1",
            Single(Channel(1, 0).AddCode(kAacScaleFactorCodes[59]).Add(kNoTools).AddCode(kAacCodebooks[0].codes[40])),
            kAacBadStream },
        { "scale factor 256",
            Single(Channel(1, 255).AddCode(kAacScaleFactorCodes[61]).Add(kNoTools).AddCode(kAacCodebooks[0].codes[40])),
            kAacBadStream },
        { "the largest value", Single(escape(8, 4095)), kAacOk },
        { "an endless escape", Single(escape(9, 0)), kAacBadStream },
        { "a section past the last band", Single(LongSection().Add(kNoTools)), kAacBadStream },
        { "pulses behind the last line",
            Single(Channel(0, 100).Add(1, 1).Add(3, 2).Add(49, 6).Add(0, 30).Add(0, 6).Add(0, 2)), kAacBadStream },
        { "pulses past the last band", Single(Channel(0, 100).Add(1, 1).Add(0, 2).Add(63, 6).Add(0, 11)),
            kAacBadStream },
        { "pulses in short windows",
            Single(TestBits().Add(100, 8).Add(0, 1).Add(2, 2).Add(0, 1).Add(0, 4).Add(127, 7).Add(1, 1)),
            kAacBadStream },
        { "an end too soon", Single(silent).PadTo(16), kAacOk },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        // A new player for each case keeps an error from reaching the next.
        Player player({ kAacRaw, kAacLowComplexity, 44100, 1 });
        std::vector<uint8_t> bytes = c.block.Bytes();
        const AacAccessUnit whole { bytes.data(), 0, int32_t(bytes.size()), int32_t(bytes.size()) };
        AacAccessUnit unit = whole;
        EXPECT_EQ(player.decoder.DecodeAccessUnit(&unit, &player.info), c.result);
        if (c.result)
            continue;
        unit = whole;
        // A good block without its last byte must ask for data, not count as broken. The silent
        // single channel has 41 bits in 6 bytes, so 5 bytes cut off the last bit of its end mark.
        unit.length--;
        EXPECT_EQ(player.decoder.DecodeAccessUnit(&unit, &player.info), kAacNeedsData);
    }
}

// The rest of a division by x^16 + x^15 + x^2 + 1, with the first 16 bits inverted.
static uint32_t AdtsChecksum(const TestBits& bits)
{
    std::vector<int> rest;
    // Inverting the first 16 bits has the same effect as starting a checksum register with all
    // ones.
    for (int i = 0; i < bits.Count(); i++)
        rest.push_back((bits.Bytes()[size_t(i / 8)] >> (7 - i % 8) & 1) ^ (i < 16));
    // Room for the rest, which ends up in these 16 places.
    rest.resize(rest.size() + 16);
    for (int i = 0; i < bits.Count(); i++) {
        // Going down from 16 matters: the step for k = 0 clears the leading bit that the condition
        // tests, so it must be the last one.
        for (int k = 16; rest[size_t(i)] && k >= 0; k--)
            rest[size_t(i + k)] ^= 0x18005 >> (16 - k) & 1;
    }
    uint32_t last = 0;
    for (int i = 0; i < 16; i++)
        last = last << 1 | uint32_t(rest[size_t(bits.Count() + i)]);
    return last;
}

TEST_F(AacTest, FramesWithChecksums)
{
    const TestBits block = Single(Channel(0, 100).Add(kNoTools));
    for (int blocks = 1; blocks <= 3; blocks++) {
        for (const bool isRight : { true, false }) {
            SCOPED_TRACE(testing::Message() << "blocks " << blocks << ", right " << isRight);
            // A header of 7 bytes, a checksum of 2, another 2 for the position of each block after
            // the first, and the blocks. A block has 6 bytes here, so one makes 7 + 2 + 6 = 15 and
            // three make 7 + 6 + 18 = 31.
            const int length = 7 + 2 * blocks + blocks * block.Count() / 8;
            TestBits bits;
            bits.Add(0xFFF, 12).Add(0, 3).Add(0, 1); // MPEG-4, with a checksum
            bits.Add(1, 2).Add(4, 4).Add(0, 1).Add(1, 3).Add(0, 4).Add(uint32_t(length), 13).Add(0x7FF, 11);
            bits.Add(uint32_t(blocks - 1), 2);
            // Positions count from the first block, whose own is not sent: with three blocks they
            // are 6 and 12.
            for (int i = 1; i < blocks; i++)
                bits.Add(uint32_t(i * block.Count() / 8), 16);
            // The sum covers the header and the positions written so far, so it must be taken at
            // this point. A wrong one differs in its lowest bit.
            bits.Add(AdtsChecksum(bits) ^ !isRight, 16);
            for (int i = 0; i < blocks; i++)
                bits.Add(block);
            ASSERT_EQ(bits.Count(), length * 8);
            Player player({ kAacAdts, kAacLowComplexity, 44100, 1 });
            std::vector<uint8_t> bytes = bits.Bytes();
            AacAccessUnit unit { bytes.data(), 0, length, length };
            // With one block the sum is that of the elements, which nobody checks.
            const bool isRefused = blocks > 1 && !isRight;
            EXPECT_EQ(player.decoder.DecodeAccessUnit(&unit, &player.info), isRefused ? kAacInternalError : kAacOk);
            // A good frame is used up as a whole by one call, however many blocks it has. A
            // refused one leaves the unit where it was.
            EXPECT_EQ(unit.consumed, isRefused ? 0 : length);
        }
    }
}

TEST_F(AacTest, SilenceStandsInForABadFrame)
{
    // Codebook 1 has four values from -1 to 1 in a symbol, and the first one weighs 27. So 40 + 27
    // is a 1 followed by three zeros.
    const TestBits line = TestBits().AddCode(kAacCodebooks[0].codes[40 + 27]);
    const TestBits sound = Channel(1, 150, false).Add(kNoChange).Add(kNoTools).Add(line);
    Player player({ kAacRaw, kAacLowComplexity, 44100, 2 });
    const AacOutputFormat output { 6, 2, 1, 1 };
    // The same format as the player's, but with error concealment on. The refused format of 65
    // channels below must leave this one in force.
    EXPECT_EQ(player.decoder.SetOutputFormat(&output), kAacOk);
    const AacOutputFormat wide { 6, 65, 1, 1 };
    EXPECT_EQ(player.decoder.SetOutputFormat(&wide), kAacUnsupported);
    for (int i = 0; i < 3; i++)
        EXPECT_EQ(player.Play(Pair(0, sound, sound).Bytes()), kAacOk);
    EXPECT_NE(player.channels[1].back(), 0);
    std::vector<uint8_t> bad = Pair(3, sound, sound).Bytes();
    AacAccessUnit unit { bad.data(), 0, int32_t(bad.size()), int32_t(bad.size()) };
    // Mask 3 is an error, yet with concealment the call succeeds and Render gets a frame of zeros.
    // Three good frames gave 2 * 1024 samples, since the first is silent, and this one brings them
    // to 3 * 1024.
    EXPECT_EQ(player.decoder.DecodeAccessUnit(&unit, &player.info), kAacOk);
    player.Render();
    EXPECT_EQ(player.channels[1].size(), 3u * 1024);
    EXPECT_EQ(player.channels[1].back(), 0);
}

// The root of the mean square. It needs at least one sample, or it would divide by zero.
static double Level(const std::vector<float>& samples)
{
    double sum = 0;
    for (float sample : samples)
        sum += double(sample) * sample;
    return std::sqrt(sum / double(samples.size()));
}

TEST_F(AacTest, JointStereoPlacesSounds)
{
    // One value of 1 in line 0, from codebook 1, whose symbol 40 is all zeros.
    const TestBits line = TestBits().AddCode(kAacCodebooks[0].codes[40 + 27]);
    const TestBits left = Channel(1, 150, false).Add(kNoChange).Add(kNoTools).Add(line);
    // The position takes the place of a scale factor, and 4 steps halve the sound: position 4
    // gives 0.5 and -4 gives 2. Codebook 15 keeps the sign and 14 turns it, so -4 with 14 gives
    // -2. A mask bit turns it once more.
    const auto intensity = [](int book, int position) {
        return Channel(book, 100, false).AddCode(kAacScaleFactorCodes[60 + position]).Add(kNoTools);
    };
    // The first noise band sends its level as 9 plain bits instead of a code. Both channels get
    // the same level, and the mask bit asks for the same noise in both; otherwise the samples
    // would differ and the ratio of 1 would fail.
    const TestBits noise = Channel(13, 100, false).Add(320, 9).Add(kNoTools);
    const TestBits nothing = Channel(0, 100, false).Add(kNoTools);
    const struct {
        const char* what;
        TestBits block;
        double ratio; // right over left
    } cases[] = {
        { "left only", Pair(0, left, nothing), 0 },
        { "mid", Pair(2, left, nothing), 1 },
        { "side", Pair(1, nothing, left), -1 },
        { "both", Pair(0, left, left), 1 },
        { "intensity", Pair(0, left, intensity(15, 4)), 0.5 },
        { "intensity out of phase", Pair(0, left, intensity(14, -4)), -2 },
        { "intensity turned by the mask", Pair(1, left, intensity(15, 0)), -1 },
        { "the same noise", Pair(1, noise, noise), 1 },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Player player({ kAacRaw, kAacLowComplexity, 44100, 2 });
        for (int i = 0; i < 4; i++)
            ASSERT_EQ(player.Play(c.block.Bytes()), kAacOk);
        ASSERT_EQ(player.channels[0].size(), 3u * 1024);
        // Two silent channels would meet any ratio, so there must be some sound first.
        ASSERT_GT(Level(player.channels[0]), 1);
        for (size_t i = 0; i < player.channels[0].size(); i++)
            ASSERT_NEAR(player.channels[1][i], player.channels[0][i] * c.ratio, 0.01);
    }
}

// A steady line that is no longer coded goes on as long as a stream says so.
TEST_F(AacTest, MainStreamsPredictTheirLines)
{
    // A block of a Main stream with prediction data for its one band. Codebook 0 codes no values,
    // so the scale factor and the line are left out as well, and what sounds then can come only
    // from the prediction.
    const auto block = [](int book, bool isPredicted) {
        TestBits bits = TestBits().Add(150, 8).Add(0, 1).Add(0, 2).Add(0, 1).Add(1, 6);
        bits.Add(1, 1).Add(0, 1).Add(isPredicted, 1); // no reset; the one band
        bits.Add(book, 4).Add(1, 5);
        if (book)
            bits.Add(kNoChange);
        bits.Add(kNoTools);
        if (book)
            bits.AddCode(kAacCodebooks[0].codes[40 + 27]);
        return Single(bits).Bytes();
    };
    double levels[2];
    for (const bool isPredicted : { false, true }) {
        Player player({ kAacRaw, kAacMain, 44100, 1 });
        // The predictor learns from these frames although none of them uses it.
        for (int i = 0; i < 60; i++)
            ASSERT_EQ(player.Play(block(1, false)), kAacOk);
        const double steady = Level(player.channels[0]);
        ASSERT_GT(steady, 1);
        for (int i = 0; i < 3; i++) {
            // Keeps just the last of the three frames. The first one still carries the overlap of
            // the coded line, so without prediction it wouldn't be silent yet.
            player.channels[0].clear();
            ASSERT_EQ(player.Play(block(0, isPredicted)), kAacOk);
        }
        levels[isPredicted] = Level(player.channels[0]) / steady;
    }
    EXPECT_EQ(levels[0], 0);
    EXPECT_GT(levels[1], 0.5);
}

// --- High bands

// A fill element with the description, behind whatever came before.
static TestBits Fill(const SbrTestPayload& description)
{
    const TestBits payload = description.Bits();
    const int count = payload.Count() / 8;
    TestBits bits;
    // Up to 14 bytes fit into the 4 bits. From 15 on these hold 15, and a byte with count - 14
    // follows: 20 bytes are written as 15 and 6, which a reader adds up to 15 + 6 - 1.
    bits.Add(6, 3).Add(std::min(count, 15), 4);
    if (count >= 15)
        bits.Add(count - 14, 8);
    // The type of the extension shares the first byte with the payload, whose own first byte
    // therefore gives just its low 4 bits.
    bits.Add(13, 4).Add(payload.Bytes()[0], 4);
    for (int i = 1; i < count; i++)
        bits.Add(payload.Bytes()[i], 8);
    return bits;
}

TEST_F(AacTest, HighBandsDoubleTheRate)
{
    const TestBits line = TestBits().AddCode(kAacCodebooks[0].codes[40 + 27]);
    const TestBits sound = Channel(1, 150).Add(kNoChange).Add(kNoTools).Add(line);
    const TestBits soundOfPair = Channel(1, 150, false).Add(kNoChange).Add(kNoTools).Add(line);
    const TestBits single = TestBits().Add(0, 3).Add(0, 4).Add(sound);
    const TestBits lfe = TestBits().Add(3, 3).Add(0, 4).Add(sound);
    // Written out because Pair adds the end mark, while the fill element has to follow the
    // channels directly.
    TestBits pair;
    pair.Add(1, 3).Add(0, 4).Add(1, 1).Add(0, 1).Add(0, 2).Add(0, 1).Add(1, 6).Add(0, 1).Add(0, 2);
    pair.Add(soundOfPair).Add(soundOfPair);
    // The core runs at 22050, so a high band shows as 44100 and as 2048 samples per frame. The
    // second frame is shorter by the delay of the filters: 2048 - 1069 = 979, and 853 less, 126,
    // with parametric stereo, which also makes two channels of one. Behind an LFE the description
    // is passed over, and the frames stay at 1024.
    const struct {
        const char* what;
        TestBits block;
        int rate;
        int channels;
        std::vector<int> samples; // of the first frames
    } cases[] = {
        { "one channel", TestBits().Add(single).Add(Fill({})), 44100, 1, { 0, 979, 2048 } },
        { "parametric stereo", TestBits().Add(single).Add(Fill({ .hasStereo = true })), 44100, 2, { 0, 126, 2048 } },
        { "a pair", TestBits().Add(pair).Add(Fill({ .channels = 2 })), 44100, 2, { 0, 979, 2048 } },
        { "with LFE", TestBits().Add(pair).Add(Fill({ .channels = 2 })).Add(lfe), 44100, 3, { 0, 979, 2048 } },
        { "behind an LFE it is no high band", TestBits().Add(lfe).Add(Fill({})), 22050, 1, { 0, 1024, 1024 } },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(c.what);
        Player player({ kAacRaw, kAacLowComplexity, 22050, 1 }, 6);
        const std::vector<uint8_t> bytes = TestBits().Add(c.block).Add(7, 3).PadToByte().Bytes();
        for (int samples : c.samples) {
            ASSERT_EQ(player.Play(bytes), kAacOk);
            EXPECT_EQ(player.record.samplesPerChannel, samples);
            EXPECT_EQ(player.record.sampleRate, c.rate);
        }
        // Checked after the last frame, because the silent first frame of a doubled stream doesn't
        // tell its channels.
        EXPECT_EQ(player.record.channels, c.channels);
        EXPECT_EQ(player.info.sbrPresent, c.rate == 44100);
    }
}
