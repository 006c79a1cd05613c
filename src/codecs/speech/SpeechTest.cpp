/*
 * Drives the speech code with made-up sound and compares what comes out with what went in. The
 * packet loss concealer and the speech codec both answer late, so their output is held against the
 * input shifted by 30 or 128 samples. The bit allocation is also called by itself, because coder
 * and decoder must reach the same shares without exchanging them. The random inputs come from
 * fixed seeds, so a failure can be repeated.
 */
#include "codecs/TestSound.h"
#include "codecs/speech/G711.h"
#include "codecs/speech/NellyCodec.h"
#include "codecs/speech/PacketLossConcealer.h"
#include "tools/testkit/HeapTest.h"

#include <algorithm>
#include <numeric>

// --- G.711

TEST(G711, ConvertsKnownValues)
{
    EXPECT_EQ(G711LinearToALaw(0), 0xD5);
    EXPECT_EQ(G711LinearToMuLaw(0), 0xFF);
    EXPECT_EQ(G711LinearToMuLaw(32767), 0x80);
    EXPECT_EQ(G711LinearToMuLaw(-32768), 0x00);
    EXPECT_EQ(G711MuLawToLinear(0xFF), 0);
    EXPECT_EQ(G711MuLawToLinear(0x80), 32124);
    // A-law has no code for zero: 0 falls into the lowest positive step, which decodes to its
    // middle, 8.
    EXPECT_EQ(G711ALawToLinear(0xD5), 8);
    EXPECT_EQ(G711ALawToLinear(0xAA), 32256);
}

// Every code decodes to a sample that encodes to it again, and every sample comes
// back within its step.
TEST(G711, EveryValueComesBack)
{
    for (int code = 0; code < 256; code++) {
        EXPECT_EQ(G711LinearToALaw(G711ALawToLinear(uint8_t(code))), code);
        // 0x7F is the negative zero of mu-law. It decodes to 0 as 0xFF does, and 0 encodes to
        // 0xFF, so this code can't come back as itself.
        const int zero = code == 0x7F ? 0xFF : code; // there are two
        EXPECT_EQ(G711LinearToMuLaw(G711MuLawToLinear(uint8_t(code))), zero);
    }
    for (int sample = -32768; sample < 32768; sample++) {
        const int step = std::max(16, std::abs(sample) / 16);
        ASSERT_NEAR(G711ALawToLinear(G711LinearToALaw(int16_t(sample))), sample, step);
        ASSERT_NEAR(G711MuLawToLinear(G711LinearToMuLaw(int16_t(sample))), sample, std::max(step, 644));
    }
}

// --- Packet loss

static std::vector<int16_t> Vowel(int count)
{
    // All three frequencies are multiples of 200 Hz, so the sum repeats every 8000 / 200 = 40
    // samples, within the concealer's pitches of 20 to 60.
    return ToSamples(MakeTones(8000, count, { { 200, 6000 }, { 400, 3000 }, { 1000, 1500 } })); // a pitch of 40
}

TEST(PacketLossConcealer, DelaysReceivedFrames)
{
    // 20 is shorter than the delay of 30, 960 and the delay just fill the 990 samples of history,
    // and 2000 exceeds them.
    for (int size : { 20, 160, 960, 2000 }) {
        SCOPED_TRACE(size);
        PacketLossConcealer concealer;
        concealer.Reset(size);
        std::vector<int16_t> sound(3 * size);
        // Counting from 1 keeps 0 for the silence at the start; the largest value, 6000, still
        // fits.
        std::iota(sound.begin(), sound.end(), int16_t(1));
        std::vector<int16_t> out = sound;
        for (int i = 0; i < 3; i++)
            concealer.AddGoodFrame(out.data() + i * size);
        for (int i = 0; i < 3 * size; i++)
            ASSERT_EQ(out[i], i < 30 ? 0 : sound[i - 30]) << i;
    }
}

TEST(PacketLossConcealer, RepeatsThePitchThenFades)
{
    constexpr int kSize = 160;
    const std::vector<int16_t> sound = Vowel(20 * kSize);
    std::vector<int16_t> out = sound;
    PacketLossConcealer concealer;
    concealer.Reset(kSize);
    for (int i = 0; i < 20; i++) {
        int16_t* const frame = out.data() + i * kSize;
        // Eight received frames, 1280 samples, fill the history first. Frames 8 to 14 are then
        // lost: seven, one more than kMaxErasures. Frame 15 is blended, so the exact comparison
        // starts at 16.
        if (i >= 8 && i < 15)
            concealer.ConcealFrame(frame);
        else
            concealer.AddGoodFrame(frame);
    }
    // Root mean square of a frame without its first 30 samples, which the delay brings over from
    // the frame before. Relative to level(7), the last frame before the loss, it should go 1.0,
    // 0.95, 0.75 and so on down to 0.15.
    const auto level = [&](int frame) {
        double sum = 0;
        for (int i = 30; i < kSize; i++)
            sum += double(out[frame * kSize + i]) * out[frame * kSize + i];
        return std::sqrt(sum / (kSize - 30));
    };
    // A steady vowel goes on as if nothing had happened...
    for (int i = 8 * kSize; i < 9 * kSize; i++)
        ASSERT_NEAR(out[i], sound[i - 30], 60) << i;
    // ...for one frame, and fades by a fifth with each one after it.
    for (int i = 0; i < 6; i++)
        EXPECT_NEAR(level(8 + i) / level(7), i ? 1.15 - 0.2 * i : 1.0, 0.03) << i;
    EXPECT_EQ(level(14), 0);
    // Received sound is back in full after the blending.
    for (int i = 16 * kSize; i < 20 * kSize; i++)
        ASSERT_EQ(out[i], sound[i - 30]) << i;
}

// --- The speech codec

class NellyTest : public HeapTest {
protected:
    // Frames of the sound, coded into and decoded out of a ring.
    std::vector<int16_t> CodeAndDecode(std::vector<int16_t> sound, int ringSize, int firstBit)
    {
        std::vector<uint8_t> ring(ringSize);
        std::vector<int16_t> out(sound.size());
        NellyCodec *encoder, *decoder;
        // EXPECT and not ASSERT, which returns without a value and so can't be used in a function
        // that has a result.
        EXPECT_EQ(nellyenc_create(&encoder), 0);
        EXPECT_EQ(nellydec_create(&decoder), 0);
        NellyCodecIO io {};
        io.buffer = ring.data();
        io.size = uint16_t(ringSize);
        io.readBit = io.writeBit = uint8_t(firstBit);
        for (size_t i = 0; i + kNellyFrameSamples <= sound.size(); i += kNellyFrameSamples) {
            // The one io serves both sides: its samples point to the input for the encoder, then
            // to the output for the decoder. Each frame is read before the next is written, so the
            // ring never holds more than one. If a frame has 64 bytes, a ring of 100 puts the
            // positions at 64, 28, 92.
            io.samples = sound.data() + i;
            EXPECT_EQ(nellyenc_encode(encoder, &io), 0);
            io.samples = out.data() + i;
            EXPECT_EQ(nellydec_decode(decoder, &io), 0);
            EXPECT_EQ(io.sampleCount, kNellyFrameSamples);
            EXPECT_EQ(io.readPosition, io.writePosition);
            EXPECT_EQ(io.readPosition, int(i / kNellyFrameSamples + 1) * kNellyFrameBytes % ringSize);
        }
        EXPECT_EQ(nellyenc_destroy(&encoder), 0);
        EXPECT_EQ(nellydec_destroy(&decoder), 0);
        EXPECT_EQ(encoder, nullptr);
        return out;
    }
};

TEST_F(NellyTest, SoundComesBackAfter128Samples)
{
    // These tones repeat together only after 800 samples, so a delay of 128 can't be mistaken for
    // a shift by whole periods.
    const std::vector<int16_t> sound
        = ToSamples(MakeTones(8000, 100 * kNellyFrameSamples, { { 210, 6000 }, { 430, 3000 }, { 1100, 1500 } }));
    for (int firstBit : { 0, 3 }) {
        const std::vector<int16_t> out = CodeAndDecode(sound, 100, firstBit);
        EXPECT_EQ(FindDelay(sound, out, 100, 160), 128);
        EXPECT_GT(SignalToNoise(sound, out, 128), 15);
    }
    const std::vector<int16_t> silence(10 * kNellyFrameSamples);
    for (int16_t sample : CodeAndDecode(silence, 64, 0))
        ASSERT_LE(std::abs(sample), 4);
}

TEST_F(NellyTest, SharesOutTheWholeBudget)
{
    std::mt19937 random(1);
    uint8_t bits[124];
    for (int i = 0; i < 2000; i++) {
        float levels[124];
        const int spread = 1 << (random() % 16);
        // The cast to int comes before the subtraction, which would otherwise wrap around in
        // unsigned numbers. Levels start at -2000, and the spread adds from nothing up to 32767.
        for (float& level : levels)
            level = float(int(random() % 20000) - 2000 + int(random() % spread));
        const int left = nelly_allocate_bits(levels, 124, 198, bits);
        ASSERT_EQ(std::accumulate(bits, bits + 124, 0) + left, 198);
        ASSERT_GE(left, 0);
        ASSERT_LE(left, 30); // a step of the offset may move several at once
        ASSERT_LE(*std::max_element(bits, bits + 124), 6);
    }
}

// The other side shares the bits out by itself, so one that goes elsewhere garbles the
// frame. The number comes from a second program that was written apart from this one.
TEST_F(NellyTest, SharesBitsLikeEverybodyElse)
{
    // The widths add up to 124, so the fills below end exactly at the end of levels.
    static constexpr int kWidths[23] = { 2, 2, 2, 2, 2, 2, 2, 2, 2, 3, 3, 4, 4, 5, 6, 6, 7, 8, 9, 10, 12, 14, 15 };
    uint32_t seed = 1;
    const auto random = [&] {
        // A generator simple enough to repeat in another program. The order of the calls counts:
        // one for the first level, then one for each later band. The first gives 4310654, so the
        // first level is 3000 + 26654 = 29654.
        seed = (seed * 1103515245 + 12345) & 0x7FFFFFFF;
        return int(seed >> 8);
    };
    // An FNV-1a hash over all 62000 counts in order, so that one number stands for every share.
    uint32_t sum = 2166136261;
    for (int frame = 0; frame < 500; frame++) {
        float levels[124];
        float* next = levels;
        int level = 3000 + random() % 28000;
        for (int band = 0; band < 23; band++) {
            if (band)
                level += random() % 9000 - 4500;
            next = std::fill_n(next, kWidths[band], float(level));
        }
        uint8_t bits[124];
        nelly_allocate_bits(levels, 124, 198, bits);
        for (const uint8_t count : bits)
            sum = (sum ^ count) * 16777619;
    }
    EXPECT_EQ(sum, 2203234560u);
}

TEST_F(NellyTest, RefusesBadCalls)
{
    NellyCodec *encoder, *decoder;
    ASSERT_EQ(nellyenc_create(&encoder), 0);
    ASSERT_EQ(nellydec_create(&decoder), 0);
    // The 7 is a marker: if it is still there after the refused calls, the decoder wrote nothing.
    int16_t samples[256] = { 7 };
    uint8_t buffer[64] = {};
    const NellyCodecIO good { samples, 0, buffer, 64, 0, 0, 0, 0 };
    const struct {
        int error;
        void (*spoil)(NellyCodecIO&);
    } cases[] = {
        { 6130, [](NellyCodecIO& io) { io.buffer = nullptr; } },
        { 6125, [](NellyCodecIO& io) { io.samples = nullptr; } },
        { 6145, [](NellyCodecIO& io) { io.readPosition = 64; } },
        { 6150, [](NellyCodecIO& io) { io.writePosition = 64; } },
        { 6135, [](NellyCodecIO& io) { io.readBit = 8; } },
        { 6140, [](NellyCodecIO& io) { io.writeBit = 8; } },
    };
    for (const auto& c : cases) {
        NellyCodecIO io = good;
        c.spoil(io);
        EXPECT_EQ(nellydec_decode(decoder, &io), c.error);
        EXPECT_EQ(nellyenc_encode(encoder, &io), c.error);
    }
    EXPECT_EQ(samples[0], 7);
    NellyCodecIO io = good;
    EXPECT_EQ(nellyenc_encode(nullptr, &io), 6100);
    EXPECT_EQ(nellyenc_encode(decoder, &io), 6110);
    EXPECT_EQ(nellydec_decode(encoder, &io), 6115);
    EXPECT_EQ(nellydec_decode(decoder, nullptr), 6170);
    // Both kinds of codec have the same type, so only the call itself can tell them apart. A
    // refused destroy leaves the encoder alive, and the last line can still destroy it.
    EXPECT_EQ(nellydec_destroy(&encoder), 6110);
    EXPECT_EQ(nellydec_destroy(&decoder), 0);
    EXPECT_EQ(nellydec_destroy(&decoder), 6170);
    EXPECT_EQ(nellyenc_destroy(&encoder), 0);
}
