#include "capture/sound/SampleConversion.h"
#include "capture/sound/SoundResampler.h"
#include "capture/sound/SoundShifter.h"
#include "codecs/TestSound.h"
#include "memory/PageHeap.h"

#include <gtest/gtest.h>
#include <random>

namespace {

using Samples = std::vector<int16_t>;

constexpr uint32_t kBest = 0xf;

TEST(SampleConversion, ChangesRatesSizesAndChannels)
{
    const struct {
        uint32_t source, target;
        std::vector<int> before, after; // of 8 frames at 44100 Hz
        int previous;
    } cases[] = {
        { 0xe, 0xf, { 1, 2, 3, 4, 5, 6, 7, 8 }, { 1, 1, 2, 2, 3, 3, 4, 4, 5, 5, 6, 6, 7, 7, 8, 8 }, 0 },
        { 0xe, 0xa, { 1, 2, 3, 4, 5, 6, 7, 8 }, { 1, 3, 5, 7 }, 0 }, // mono: every second one
        { 0xf, 0xb, { 1, 9, 3, 7, 5, 5, 7, 3, 9, 1, 11, -1, 13, -3, 15, -5 }, { 2, 8, 6, 4, 10, 0, 14, -4 }, 0 },
        { 0xa, 0xe, { 10, 20, 30, 40 }, { 8, 10, 15, 20, 25, 30, 35, 40 }, 6 },
        { 0x6, 0xe, { 8, 16 }, { 2, 4, 6, 8, 10, 12, 14, 16 }, 0 },
        { 0x4, 0x6, { 128, 138 }, { 0, 2560 }, 0 },
        { 0x6, 0x4, { -1, 512 }, { 127, 130 }, 0 },
        { 0xd, 0xc, { 10, 20, 200, 250, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1, 1 }, { 15, 225, 1, 1, 1, 1, 1, 1 }, 0 },
    };
    const auto put = [](void* block, uint32_t format, int i, int value) {
        if (format & 2)
            static_cast<int16_t*>(block)[i] = int16_t(value);
        else
            static_cast<uint8_t*>(block)[i] = uint8_t(value);
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.after));
        alignas(16) uint8_t block[64] = {};
        alignas(4) uint8_t previous[4] = {};
        for (size_t i = 0; i < c.before.size(); i++)
            put(block, c.source, int(i), c.before[i]);
        put(previous, c.source, 0, c.previous);
        ConvertSoundFormat(8, block, c.source, c.target, previous);
        for (size_t i = 0; i < c.after.size(); i++)
            EXPECT_EQ(c.target & 2 ? reinterpret_cast<int16_t*>(block)[i] : block[i], c.after[i]) << i;
    }
}

TEST(SampleConversion, FastTransformsGiveTheSameSamples)
{
    std::mt19937 random(1);
    const auto percent = [&] { return random() % 8 ? int(random() % 301) - 100 : int(random()); };
    for (int i = 0; i < 2000; i++) {
        const SoundTransform transform { percent(), percent(), percent(), percent(), percent() };
        const uint32_t format = random() % 4 ? 0xf : 0xe;
        Samples plain;
        for (int k = 0; k < 2 * 37; k++)
            plain.push_back(random() % 8 ? int16_t(random()) : random() % 2 ? -32768 : 32767);
        Samples fast = plain;
        ApplySoundTransformPlain(plain.data(), 37, format, transform);
        ApplySoundTransform(fast.data(), 37, format, transform);
        ASSERT_EQ(plain, fast) << testing::PrintToString(std::vector { transform.volume, transform.leftToLeft,
            transform.rightToLeft, transform.leftToRight, transform.rightToRight });
    }
}

TEST(SampleConversion, TransformsFollowEachOther)
{
    const SoundTransform swap { 100, 0, 100, 100, 0 };
    const SoundTransform quietLeft { 50, 50, 0, 0, 100 };
    SoundTransform out;
    CombineSoundTransforms(out, out, quietLeft);
    EXPECT_EQ(out, quietLeft);
    CombineSoundTransforms(out, swap, quietLeft); // what comes in on the right leaves quietly on the left
    Samples frame = { 1000, 4000 };
    ApplySoundTransform(frame.data(), 1, kBest, out);
    EXPECT_EQ(frame, (Samples { 1000, 500 }));
    CombineSoundTransforms(out, { INT_MAX, INT_MIN, INT_MIN, INT_MIN, INT_MIN }, { INT_MIN, INT_MIN, INT_MIN, 1, 1 });
    EXPECT_EQ(out.volume, INT_MIN);
    EXPECT_EQ(out.leftToLeft, INT_MAX);
}

TEST(SampleConversion, EnvelopesMayHaveAnyPoints)
{
    // Levels above full; points that go backwards or lie within one frame.
    const SoundEnvelope odd { 5,
        { { 100, 65535, 0 }, { 100, 0, 0 }, { 101, 32768, 32768 }, { 50, 7, 7 }, { 200, 0, 0 } } };
    for (const uint32_t format : { 0x3u, 0x7u, 0xfu }) {
        Samples block(4096, 1000);
        ApplySoundEnvelope(2048, format, block.data(), 0, odd);
        EXPECT_EQ(block[0], 1000);
        EXPECT_EQ(block[1], 0);
        EXPECT_EQ(block[400], 0);
    }
    std::vector<uint8_t> narrow(8, 228);
    const SoundEnvelope half { 1, { { 0, 16384, 16384 } } };
    ApplySoundEnvelope(8, 0xc, narrow.data(), 5, half);
    EXPECT_EQ(narrow, std::vector<uint8_t>(8, 178));
}

// ---- Resampling

class ResamplerTest : public testing::Test {
protected:
    ResamplerTest() { m_heap = PageHeap::Get() || PageHeap::Create(); }
    bool m_heap;
};

TEST_F(ResamplerTest, FiltersAreSharedAndEven)
{
    const auto filter = ResampleFilter::Get(44100, 48000, 147);
    EXPECT_EQ(ResampleFilter::Get(44100, 48000, 147), filter);
    EXPECT_NE(ResampleFilter::Get(44100, 48000, 256), filter);
    for (int phase = 0; phase <= 147; phase++) {
        double sum = 0;
        for (int i = 0; i < 32; i++)
            sum += filter->Row(phase)[i];
        EXPECT_NEAR(sum, 1, 1e-5);
    }
    EXPECT_EQ(SoundResampler::PhaseCount(48000), 147);
    EXPECT_EQ(SoundResampler::PhaseCount(32000), 256);
    EXPECT_EQ(SoundResampler::PhaseCount(44100), 0);
}

TEST_F(ResamplerTest, StreamsOfManyRatesLeaveNothing)
{
    SoundResampler resampler;
    uint32_t first = 0;
    for (int rate = 1; rate <= 500; rate++) {
        resampler.Select(44100, rate, 256);
        if (rate == 100)
            first = PageHeap::Get()->PagesInUse();
    }
    EXPECT_LT(PageHeap::Get()->PagesInUse(), first + 100);
}

TEST_F(ResamplerTest, FastSumsAreThePlainOnes)
{
    std::mt19937 random(1);
    std::uniform_real_distribution<float> number(-1, 1);
    for (int i = 0; i < 100; i++) {
        float row[32], left[33], right[33];
        for (int k = 0; k < 33; k++) {
            row[k % 32] = number(random);
            left[k] = number(random);
            right[k] = number(random);
        }
        float plain[2], fast[2];
        FilterTapsPlain(row, left + i % 2, right + i % 2, plain[0], plain[1]);
        FilterTapsSse(row, left + i % 2, right + i % 2, fast[0], fast[1]);
        EXPECT_NEAR(plain[0], fast[0], 1e-5);
        EXPECT_NEAR(plain[1], fast[1], 1e-5);
    }
}

TEST_F(ResamplerTest, TonesStayTrueInBlocksOfAnySize)
{
    std::mt19937 random(1);
    for (const int rate : { 8000, 11025, 16000, 24000, 48000, 96000, 12345 }) {
        SCOPED_TRACE(rate);
        const Samples tone = ToSamples(MakeTones(rate, rate, { { 440, 12000 } }));
        SoundResampler resampler;
        resampler.Select(44100, rate, SoundResampler::PhaseCount(rate));
        Samples out;
        int read = 0;
        while (out.size() < 43000) {
            const int wanted = int(random() % 3000) + 1;
            const int needed = resampler.InputNeeded(wanted);
            if (read + needed > rate)
                break;
            Samples block = Samples(size_t(wanted));
            const auto progress = resampler.Run(tone.data() + read, needed, 1, block.data(), wanted, 1);
            ASSERT_EQ(progress.taken, needed);
            ASSERT_EQ(progress.made, wanted);
            read += needed;
            out.insert(out.end(), block.begin(), block.end());
        }
        const std::vector<double> expected = MakeTones(44100, 44100, { { 440, 12000 } });
        EXPECT_GT(SignalToNoise(expected, out, FindDelay(expected, out, 0, 200)), 30);
    }
}

// ---- Catching up

double Frequency(const Samples& samples, int rate)
{
    int crossings = 0;
    for (size_t i = 1; i < samples.size(); i++)
        crossings += samples[i - 1] < 0 && samples[i] >= 0;
    return double(crossings) * rate / double(samples.size());
}

TEST_F(ResamplerTest, SoundGetsShorterAtTheSamePitch)
{
    std::mt19937 random(1);
    const Samples tone = ToSamples(MakeTones(44100, 10 * 44100, { { 441, 12000 } }));
    SoundShifter shifter;
    Samples untouched(tone.begin(), tone.begin() + 2000);
    EXPECT_EQ(shifter.Process(untouched.data(), 1000, 0, 4000, kBest), 1000);
    EXPECT_TRUE(std::equal(untouched.begin(), untouched.end(), tone.begin()));

    Samples heard;
    for (size_t at = 0; at + 6000 < tone.size();) {
        const int count = int(random() % 5000) + 1;
        Samples block = Samples(size_t(count) * 2);
        for (int i = 0; i < count; i++) {
            block[2 * i] = tone[at + i];
            block[2 * i + 1] = int16_t(tone[at + i] / 2);
        }
        at += count;
        int made = shifter.Process(block.data(), count, 16, count * 4, kBest);
        while (made > 0) {
            for (int i = 0; i < made; i++) {
                ASSERT_NEAR(block[2 * i + 1], block[2 * i] / 2, 3); // both are cut in one place
                heard.push_back(block[2 * i]);
            }
            made = shifter.Take(block.data(), count);
        }
    }
    EXPECT_NEAR(double(heard.size()), double(tone.size()) * 15 / 16, 8000);
    EXPECT_NEAR(Frequency(heard, 44100), 441, 1);
    int worst = 0;
    for (size_t i = 1; i < heard.size(); i++)
        worst = std::max(worst, std::abs(heard[i] - heard[i - 1]));
    EXPECT_LT(worst, 2 * 12000 * 2 * 3.15 * 441 / 44100); // no clicks
}

} // namespace
