/*
 * Turns a channel's spectrum into time samples with an inverse MDCT, then windows the result and
 * adds it to the overlap kept from the frame before. Run copies the old overlap into the samples,
 * lets OverlapLong or OverlapEightShort add the rising half and write the new overlap, and finally
 * stores the window shape for the next call. The code is a template over the vector type, so the
 * SIMD and the plain entry points share one path. The window tables are built once and shared by
 * all channels.
 */
#include "codecs/aac/AacFilterbank.h"

#include "codecs/transform/Dct4.h"
#include "codecs/transform/Float4.h"

#include <algorithm>
#include <cmath>
#include <numbers>

using std::numbers::pi;

static constexpr int kLong = kAacFrameSamples;
static constexpr int kShort = kAacShortSamples;
// With frames of 1024 and short blocks of 128 this is 448, so a short slope covers samples 448 to
// 575.
static constexpr int kFlat = (kLong - kShort) / 2; // on each side of a short slope in a long window

// --- Windows

namespace {
// Rising halves, by shape.
struct Windows {
    alignas(16) float rising[2][kLong];
    alignas(16) float shortRising[2][kShort];

    Windows()
    {
        MakeSine(rising[0], kLong);
        MakeSine(shortRising[0], kShort);
        MakeKaiserBessel(rising[1], kLong, 4);
        MakeKaiserBessel(shortRising[1], kShort, 6);
    }

    // A value and its mirror are sine and cosine of one angle, so their squares add up to 1. The
    // overlap of two frames needs this to restore the level.
    static void MakeSine(float* out, int size)
    {
        for (int n = 0; n < size; n++)
            out[n] = float(std::sin(pi * (n + 0.5) / (2 * size)));
    }

    // Sums the power series of the modified Bessel function. Each term comes from the one before:
    // for x = 2 they are 1, 1, 0.25 and 0.0278. It stops when a term no longer matters to a
    // double.
    static double Bessel0(double x)
    {
        double sum = 1;
        double term = 1;
        for (int k = 1; term * term > 1e-21 * sum; k++) {
            term *= x / 2 / k * (x / 2 / k);
            sum += term;
        }
        return sum;
    }

    // Each value is the root of a running sum over the total. The size + 1 Kaiser values are
    // symmetric, so the running sums at n and at size - 1 - n add up to the total, and the squares
    // to 1.
    static void MakeKaiserBessel(float* out, int size, double alpha)
    {
        const auto kaiser = [&](int i) {
            const double x = 2.0 * i / size - 1;
            return Bessel0(pi * alpha * std::sqrt(std::max(1 - x * x, 0.0)));
        };
        double total = 0;
        for (int i = 0; i <= size; i++)
            total += kaiser(i);
        double sum = 0;
        for (int i = 0; i < size; i++) {
            sum += kaiser(i);
            out[i] = float(std::sqrt(sum / total));
        }
    }

    static const Windows& Get()
    {
        static const Windows windows;
        return windows;
    }
};
} // namespace

// --- The transform

template <int N, class V> static void CallDct4(const float* in, float* out)
{
    if constexpr (kLanes<V> == 1)
        Dct4Plain<N>(in, out);
    else
        Dct4<N>(in, out);
}

// From N values 2N samples, of which each half mirrors itself; scaled by 1 / N.
template <int N, class V> static void InverseMdct(const float* spectrum, float* out)
{
    alignas(16) float y[N];
    CallDct4<N, V>(spectrum, y);
    constexpr float kScale = 1.0f / N;
    constexpr int kStep = kLanes<V>;
    // The DCT gives only N values, and the rest are mirror images. At n = 0, y[N/2] goes to out[0]
    // and negated to out[N-1], while y[0] goes negated to both sides of 3N/2.
    for (int n = 0; n < N / 2; n += kStep) {
        const V upper = Load<V>(y + N / 2 + n) * kScale;
        const V lower = Load<V>(y + n) * kScale;
        Store<V>(out + n, upper);
        Store<V>(out + N - kStep - n, -Reversed(upper));
        Store<V>(out + 3 * N / 2 - kStep - n, -Reversed(lower));
        Store<V>(out + 3 * N / 2 + n, -lower);
    }
}

// --- Windowing, and adding to the frame before

template <class V> static void AddRising(float* out, const float* in, const float* window, int count)
{
    for (int n = 0; n < count; n += kLanes<V>)
        Store<V>(out + n, Load<V>(out + n) + Load<V>(in + n) * Load<V>(window + n));
}

template <class V> static void AddFlat(float* out, const float* in, int count)
{
    for (int n = 0; n < count; n += kLanes<V>)
        Store<V>(out + n, Load<V>(out + n) + Load<V>(in + n));
}

// The same window runs backwards.
template <class V> static void SetFalling(float* out, const float* in, const float* window, int count)
{
    // With four lanes and a count of 128, the first step loads window values 124 to 127 and
    // reverses them, so the factor for n = 0 is value 127.
    for (int n = 0; n < count; n += kLanes<V>)
        Store<V>(out + n, Load<V>(in + n) * Reversed(Load<V>(window + count - kLanes<V> - n)));
}

// These begin with out holding the overlap of the frame before.

template <class V> static void OverlapEightShort(const AacChannelItem& channel, float* out, float* overlap)
{
    const Windows& windows = Windows::Get();
    // Eight blocks of two halves, each moved on by one half, cover nine halves.
    alignas(16) float sum[9 * kShort] = {};
    for (int w = 0; w < 8; w++) {
        alignas(16) float block[2 * kShort], falling[kShort];
        InverseMdct<kShort, V>(channel.spectrum + w * kShort, block);
        // A rising slope must have the shape of the falling slope it meets. For the first block
        // that one belongs to the frame before.
        const int shape = w ? channel.info.shape : channel.previousShape;
        AddRising<V>(sum + w * kShort, block, windows.shortRising[shape], kShort);
        SetFalling<V>(falling, block + kShort, windows.shortRising[channel.info.shape], kShort);
        AddFlat<V>(sum + (w + 1) * kShort, falling, kShort);
    }
    // Of 1152 summed samples, 576 fall into this frame from 448 on. The other 576 open the
    // overlap, and its last 448 are zero.
    const int inFrame = kLong - kFlat;
    AddFlat<V>(out + kFlat, sum, inFrame);
    std::copy(sum + inFrame, std::end(sum), overlap);
    std::fill(overlap + 9 * kShort - inFrame, overlap + kLong, 0.0f);
}

template <class V> static void OverlapLong(const AacChannelItem& channel, float* out, float* overlap)
{
    const Windows& windows = Windows::Get();
    alignas(16) float block[2 * kLong];
    InverseMdct<kLong, V>(channel.spectrum, block);
    // Below kFlat the window is zero, so out keeps the old overlap alone there. After the short
    // slope the window is 1.
    if (channel.info.sequence == kLongStop) {
        AddRising<V>(out + kFlat, block + kFlat, windows.shortRising[channel.previousShape], kShort);
        AddFlat<V>(out + kFlat + kShort, block + kFlat + kShort, kFlat);
    } else {
        AddRising<V>(out, block, windows.rising[channel.previousShape], kLong);
    }

    const float* const second = block + kLong;
    // The mirror of a stop window: flat for 448 samples, a short fall over 128, then zeros. This
    // leaves room for the short blocks of the next frame.
    if (channel.info.sequence == kLongStart) {
        std::copy_n(second, kFlat, overlap);
        SetFalling<V>(overlap + kFlat, second + kFlat, windows.shortRising[channel.info.shape], kShort);
        std::fill(overlap + kFlat + kShort, overlap + kLong, 0.0f);
    } else {
        SetFalling<V>(overlap, second, windows.rising[channel.info.shape], kLong);
    }
}

// Hostile gains give values that no sound has. One of them would stay in the filters and
// averages of all that follows.
static void DropImpossible(float* values)
{
    constexpr float kLoudest = 1e8f; // 32768 is full
    // A NaN fails the comparison as well and so becomes zero.
    for (int i = 0; i < kLong; i++)
        values[i] = std::fabs(values[i]) <= kLoudest ? values[i] : 0;
}

template <class V> static void Run(AacChannelItem& channel)
{
    // The old overlap has to be moved out first, because the calls below add to samples and then
    // overwrite overlap.
    std::copy(std::begin(channel.overlap), std::end(channel.overlap), channel.samples);
    if (channel.info.IsShort())
        OverlapEightShort<V>(channel, channel.samples, channel.overlap);
    else
        OverlapLong<V>(channel, channel.samples, channel.overlap);
    DropImpossible(channel.samples);
    DropImpossible(channel.overlap);
    // This comes last, since the overlap functions still need the old shape for their rising
    // slopes.
    channel.previousShape = channel.info.shape;
}

void RunAacFilterbank(AacChannelItem& channel)
{
    Run<Float4>(channel);
}

void RunAacFilterbankPlain(AacChannelItem& channel)
{
    Run<float>(channel);
}
