/*
 * Holds the steps that rework a channel's spectrum between the reading of its lines and the
 * filterbank: joint stereo, noise substitution, prediction and temporal noise shaping. They change
 * the spectrum in place, guided by the codebooks, factors and window layout stored with the
 * channel. The stereo and noise steps visit bands through ForEachBand, while prediction and
 * shaping walk the band edges themselves. The noise generator and the predictors carry state from
 * call to call, so skipping or repeating a call changes later output.
 */
#include "codecs/aac/AacSpectralTools.h"

#include <algorithm>
#include <bit>
#include <cmath>
#include <numbers>

// Calls the body with group, band, first line and width for each band of each window.
template <class Body> static void ForEachBand(const AacWindowInfo& info, Body body)
{
    // The start runs on across groups. If the first group has three windows, the second begins at
    // 3 * kAacShortSamples. Codebooks and factors are stored by group, so its windows share them.
    int first = 0;
    for (int group = 0; group < info.groups; group++) {
        for (int window = 0; window < info.groupWindows[group]; window++, first += kAacShortSamples) {
            for (int band = 0; band < info.maxBand; band++)
                body(group, band, first + info.bands->edges[band], info.BandWidth(band));
        }
    }
}

// --- Stereo

void DecodeMidSide(AacChannelItem& first, AacChannelItem& second)
{
    const AacJointStereo& joint = first.joint;
    if (!joint.mask)
        return;
    ForEachBand(first.info, [&](int group, int band, int line, int width) {
        // Noise and intensity bands carry no mid and side lines. For them the joint mark has
        // another meaning: the same noise on both sides, or a change of sign.
        if (!joint.IsUsed(group, band) || first.codebooks[group][band] == kNoiseBook
            || second.codebooks[group][band] >= kNoiseBook)
            return;
        float* const left = first.spectrum + line;
        float* const right = second.spectrum + line;
        for (int i = 0; i < width; i++) {
            const float mid = left[i];
            const float side = right[i];
            left[i] = mid + side;
            right[i] = mid - side;
        }
    });
}

void DecodeIntensity(const AacChannelItem& first, AacChannelItem& second)
{
    const AacJointStereo& joint = first.joint;
    ForEachBand(second.info, [&](int group, int band, int line, int width) {
        const int book = second.codebooks[group][band];
        if (book != kInPhaseBook && book != kOutOfPhaseBook)
            return;
        const int position = std::clamp<int>(second.factors[group][band], -100, 100);
        // Four steps halve the level: position 4 gives 0.5 and position 8 gives 0.25. The clamp
        // keeps the gain between 2^-25 and 2^25.
        float gain = std::exp2(float(-position) / 4);
        if (book == kOutOfPhaseBook)
            gain = -gain;
        // This asks for a mask of exactly 1, unlike IsUsed, so only marks set band by band turn
        // the sign. On an out-of-phase band the two changes cancel.
        if (joint.mask == 1 && joint.used[group][band])
            gain = -gain;
        for (int i = 0; i < width; i++)
            second.spectrum[line + i] = first.spectrum[line + i] * gain;
    });
}

// --- Noise

uint32_t AacNoise::GenerateNoise(float* band, int width, int energy)
{
    const uint32_t start = m_state;
    // Dividing by the root of the width makes the energy of the band independent of its width,
    // which must be at least 4. Four steps of energy double the level: width 16 and energy 8 give
    // 1.731484 / 2 * 4 = 3.46.
    const float gain = 1.731484f / std::sqrt(float(width / 4)) * std::exp2(float(std::clamp(energy, 0, 255)) / 4);
    for (int i = 0; i < width; i++) {
        // A number from 1 to 2, whose mantissa is shifted and stirred.
        const uint32_t shifted = (m_state & 0xFF800000) | (m_state >> 1 & 0x3FFFFF);
        // Both constants lie below the exponent bits, so the number stays in its range from 1 to
        // 2. Taking off about 1.5 then centres the noise on zero.
        m_state = shifted ^ (m_state & 0x1000 ? 0x50B779 : 0x2CA2B6);
        band[i] = (std::bit_cast<float>(m_state) - 1.4998753070831299f) * gain;
    }
    return start;
}

void SubstituteNoise(AacNoise& noise, AacChannelItem& channel)
{
    ForEachBand(channel.info, [&](int group, int band, int line, int width) {
        if (channel.codebooks[group][band] == kNoiseBook)
            noise.GenerateNoise(channel.spectrum + line, width, channel.factors[group][band]);
    });
}

// Bands marked as joint carry the same noise on both sides.
void SubstituteNoise(AacNoise& noise, AacChannelItem& first, AacChannelItem& second)
{
    if (!first.joint.mask) {
        SubstituteNoise(noise, first);
        SubstituteNoise(noise, second);
        return;
    }
    ForEachBand(first.info, [&](int group, int band, int line, int width) {
        const bool isNoise = first.codebooks[group][band] == kNoiseBook;
        uint32_t start = 0;
        if (isNoise)
            start = noise.GenerateNoise(first.spectrum + line, width, first.factors[group][band]);
        if (second.codebooks[group][band] != kNoiseBook)
            return;
        // Going back to the start replays the same numbers, while the second side still applies
        // its own energy. Both runs have the same width, so the generator ends where the first run
        // left it.
        if (isNoise && first.joint.IsUsed(group, band))
            noise.Restart(start);
        noise.GenerateNoise(second.spectrum + line, width, second.factors[group][band]);
    });
}

// --- Prediction

// The encoder's predictors keep 16-bit floats, so ours must round alike.
static float RoundTo16Bits(float value)
{
    // Adds half of the last kept bit before cutting. 0x3F80C000 becomes 0x3F810000 here, but
    // 0x3F800000 in CutTo16Bits.
    return std::bit_cast<float>((std::bit_cast<uint32_t>(value) + 0x8000) & 0xFFFF0000);
}

static float CutTo16Bits(float value)
{
    return std::bit_cast<float>(std::bit_cast<uint32_t>(value) & 0xFFFF0000);
}

static constexpr AacPredictor kFreshPredictor = { { 0, 0 }, { 0, 0 }, { 1, 1 } };

// Predicts a line from two values of its past with an adaptive lattice filter, then adapts the
// filter to the finished line. A fresh predictor has variance 1 and so predicts nothing. After a
// first line of 4, r[0] is 3.8125 and variance[0] is 8.90625, cut to 8.875.
static void Predict(AacPredictor& p, bool isUsed, float& line)
{
    constexpr float kAttenuation = 0.953125f;
    constexpr float kDecay = 0.90625f;
    float k[2];
    for (int i = 0; i < 2; i++)
        k[i] = p.variance[i] > 1 ? p.correlation[i] * RoundTo16Bits(kAttenuation / p.variance[i]) : 0;
    // Only this addition depends on the flag. The state below adapts in any case, to stay in step
    // with the encoder.
    if (isUsed)
        line += RoundTo16Bits(k[0] * p.r[0] + k[1] * p.r[1]);

    const float x = line;
    const float error = x - k[0] * p.r[0];
    p.correlation[1] = CutTo16Bits(kDecay * p.correlation[1] + p.r[1] * error);
    p.variance[1] = CutTo16Bits(kDecay * p.variance[1] + 0.5f * (p.r[1] * p.r[1] + error * error));
    p.correlation[0] = CutTo16Bits(kDecay * p.correlation[0] + p.r[0] * x);
    p.variance[0] = CutTo16Bits(kDecay * p.variance[0] + 0.5f * (p.r[0] * p.r[0] + x * x));
    // r[1] needs the old r[0], so it has to be set first.
    p.r[1] = CutTo16Bits(kAttenuation * (p.r[0] - k[0] * x));
    p.r[0] = CutTo16Bits(kAttenuation * x);
}

void PredictSpectrum(AacChannelItem& channel, int rateIndex)
{
    const AacWindowInfo& info = channel.info;
    const bool isNew = !channel.predictors;
    if (isNew)
        channel.predictors = static_cast<AacPredictor*>(FixedNewArray(kAacPredictors, sizeof(AacPredictor)));
    // Short windows break the line-by-line history, so prediction starts afresh after them.
    if (isNew || info.IsShort())
        std::fill_n(channel.predictors, kAacPredictors, kFreshPredictor);
    if (info.IsShort())
        return;

    const int bands = std::min<int>(info.maxBand, kAacPredictedBands[rateIndex]);
    for (int band = 0; band < bands; band++) {
        const bool isUsed = info.hasPrediction && info.usesPrediction[band];
        for (int line = info.bands->edges[band]; line < info.bands->edges[band + 1]; line++)
            Predict(channel.predictors[line], isUsed, channel.spectrum[line]);
    }
    // Resets come after the prediction, so this frame still used the old state. Group 5 resets
    // predictors 4, 34, 64 and so on; 0 resets none.
    if (info.resetGroup) {
        for (int i = info.resetGroup - 1; i < kAacPredictors; i += 30)
            channel.predictors[i] = kFreshPredictor;
    }
}

// --- Temporal noise shaping

static void MakeLinearPredictor(const AacNoiseShaper& filter, int coefficientBits, float* a)
{
    for (int m = 1; m <= filter.order; m++) {
        const int c = filter.coefficients[m - 1];
        // The scale differs by sign, because the negative range has one step more. With 4 bits, 7
        // is divided by 7.5 and -8 by 8.5, so the sine stays just inside 1 and -1.
        const float steps = float(1 << (coefficientBits - 1)) + (c >= 0 ? -0.5f : 0.5f);
        const float reflection = std::sin(float(c) * std::numbers::pi_v<float> / 2 / steps);
        // Each order changes all earlier coefficients from both ends, so the new ones are built
        // aside. Reflections of 0.5 and 0.2 give a[1] = 0.5 + 0.2 * 0.5 = 0.6 and a[2] = 0.2. The
        // arrays allow an order of up to 20.
        float next[20];
        for (int i = 1; i < m; i++)
            next[i] = a[i] + reflection * a[m - i];
        std::copy(next + 1, next + m, a + 1);
        a[m] = reflection;
    }
}

static void FilterLines(float* lines, int count, int step, const float* a, int order)
{
    for (int n = 0; n < count; n++) {
        float value = lines[n * step];
        // The lines behind n are already filtered, which makes this a recursive filter. The bound
        // on i keeps it from reaching lines outside the range.
        for (int i = 1; i <= std::min(order, n); i++)
            value -= a[i] * lines[(n - i) * step];
        lines[n * step] = value;
    }
}

void ShapeNoise(AacChannelItem& channel)
{
    if (!channel.shaping.isPresent)
        return;
    const AacWindowInfo& info = channel.info;
    const int limit = std::min(info.maxBand, info.bands->tnsBands);
    for (int w = 0; w < info.Windows(); w++) {
        const AacNoiseShaping::Window& window = channel.shaping.windows[w];
        float* const lines = channel.spectrum + w * kAacShortSamples;
        int top = info.bands->count;
        for (int f = 0; f < window.filters; f++) {
            const AacNoiseShaper& filter = window.filter[f];
            // Filters are stacked from the highest band down. From 49 bands, lengths 20 and 10
            // cover bands 29 to 48 and 19 to 28. With a limit of 40 the first one works only on 29
            // to 39.
            const int bottom = std::max(top - filter.length, 0);
            const int begin = info.bands->edges[std::min(bottom, limit)];
            const int end = info.bands->edges[std::min(top, limit)];
            // This has to happen before the skip below, since an empty filter still takes up its
            // bands.
            top = bottom;
            if (!filter.order || begin == end)
                continue;
            float a[21];
            MakeLinearPredictor(filter, window.coefficientBits, a);
            // A downward filter starts at the last line and steps back, so its past lies at higher
            // frequencies.
            if (filter.isDownward)
                FilterLines(lines + end - 1, end - begin, -1, a, filter.order);
            else
                FilterLines(lines + begin, end - begin, 1, a, filter.order);
        }
    }
}
