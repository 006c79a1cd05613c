#include "capture/sound/SampleConversion.h"

#include "capture/sound/SoundFormat.h"
#include "runtime/PlayerTrace.h"

#include <algorithm>
#include <cstring>
#include <emmintrin.h>

void FillSilence(void* samples, int bytes, bool is16Bit)
{
    if (bytes > 0)
        memset(samples, is16Bit ? 0 : 128, size_t(bytes));
}

// ---- Rates, sizes and channels

template <class Sample> static void HalveRate(Sample* samples, int frames, int channels)
{
    const int made = (frames + 1) / 2;
    for (int i = 0; i < made; i++) {
        const int next = std::min(2 * i + 1, frames - 1);
        for (int c = 0; c < channels; c++) {
            const int first = samples[2 * i * channels + c];
            samples[i * channels + c] = Sample(channels == 1 ? first : (first + samples[next * channels + c]) / 2);
        }
    }
}

// From the end, since the block grows where it lies.
template <class Sample> static void DoubleRate(Sample* samples, int frames, int channels, const Sample* previous)
{
    for (int i = frames - 1; i >= 0; i--) {
        for (int c = 0; c < channels; c++) {
            const int current = samples[i * channels + c];
            const int before = i > 0 ? samples[(i - 1) * channels + c] : previous[c];
            samples[(2 * i + 1) * channels + c] = Sample(current);
            samples[2 * i * channels + c] = Sample((current + before) / 2);
        }
    }
}

template <class Sample>
static int ChangeRate(Sample* samples, int frames, int channels, int sourceShift, int targetShift, const void* previous)
{
    for (; sourceShift < targetShift; sourceShift++) {
        HalveRate(samples, frames, channels);
        frames = (frames + 1) / 2;
    }
    for (; sourceShift > targetShift; sourceShift--) {
        DoubleRate(samples, frames, channels, static_cast<const Sample*>(previous));
        frames *= 2;
    }
    return frames;
}

static void Widen(void* block, int count)
{
    const uint8_t* from = static_cast<const uint8_t*>(block);
    int16_t* to = static_cast<int16_t*>(block);
    for (int i = count - 1; i >= 0; i--)
        to[i] = int16_t((from[i] - 128) * 256);
}

static void Narrow(void* block, int count)
{
    const int16_t* from = static_cast<const int16_t*>(block);
    uint8_t* to = static_cast<uint8_t*>(block);
    for (int i = 0; i < count; i++)
        to[i] = uint8_t((from[i] >> 8) + 128);
}

template <class Sample> static void ChangeChannels(Sample* samples, int frames, bool toStereo)
{
    if (toStereo) {
        for (int i = frames - 1; i >= 0; i--)
            samples[2 * i] = samples[2 * i + 1] = samples[i];
    } else {
        for (int i = 0; i < frames; i++)
            samples[i] = Sample((samples[2 * i] + samples[2 * i + 1]) / 2);
    }
}

void ConvertSoundFormat(int samples44, void* block, uint32_t source, uint32_t target, const uint8_t* previousFrame)
{
    if (source == target || samples44 <= 0)
        return;
    if (samples44 % 8 || (source | target) > 0xf)
        TraceAssert();
    const SoundFormat from(source & 0xf);
    const SoundFormat to(target & 0xf);
    int16_t* wide = static_cast<int16_t*>(block);
    uint8_t* narrow = static_cast<uint8_t*>(block);
    int frames = samples44 >> from.rateShift;
    alignas(2) uint8_t previous[4];
    memcpy(previous, previousFrame, sizeof previous);
    frames = from.is16Bit ? ChangeRate(wide, frames, from.Channels(), from.rateShift, to.rateShift, previous)
                          : ChangeRate(narrow, frames, from.Channels(), from.rateShift, to.rateShift, previous);
    if (!from.is16Bit && to.is16Bit)
        Widen(block, frames * from.Channels());
    else if (from.is16Bit && !to.is16Bit)
        Narrow(block, frames * from.Channels());
    if (from.isStereo != to.isStereo) {
        if (to.is16Bit)
            ChangeChannels(wide, frames, to.isStereo);
        else
            ChangeChannels(narrow, frames, to.isStereo);
    }
}

// ---- Envelopes

namespace {

// The levels of left and right over a piece of the envelope; 32768 << 15 is full.
struct EnvelopeSlope {
    int64_t gain[2];
    int64_t step[2];

    void MakeMono()
    {
        gain[0] = (gain[0] + gain[1]) / 2;
        step[0] = (step[0] + step[1]) / 2;
    }
};

template <class Sample> void ApplySlope(Sample* samples, int frames, int channels, EnvelopeSlope slope)
{
    constexpr int kSilence = sizeof(Sample) == 1 ? 128 : 0;
    for (int i = 0; i < frames; i++) {
        for (int c = 0; c < channels; c++) {
            const int64_t level = slope.gain[c] >> 15;
            *samples = Sample(((*samples - kSilence) * level >> 15) + kSilence);
            samples++;
            slope.gain[c] += slope.step[c];
        }
    }
}

int64_t Level(uint16_t level)
{
    constexpr int kFull = 32768;
    return int64_t(std::min<int>(level, kFull)) << 15;
}

} // namespace

void ApplySoundEnvelope(int samples44, uint32_t format, void* block, int position, const SoundEnvelope& envelope)
{
    const SoundFormat samples(format & 0xf);
    const int shift = samples.rateShift;
    const int channels = samples.Channels();
    uint8_t* out = static_cast<uint8_t*>(block);
    int frames = samples44 >> shift;
    int64_t frame = position >> shift; // since the sound began
    int i = 0;
    while (frames > 0 && envelope.count > 0) {
        while (i < envelope.count && frame >= envelope.points[i].position >> shift)
            i++;
        EnvelopeSlope slope = {};
        int span = frames;
        const SoundEnvelopePoint& next = envelope.points[std::min(i, envelope.count - 1)];
        if (i == 0 || i == envelope.count) {
            slope.gain[0] = Level(next.left);
            slope.gain[1] = Level(next.right);
        } else {
            const SoundEnvelopePoint& last = envelope.points[i - 1];
            const int64_t start = last.position >> shift;
            const int64_t length = (next.position >> shift) - start; // above 0: the frame lies in between
            slope.step[0] = (Level(next.left) - Level(last.left)) / length;
            slope.step[1] = (Level(next.right) - Level(last.right)) / length;
            slope.gain[0] = Level(last.left) + slope.step[0] * (frame - start);
            slope.gain[1] = Level(last.right) + slope.step[1] * (frame - start);
        }
        if (i < envelope.count)
            span = int(std::min<int64_t>(span, (next.position >> shift) - frame));
        if (channels == 1)
            slope.MakeMono();
        if (samples.is16Bit)
            ApplySlope(reinterpret_cast<int16_t*>(out), span, channels, slope);
        else
            ApplySlope(out, span, channels, slope);
        out += span * samples.FrameBytes();
        frames -= span;
        frame += span;
    }
}

// ---- Volume and balance

static int16_t Saturate(int64_t value)
{
    return int16_t(std::clamp<int64_t>(value, -32768, 32767));
}

namespace {

// Ten-thousandths of each input in each output.
struct Shares {
    explicit Shares(const SoundTransform& transform)
    {
        // Beyond this every sample is at its limit.
        constexpr int64_t kMost = int64_t(1) << 40;
        const auto share
            = [&](int32_t percent) { return std::clamp(int64_t(transform.volume) * percent, -kMost, kMost); };
        leftToLeft = share(transform.leftToLeft);
        rightToLeft = share(transform.rightToLeft);
        leftToRight = share(transform.leftToRight);
        rightToRight = share(transform.rightToRight);
    }
    bool AreSmall() const
    {
        const auto isSmall = [](int64_t share) { return share > -32768 && share < 32768; };
        return isSmall(leftToLeft) && isSmall(rightToLeft) && isSmall(leftToRight) && isSmall(rightToRight);
    }

    int64_t leftToLeft, rightToLeft, leftToRight, rightToRight;
};

constexpr int kWhole = 10000; // shares

// Four quotients by 10000, rounded towards zero.
__m128i DivideByWhole(__m128i value)
{
    // 2^45 / 10000, rounded up: exact for all of 32 bits.
    const __m128i factor = _mm_set1_epi32(int(0xD1B71759u));
    const __m128i sign = _mm_srai_epi32(value, 31);
    const __m128i size = _mm_sub_epi32(_mm_xor_si128(value, sign), sign);
    const __m128i even = _mm_srli_epi64(_mm_mul_epu32(size, factor), 45);
    const __m128i odd = _mm_srli_epi64(_mm_mul_epu32(_mm_srli_epi64(size, 32), factor), 45);
    const __m128i quotient = _mm_or_si128(even, _mm_slli_epi64(odd, 32));
    return _mm_sub_epi32(_mm_xor_si128(quotient, sign), sign);
}

} // namespace

void ApplySoundTransformPlain(int16_t* samples, int frames, uint32_t format, const SoundTransform& transform)
{
    if (!(format & SoundFormat::kStereo)) {
        for (int i = 0; i < frames; i++)
            samples[i] = Saturate(int64_t(samples[i]) * transform.volume / 100);
        return;
    }
    const Shares shares(transform);
    for (int i = 0; i < frames; i++, samples += 2) {
        const int64_t left = samples[0];
        const int64_t right = samples[1];
        samples[0] = Saturate((shares.leftToLeft * left + shares.rightToLeft * right) / kWhole);
        samples[1] = Saturate((shares.leftToRight * left + shares.rightToRight * right) / kWhole);
    }
}

void ApplySoundTransform(int16_t* samples, int frames, uint32_t format, const SoundTransform& transform)
{
    if (!(format & SoundFormat::k16Bit)) {
        TraceAssert();
        return;
    }
    if (transform == SoundTransform())
        return;
    const Shares shares(transform);
    int done = 0;
    if (format & SoundFormat::kStereo && shares.AreSmall()) {
        const auto pair = [](int64_t left, int64_t right) {
            return _mm_set1_epi32(int(uint32_t(uint16_t(right)) << 16 | uint16_t(left)));
        };
        const __m128i toLeft = pair(shares.leftToLeft, shares.rightToLeft);
        const __m128i toRight = pair(shares.leftToRight, shares.rightToRight);
        for (; done + 4 <= frames; done += 4) {
            __m128i* const four = reinterpret_cast<__m128i*>(samples + 2 * done);
            const __m128i before = _mm_loadu_si128(four);
            const __m128i left = DivideByWhole(_mm_madd_epi16(before, toLeft));
            const __m128i right = DivideByWhole(_mm_madd_epi16(before, toRight));
            _mm_storeu_si128(four, _mm_packs_epi32(_mm_unpacklo_epi32(left, right), _mm_unpackhi_epi32(left, right)));
        }
    }
    const int channels = format & SoundFormat::kStereo ? 2 : 1;
    ApplySoundTransformPlain(samples + done * channels, frames - done, format, transform);
}

void CombineSoundTransforms(SoundTransform& out, const SoundTransform& first, const SoundTransform& second)
{
    const auto sum = [](int32_t a, int32_t b, int32_t c, int32_t d) {
        const __int128 total = (__int128(a) * b + __int128(c) * d) / 100;
        return int32_t(std::clamp<__int128>(total, INT32_MIN, INT32_MAX));
    };
    const SoundTransform a = first;
    const SoundTransform b = second;
    out.volume = sum(a.volume, b.volume, 0, 0);
    out.leftToLeft = sum(a.leftToLeft, b.leftToLeft, a.leftToRight, b.rightToLeft);
    out.rightToLeft = sum(b.leftToLeft, a.rightToLeft, b.rightToLeft, a.rightToRight);
    out.leftToRight = sum(a.leftToLeft, b.leftToRight, a.leftToRight, b.rightToRight);
    out.rightToRight = sum(b.leftToRight, a.rightToLeft, b.rightToRight, a.rightToRight);
}

// ---- Sums

void AddToSum(int32_t* sum, const void* samples, int count, bool is16Bit)
{
    if (!is16Bit) {
        const uint8_t* from = static_cast<const uint8_t*>(samples);
        for (int i = 0; i < count; i++)
            sum[i] += from[i] - 128;
        return;
    }
    const int16_t* from = static_cast<const int16_t*>(samples);
    int done = 0;
    for (; done + 8 <= count; done += 8) {
        const __m128i eight = _mm_loadu_si128(reinterpret_cast<const __m128i*>(from + done));
        const __m128i signs = _mm_srai_epi16(eight, 15);
        __m128i* const to = reinterpret_cast<__m128i*>(sum + done);
        _mm_storeu_si128(to, _mm_add_epi32(_mm_loadu_si128(to), _mm_unpacklo_epi16(eight, signs)));
        _mm_storeu_si128(to + 1, _mm_add_epi32(_mm_loadu_si128(to + 1), _mm_unpackhi_epi16(eight, signs)));
    }
    for (; done < count; done++)
        sum[done] += from[done];
}

void StoreSum(void* samples, const int32_t* sum, int count, bool is16Bit)
{
    if (!is16Bit) {
        uint8_t* to = static_cast<uint8_t*>(samples);
        for (int i = 0; i < count; i++)
            to[i] = uint8_t(std::clamp(sum[i] + 128, 0, 255));
        return;
    }
    int16_t* to = static_cast<int16_t*>(samples);
    int done = 0;
    for (; done + 8 <= count; done += 8) {
        const __m128i* const eight = reinterpret_cast<const __m128i*>(sum + done);
        _mm_storeu_si128(
            reinterpret_cast<__m128i*>(to + done), _mm_packs_epi32(_mm_loadu_si128(eight), _mm_loadu_si128(eight + 1)));
    }
    for (; done < count; done++)
        to[done] = Saturate(sum[done]);
}
