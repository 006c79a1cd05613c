#include "capture/sound/SoundResampler.h"

#include "memory/Locks.h"
#include "runtime/PlayerTrace.h"

#include <algorithm>
#include <cmath>
#include <cstring>
#include <emmintrin.h>
#include <numbers>

// ---- Filters

static CriticalSectionLock s_lock;
static std::shared_ptr<const ResampleFilter> s_latest[16];
static unsigned s_next = 0;

ResampleFilter::ResampleFilter(double outputRate, double inputRate, int phases)
    : m_outputRate(outputRate)
    , m_inputRate(inputRate)
    , m_phases(phases)
    , m_rows(static_cast<float*>(FixedNewArray(size_t(phases + 1) * kTaps, sizeof(float))))
{
    Build();
}

std::shared_ptr<const ResampleFilter> ResampleFilter::Get(double outputRate, double inputRate, int phases)
{
    {
        const LockGuard guard(s_lock);
        for (const auto& filter : s_latest) {
            if (filter && filter->m_outputRate == outputRate && filter->m_inputRate == inputRate
                && filter->m_phases == phases)
                return filter;
        }
    }
    const std::shared_ptr<const ResampleFilter> made(new ResampleFilter(outputRate, inputRate, phases));
    const LockGuard guard(s_lock);
    s_latest[s_next++ % std::size(s_latest)] = made;
    return made;
}

void ResampleFilter::FreeAll()
{
    const LockGuard guard(s_lock);
    std::ranges::fill(s_latest, nullptr);
}

// The modified Bessel function of order 0.
static double BesselI0(double x)
{
    double sum = 1;
    double term = 1;
    for (int k = 1; term > 1e-21 * sum; k++) {
        term *= (x / 2 / k) * (x / 2 / k);
        sum += term;
    }
    return sum;
}

void ResampleFilter::Build()
{
    constexpr int kCentre = 15;
    constexpr double kBeta = 16;
    const double cutOff = std::min(1.0, m_outputRate / m_inputRate);
    for (int phase = 0; phase < m_phases; phase++) {
        float* row = m_rows + phase * kTaps;
        double taps[kTaps];
        double sum = 0;
        for (int i = 0; i < kTaps; i++) {
            const double x = i - kCentre - double(phase) / m_phases;
            const double angle = std::numbers::pi * cutOff * x;
            const double sinc = std::abs(angle) < 1.8e-8 ? 1 : std::sin(angle) / angle;
            const double inside = std::max(0.0, 1 - (x / 16) * (x / 16));
            taps[i] = sinc * BesselI0(kBeta * std::sqrt(inside));
            sum += taps[i];
        }
        for (int i = 0; i < kTaps; i++)
            row[i] = float(taps[i] / sum);
    }
    // A whole step on, the same taps meet the next samples.
    float* last = m_rows + m_phases * kTaps;
    last[0] = 0;
    memcpy(last + 1, m_rows, (kTaps - 1) * sizeof(float));
}

// ---- Resampling

int SoundResampler::PhaseCount(int inputRate)
{
    if (inputRate < 0)
        TraceAssert();
    switch (inputRate) {
    case 44100:
        return 0;
    case 11025:
    case 22050:
    case 88200:
        return 4;
    case 48000:
    case 96000:
        return 147;
    case 64000:
        return 441;
    default:
        return 256;
    }
}

void SoundResampler::Select(double outputRate, double inputRate, int phases)
{
    if (!m_filter || m_filter->OutputRate() != outputRate || m_filter->InputRate() != inputRate
        || m_filter->Phases() != phases)
        m_filter = ResampleFilter::Get(outputRate, inputRate, phases);
}

void SoundResampler::Reset()
{
    m_phase = 0;
    m_index = 0;
    memset(m_left, 0, sizeof m_left);
    memset(m_right, 0, sizeof m_right);
}

int SoundResampler::InputNeeded(int outputFrames) const
{
    if (!m_filter || outputFrames <= 0)
        return std::max(outputFrames, 0);
    const double phaseBefore = m_phase + (outputFrames - 1) * m_filter->InputRate();
    return phaseBefore < 0 ? 0 : int(std::floor(phaseBefore / m_filter->OutputRate())) + 1;
}

void FilterTapsPlain(const float* row, const float* left, const float* right, float& leftOut, float& rightOut)
{
    leftOut = rightOut = 0;
    for (int i = 0; i < ResampleFilter::kTaps; i++) {
        leftOut += row[i] * left[i];
        rightOut += row[i] * right[i];
    }
}

void FilterTapsSse(const float* row, const float* left, const float* right, float& leftOut, float& rightOut)
{
    __m128 leftSum = _mm_setzero_ps();
    __m128 rightSum = _mm_setzero_ps();
    for (int i = 0; i < ResampleFilter::kTaps; i += 4) {
        const __m128 taps = _mm_loadu_ps(row + i);
        leftSum = _mm_add_ps(leftSum, _mm_mul_ps(taps, _mm_loadu_ps(left + i)));
        rightSum = _mm_add_ps(rightSum, _mm_mul_ps(taps, _mm_loadu_ps(right + i)));
    }
    // l0+l2 r0+r2 l1+l3 r1+r3
    const __m128 pairs = _mm_add_ps(_mm_unpacklo_ps(leftSum, rightSum), _mm_unpackhi_ps(leftSum, rightSum));
    const __m128 sums = _mm_add_ps(pairs, _mm_movehl_ps(pairs, pairs));
    leftOut = _mm_cvtss_f32(sums);
    rightOut = _mm_cvtss_f32(_mm_shuffle_ps(sums, sums, 1));
}

inline void SoundResampler::Filter(const float* row, float& left, float& right) const
{
    const int oldest = m_index + 1; // the newest lies 31 further on
    FilterTapsSse(row, m_left + oldest, m_right + oldest, left, right);
}

static int16_t ToSample(float value)
{
    return int16_t(_mm_cvtss_si32(_mm_set_ss(std::clamp(value, -32768.0f, 32767.0f))));
}

static void Store(int16_t*& output, int channels, float left, float right)
{
    if (!output)
        return;
    *output++ = ToSample(left);
    if (channels == 2)
        *output++ = ToSample(right);
}

template <class Sample>
SoundResampler::Progress SoundResampler::Run(
    const Sample* input, int inputFrames, int inputChannels, int16_t* output, int outputFrames, int outputChannels)
{
    Progress progress = { 0, 0 };
    const int second = inputChannels > 1 ? 1 : 0;
    const auto take = [&] {
        Push(float(input[0]), float(input[second]));
        input += inputChannels;
        progress.taken++;
    };
    if (!m_filter) {
        for (; progress.made < outputFrames && progress.taken < inputFrames; progress.made++) {
            take();
            Store(output, outputChannels, m_left[m_index + 1], m_right[m_index + 1]);
        }
        return progress;
    }
    const double outputRate = m_filter->OutputRate();
    const double inputRate = m_filter->InputRate();
    const double rowsPerHertz = m_filter->Phases() / outputRate;
    double phase = m_phase;
    while (progress.made < outputFrames) {
        for (; phase >= 0 && progress.taken < inputFrames; phase -= outputRate)
            take();
        if (phase >= 0)
            break;
        if (output) {
            const int row = _mm_cvtsd_si32(_mm_set_sd((outputRate + phase) * rowsPerHertz));
            float left, right;
            Filter(m_filter->Row(row), left, right);
            Store(output, outputChannels, left, right);
        }
        phase += inputRate;
        progress.made++;
    }
    m_phase = phase;
    return progress;
}

template SoundResampler::Progress SoundResampler::Run(const int16_t*, int, int, int16_t*, int, int);
template SoundResampler::Progress SoundResampler::Run(const float*, int, int, int16_t*, int, int);
