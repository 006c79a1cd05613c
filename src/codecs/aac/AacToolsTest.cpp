/*
 * Checks the spectral tools, the filter bank and the PCM output of the AAC decoder against sums
 * and formulas worked out here in floating point. The tool tests fill an AacChannelItem by hand,
 * run one stage on it and look at its spectrum. The filter bank tests keep their channels from
 * frame to frame, because the second half of a window is only completed by the frame after it. The
 * output tests send a few samples through AacPcmOutput and read them back from the caller's
 * buffer.
 */
#include "codecs/aac/AacFilterbank.h"
#include "codecs/aac/AacPcmOutput.h"
#include "codecs/aac/AacSpectralTools.h"
#include "tools/testkit/HeapTest.h"

#include <cmath>
#include <random>
#include <vector>

class AacToolsTest : public HeapTest {
protected:
    // Sets up one group of one long window, with all bands of sampling frequency index 4 in use.
    // Codebook 1 marks them as ordinary coded bands, so that noise only comes in where a test
    // changes the codebooks.
    static void SetLong(AacChannelItem& channel)
    {
        channel.info = {};
        channel.info.groups = 1;
        channel.info.groupWindows[0] = 1;
        channel.info.bands = &kAacLongBands[4];
        channel.info.maxBand = channel.info.bands->count;
        memset(channel.codebooks, 1, sizeof(channel.codebooks));
    }
};

TEST_F(AacToolsTest, NoiseHasTheCodedEnergy)
{
    AacChannelItem channel;
    SetLong(channel);
    memset(channel.codebooks, kNoiseBook, sizeof(channel.codebooks));
    // Energy 20 asks for 2^10 = 1024 a band. 300 is above the limit and must give as much as 255,
    // which is why the expected value is cut there.
    for (int energy : { 20, 60, 300 }) {
        std::fill(channel.factors[0], channel.factors[0] + kAacMaxBands, int16_t(energy));
        // One generator serves all 50 rounds, so its sequence runs on and the mean comes close to
        // the coded energy.
        AacNoise noise;
        double sum = 0;
        for (int i = 0; i < 50; i++) {
            SubstituteNoise(noise, channel);
            for (int line = 448; line < 1024; line++) // bands of 32 lines
                sum += double(channel.spectrum[line]) * channel.spectrum[line];
        }
        const double expected = std::exp2(std::min(energy, 255) / 2.0) * 18; // a band has 2^(energy / 2)
        EXPECT_NEAR(sum / 50 / expected, 1, 0.15) << energy;
    }
}

TEST_F(AacToolsTest, PredictorsLearnSteadySounds)
{
    AacChannelItem channel;
    SetLong(channel);
    const auto frame = [&](float value, bool isUsed) {
        std::fill(std::begin(channel.spectrum), std::end(channel.spectrum), value);
        channel.info.hasPrediction = isUsed;
        std::fill(std::begin(channel.info.usesPrediction), std::end(channel.info.usesPrediction), isUsed);
        PredictSpectrum(channel, 4);
        return channel.spectrum[10];
    };
    // Predictors learn from frames that don't use them, and such frames must come through
    // unchanged.
    for (int i = 0; i < 60; i++)
        EXPECT_EQ(frame(1000, false), 1000);
    // With 0 as input, the output is the prediction alone and shows what 60 frames of 1000 have
    // taught.
    const float learnt = frame(0, true);
    EXPECT_GT(learnt, 800);
    EXPECT_LT(learnt, 1050);
    EXPECT_EQ(channel.spectrum[1000], 0); // above the predicted bands

    // Group 11 holds line 10 and forgets; short windows make all forget.
    for (int i = 0; i < 60; i++)
        frame(1000, false);
    channel.info.resetGroup = 11;
    frame(1000, false);
    channel.info.resetGroup = 0;
    EXPECT_EQ(frame(0, true), 0);
    EXPECT_GT(channel.spectrum[11], 800);
    channel.info.sequence = kEightShort;
    PredictSpectrum(channel, 4);
    channel.info.sequence = kOnlyLong;
    frame(0, true);
    EXPECT_EQ(channel.spectrum[11], 0);
}

// The encoder's filter and this one cancel out.
TEST_F(AacToolsTest, NoiseShapingUndoesItsInverse)
{
    std::mt19937 random(1);
    for (bool isDownward : { false, true }) {
        AacChannelItem channel;
        SetLong(channel);
        channel.shaping.isPresent = true;
        auto& window = channel.shaping.windows[0];
        window.filters = 1;
        window.coefficientBits = 4;
        // The filter covers 20 bands, has order 3 and holds quantised coefficients. Its bands
        // count down from band 49, the top, so it begins at edge 29; tnsBands cuts it off above.
        window.filter[0] = { 20, 3, isDownward, { 3, -2, 1 } };
        const int begin = channel.info.bands->edges[49 - 20];
        const int end = channel.info.bands->edges[kAacLongBands[4].tnsBands];

        // Reflection coefficients to a direct filter, by the lattice itself.
        double k[3];
        for (int i = 0; i < 3; i++) {
            const int c = window.filter[0].coefficients[i];
            // Positive and negative steps are scaled differently with 4 bits: 3 becomes sin(36°) =
            // 0.588, and -2 becomes sin(-21.2°) = -0.361.
            k[i] = std::sin(c * M_PI / 2 / (c >= 0 ? 7.5 : 8.5));
        }
        std::vector<double> original(1024);
        for (double& value : original)
            value = int(random() % 2000) - 1000;
        double delayed[3] = {};
        for (int i = 0; i < 1024; i++) {
            // The lattice has to run in the direction of the filter under test, as its state
            // depends on the lines before.
            const int line = isDownward ? 1023 - i : i;
            channel.spectrum[line] = float(original[line]);
            // Lines outside the filter stay as they are and don't enter the state, so it is still
            // zero at the first filtered line.
            if (line < begin || line >= end)
                continue;
            double forward = original[line];
            double backward = original[line];
            for (int m = 0; m < 3; m++) {
                // The old delayed value must be kept before it is overwritten, and backward must
                // be worked out before forward changes, since both need the values from before
                // this stage.
                const double before = delayed[m];
                delayed[m] = backward;
                backward = before + k[m] * forward;
                forward += k[m] * before;
            }
            channel.spectrum[line] = float(forward);
        }
        ShapeNoise(channel);
        for (int line = 0; line < 1024; line++)
            ASSERT_NEAR(channel.spectrum[line], original[line], 0.05) << line;
    }
}

// Long windows lead to short ones through a start window and back through a stop window, because
// overlapping slopes must have the same length for their aliasing to cancel.
static constexpr int kSequences[] = { kOnlyLong, kLongStart, kEightShort, kEightShort, kLongStop, kOnlyLong, kLongStart,
    kEightShort, kLongStop, kOnlyLong };

TEST_F(AacToolsTest, FastFilterbankGivesTheSameSound)
{
    // Both channels live through all frames, so a difference in the overlap would also show in the
    // next frame.
    AacChannelItem fast, plain;
    std::mt19937 random(1);
    for (int sequence : kSequences) {
        fast.info = {};
        fast.info.sequence = sequence;
        fast.info.shape = int(random() % 2);
        for (float& line : fast.spectrum)
            line = float(int(random() % 20000) - 10000);
        plain.info = fast.info;
        std::copy(std::begin(fast.spectrum), std::end(fast.spectrum), plain.spectrum);
        RunAacFilterbank(fast);
        RunAacFilterbankPlain(plain);
        for (int i = 0; i < 1024; i++)
            ASSERT_NEAR(fast.samples[i], plain.samples[i], 0.05) << i;
    }
}

// A rising slope: sine, or the window of Kaiser and Bessel.
static std::vector<double> MakeSlope(int length, int shape)
{
    // The squares of a slope and of its mirror image add up to 1 in both shapes, which is what
    // lets overlapping frames restore the sound. For shape 1 they are running sums of a
    // symmetrical Bessel kernel, divided by its total.
    std::vector<double> slope(length);
    double sum = 0;
    for (int n = 0; n <= length && shape == 1; n++) {
        const double x = 2.0 * n / length - 1;
        sum += std::cyl_bessel_i(0.0, M_PI * (length == 128 ? 6 : 4) * std::sqrt(1 - x * x));
        // The kernel has length + 1 terms; the last one counts only towards the total.
        if (n < length)
            slope[n] = sum;
    }
    for (int n = 0; n < length; n++)
        slope[n] = shape == 1 ? std::sqrt(slope[n] / sum) : std::sin(M_PI / 2 * (n + 0.5) / length);
    return slope;
}

// Samples to lines by the formula, between two slopes in the middle of each half.
static void Analyse(
    const double* in, int size, const std::vector<double>& rise, const std::vector<double>& fall, float* out)
{
    const auto weight = [size](int n, const std::vector<double>& slope) {
        // A slope shorter than the half has zeros before it and ones after it: 128 in 1024 begins
        // at 448 and ends before 576.
        const int begin = (size - int(slope.size())) / 2;
        return n < begin ? 0.0 : n >= begin + int(slope.size()) ? 1.0 : slope[n - begin];
    };
    std::vector<double> windowed(2 * size);
    for (int n = 0; n < size; n++) {
        windowed[n] = in[n] * weight(n, rise);
        // The second half reads its slope backwards, so both slopes are passed in as rising.
        windowed[size + n] = in[size + n] * weight(size - 1 - n, fall);
    }
    for (int k = 0; k < size; k++) {
        double sum = 0;
        for (int n = 0; n < 2 * size; n++)
            sum += windowed[n] * std::cos(M_PI / size * (n + 0.5 + size / 2.0) * (k + 0.5));
        out[k] = float(2 * sum);
    }
}

TEST_F(AacToolsTest, SoundSurvivesEveryChangeOfWindows)
{
    // One frame more than there are sequences, as each transform reads 2048 samples and moves on
    // by 1024.
    std::vector<double> sound(1024 * (std::size(kSequences) + 1));
    for (size_t i = 0; i < sound.size(); i++)
        sound[i] = 10000 * std::sin(double(i) * 0.05) + 3000 * std::sin(double(i) * 1.3);
    AacChannelItem channel;
    int before = 0; // the shape
    for (size_t frame = 0; frame < std::size(kSequences); frame++) {
        const int sequence = kSequences[frame];
        const int shape = frame % 3 != 0;
        const double* const in = sound.data() + frame * 1024;
        channel.info = {};
        channel.info.sequence = sequence;
        channel.info.shape = shape;
        if (sequence == kEightShort) {
            // Eight windows of 256 samples, 128 apart, lie in the middle of the 2048, from 448 to
            // 1600. Only the first one rises with the shape of the frame before.
            for (int w = 0; w < 8; w++)
                Analyse(in + 448 + w * 128, 128, MakeSlope(128, w ? shape : before), MakeSlope(128, shape),
                    channel.spectrum + w * 128);
        } else {
            // The side that meets short windows has the short slope: the rise of a stop window and
            // the fall of a start window.
            Analyse(in, 1024, MakeSlope(sequence == kLongStop ? 128 : 1024, before),
                MakeSlope(sequence == kLongStart ? 128 : 1024, shape), channel.spectrum);
        }
        before = shape;
        RunAacFilterbank(channel);
        // Frame 0 has no predecessor to cancel its aliasing, so comparison starts with frame 1.
        for (int i = 0; i < 1024 && frame > 0; i++)
            ASSERT_NEAR(channel.samples[i], in[i], 0.1) << "frame " << frame << " sample " << i;
    }
}

TEST(AacFilterbank, LeavesNothingImpossible)
{
    AacChannelItem channel;
    for (const int sequence : { kOnlyLong, kEightShort }) {
        channel.info.sequence = sequence;
        // These values are close to the largest float, so sums of them could overflow to infinity
        // or NaN.
        for (int i = 0; i < kAacFrameSamples; i++)
            channel.spectrum[i] = i % 2 ? 3e38f : -3e38f;
        RunAacFilterbank(channel);
        // A NaN fails the comparison as well. The overlap is checked because it goes into the next
        // frame.
        for (int i = 0; i < kAacFrameSamples; i++)
            ASSERT_TRUE(std::fabs(channel.samples[i]) < 1e9 && std::fabs(channel.overlap[i]) < 1e9) << i;
    }
}

TEST(AacPcmOutput, PutsChannelsInPlace)
{
    // The weights of centre, front, surround and LFE in one side of a stereo mix. Dividing by
    // their sum keeps full-scale channels within full scale. A centre of 1 alone gives 0.7071 /
    // 2.5607 = 0.276 on both sides; without an LFE the sum is 2.2071.
    constexpr float kTotal = 0.7071f + 1 + 0.5f + 0.3535534f;
    const struct {
        int outputs;
        std::vector<float> decoded; // centre, left, right, surrounds, LFE
        std::vector<float> expected;
    } cases[] = {
        { 2, { 5 }, { 5 } },
        { 2, { 1, 2 }, { 1, 2 } },
        { 1, { 1, 2 }, { 1.5f } },
        { 6, { 1, 2, 3, 4, 5, 6 }, { 2, 3, 1, 6, 4, 5 } },
        { 8, { 1, 2, 3, 4, 5, 6 }, { 2, 3, 1, 6, 4, 5 } },
        { 6, { 1, 2, 3 }, { 2, 3, 1 } },
        { 2, { 1, 0, 0, 0, 0, 0 }, { 0.7071f / kTotal, 0.7071f / kTotal } },
        { 2, { 0, 1, 0, 0, 0, 0 }, { 1 / kTotal, 0 } },
        { 2, { 0, 0, 0, 1, 0, 0 }, { 0.5f / kTotal, 0 } },
        { 2, { 0, 0, 0, 0, 1, 0 }, { 0, 0.5f / kTotal } },
        { 2, { 0, 0, 0, 0, 0, 1 }, { 0.3535534f / kTotal, 0.3535534f / kTotal } },
        { 2, { 0, 0, 0, 1 }, { 0.5f / 2.2071f, 0.5f / 2.2071f } },
        { 0, { 1 }, {} },
    };
    for (const auto& c : cases) {
        SCOPED_TRACE(testing::PrintToString(c.decoded) + " to " + std::to_string(c.outputs));
        AacPcmOutput output(c.outputs);
        std::vector<const float*> channels;
        // The loop variable must be a reference: the pointers have to lead into c.decoded, not to
        // a copy that is gone after each round.
        for (const float& value : c.decoded)
            channels.push_back(&value);
        float samples[8] = {};
        AacPcmBuffer buffer { reinterpret_cast<uint8_t*>(samples), 0, 0, sizeof(samples) };
        AacFrameRecord record {};
        output.Attach(&buffer);
        ASSERT_EQ(output.Write(channels.data(), 1, int(channels.size()), &record, false), kAacOk);
        ASSERT_EQ(record.channels, int(c.expected.size()));
        ASSERT_EQ(buffer.fill, int(c.expected.size() * 4));
        for (size_t i = 0; i < c.expected.size(); i++)
            EXPECT_NEAR(samples[i], c.expected[i], 1e-5);
    }
}

TEST(AacPcmOutput, HoldsWhatDoesNotFit)
{
    const float sound[4] = { 1, 2, 3, 4 };
    const float* const channel = sound;
    float samples[4] = {};
    // 12 bytes hold three of the four floats, so the last sample must wait inside output.
    AacPcmBuffer buffer { reinterpret_cast<uint8_t*>(samples), 0, 0, 12 };
    AacFrameRecord record {};
    AacPcmOutput output(1);
    output.Attach(&buffer);
    EXPECT_EQ(output.Write(&channel, 4, 1, &record, false), kAacOk);
    EXPECT_EQ(record.samplesPerChannel, 4);
    EXPECT_EQ(buffer.fill, 12);
    EXPECT_EQ(samples[3], 0);
    // Emptying the buffer makes room; a call without new samples then hands over the one held
    // back.
    buffer.fill = 0;
    EXPECT_EQ(output.Write(nullptr, 0, 1, &record, false), kAacOk);
    EXPECT_EQ(buffer.fill, 4);
    EXPECT_EQ(samples[0], 4);
    // Once nothing is held and nothing new comes in, the result asks for data.
    EXPECT_EQ(output.Write(nullptr, 0, 1, &record, false), kAacNeedsData);
}
