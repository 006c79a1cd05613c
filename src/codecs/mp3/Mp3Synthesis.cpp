#include "codecs/mp3/Mp3Synthesis.h"

#include "codecs/mp3/Mp3Tables.h"
#include "codecs/transform/Dct2.h"
#include "codecs/transform/Float4.h"

#include <algorithm>
#include <cmath>
#include <emmintrin.h>
#include <numbers>

using std::numbers::pi;

// --- What differs between one value and four

// Line k of a subband, or of four neighbours.
static void LoadLine(const float* lines, int k, float& out)
{
    out = lines[k];
}

static void LoadLine(const float* lines, int k, Float4& out)
{
    out = Float4 { lines[k], lines[18 + k], lines[36 + k], lines[54 + k] };
}

// Odd subbands run backwards in frequency, which odd slots undo.
static void OddSubbandSign(int subband, float& out)
{
    out = subband & 1 ? -1.0f : 1.0f;
}

static void OddSubbandSign(int, Float4& out)
{
    out = Float4 { 1, -1, 1, -1 };
}

// --- The first bank: 18 lines of a subband to 18 slots

namespace {
struct Turn {
    float re;
    float im;
};

struct HybridTables {
    Turn before[9]; // around the transform of 9 that makes one of type IV of 18
    Turn after[9];
    Turn ninth[9];        // exp(-2 pi i n / 9)
    float short6[6][6];   // type IV of 6
    float windows[4][36]; // by block type
    float aliasKeep[8];
    float aliasCross[8];

    HybridTables()
    {
        for (int n = 0; n < 9; n++) {
            before[n] = Unit(-pi * (4 * n + 1) / 72);
            after[n] = Unit(-pi * n / 18);
            ninth[n] = Unit(-2 * pi * n / 9);
        }
        for (int m = 0; m < 6; m++) {
            for (int k = 0; k < 6; k++)
                short6[m][k] = float(std::cos(pi / 6 * (m + 0.5) * (k + 0.5)));
        }
        for (int i = 0; i < 36; i++) {
            const double sine = std::sin(pi / 36 * (i + 0.5));
            const double fall = i < 18 ? sine : i < 24 ? 1 : i < 30 ? std::sin(pi / 12 * (i - 18 + 0.5)) : 0;
            windows[0][i] = float(sine);
            windows[1][i] = float(fall);
            windows[3][35 - i] = float(fall);
            windows[2][i] = i < 12 ? float(std::sin(pi / 12 * (i + 0.5))) : 0;
        }
        for (int i = 0; i < 8; i++) {
            const double c = kMp3AliasFactors[i];
            aliasKeep[i] = float(1 / std::sqrt(1 + c * c));
            aliasCross[i] = float(c / std::sqrt(1 + c * c));
        }
    }

    static Turn Unit(double angle) { return { float(std::cos(angle)), float(std::sin(angle)) }; }

    static const HybridTables& Get()
    {
        static const HybridTables tables;
        return tables;
    }
};

template <class V> struct Complex {
    V re;
    V im;
};
} // namespace

template <class V> static Complex<V> operator*(Complex<V> a, Turn b)
{
    return { a.re * b.re - a.im * b.im, a.re * b.im + a.im * b.re };
}

template <class V> static void Dft3(Complex<V>& a, Complex<V>& b, Complex<V>& c)
{
    constexpr float kHalfRoot3 = 0.86602540f;
    const V sumRe = b.re + c.re, sumIm = b.im + c.im;
    const V difRe = (b.re - c.re) * kHalfRoot3, difIm = (b.im - c.im) * kHalfRoot3;
    const V midRe = a.re - sumRe * 0.5f, midIm = a.im - sumIm * 0.5f;
    a = { a.re + sumRe, a.im + sumIm };
    b = { midRe + difIm, midIm - difRe };
    c = { midRe - difIm, midIm + difRe };
}

// out[m] = sum over k < 18 of in[k] * cos(pi / 18 * (m + 1/2) * (k + 1/2))
template <class V> static void Dct4Of18(const V* in, V* out)
{
    const HybridTables& t = HybridTables::Get();
    Complex<V> z[9];
    for (int n = 0; n < 9; n++)
        z[n] = Complex<V> { in[2 * n], in[17 - 2 * n] } * t.before[n];
    for (int b = 0; b < 3; b++)
        Dft3(z[b], z[3 + b], z[6 + b]);
    for (int b = 1; b < 3; b++) {
        for (int c = 1; c < 3; c++)
            z[3 * c + b] = z[3 * c + b] * t.ninth[b * c];
    }
    for (int c = 0; c < 3; c++)
        Dft3(z[3 * c], z[3 * c + 1], z[3 * c + 2]);
    for (int c = 0; c < 3; c++) {
        for (int d = 0; d < 3; d++) {
            const int k = c + 3 * d;
            const Complex<V> turned = z[3 * c + d] * t.after[k];
            out[2 * k] = turned.re;
            out[17 - 2 * k] = -turned.im;
        }
    }
}

template <class V> static void LongBlock(const V* lines, const float* window, V* out)
{
    V y[18];
    Dct4Of18(lines, y);
    for (int i = 0; i < 9; i++) {
        out[i] = y[i + 9] * window[i];
        out[i + 9] = -y[17 - i] * window[i + 9];
        out[i + 18] = -y[8 - i] * window[i + 18];
        out[i + 27] = -y[i] * window[i + 27];
    }
}

template <class V> static void ShortBlocks(const V* lines, const float* window, V* out)
{
    const HybridTables& t = HybridTables::Get();
    for (int i = 0; i < 36; i++)
        out[i] = V {};
    for (int w = 0; w < 3; w++) {
        V y[6];
        for (int m = 0; m < 6; m++) {
            y[m] = lines[w] * t.short6[m][0];
            for (int k = 1; k < 6; k++)
                y[m] += lines[3 * k + w] * t.short6[m][k];
        }
        V* const at = out + 6 + 6 * w;
        for (int i = 0; i < 3; i++) {
            at[i] += y[i + 3] * window[i];
            at[i + 3] -= y[5 - i] * window[i + 3];
            at[i + 6] -= y[2 - i] * window[i + 6];
            at[i + 9] -= y[i] * window[i + 9];
        }
    }
}

template <class V>
void Mp3Synthesis::SplitSubbands(int subband, int blockType, const float* lines, float (*slots)[kSubbands])
{
    V in[18], out[36], sign;
    for (int k = 0; k < 18; k++)
        LoadLine(lines + subband * 18, k, in[k]);
    const float* const window = HybridTables::Get().windows[blockType];
    if (blockType == kShortBlocks)
        ShortBlocks(in, window, out);
    else
        LongBlock(in, window, out);
    OddSubbandSign(subband, sign);
    for (int i = 0; i < kSlots; i++) {
        const V sum = out[i] + Load<V>(m_overlap[i] + subband);
        Store<V>(slots[i] + subband, i & 1 ? sum * sign : sum);
        Store<V>(m_overlap[i] + subband, out[i + kSlots]);
    }
}

// The filters of neighbouring subbands overlap; this takes out what the encoder's
// bank let through at each border.
static void ReduceAlias(float* lines, int borders)
{
    const HybridTables& t = HybridTables::Get();
    for (int border = 1; border <= borders; border++) {
        float* const middle = lines + border * 18;
        for (int i = 0; i < 8; i++) {
            const float up = middle[-1 - i];
            const float down = middle[i];
            middle[-1 - i] = up * t.aliasKeep[i] - down * t.aliasCross[i];
            middle[i] = down * t.aliasKeep[i] + up * t.aliasCross[i];
        }
    }
}

// --- The second bank: 32 subbands of a slot to 32 samples

static void LoadSlots(const float (*slots)[32], float* in)
{
    memcpy(in, slots[0], sizeof(slots[0]));
}

static void LoadSlots(const float (*slots)[32], Float4* in)
{
    for (int k = 0; k < 32; k += 4) {
        for (int i = 0; i < 4; i++)
            in[k + i] = Load4(slots[i] + k);
        Transpose4(in[k], in[k + 1], in[k + 2], in[k + 3]);
    }
}

static void StoreSlots(const float* values, float (*history)[64])
{
    memcpy(history[0], values, sizeof(history[0]));
}

static void StoreSlots(const Float4* values, float (*history)[64])
{
    for (int k = 0; k < 64; k += 4) {
        Float4 v[4] = { values[k], values[k + 1], values[k + 2], values[k + 3] };
        Transpose4(v[0], v[1], v[2], v[3]);
        for (int i = 0; i < 4; i++)
            Store4(history[i] + k, v[i]);
    }
}

template <class V> void Mp3Synthesis::AddSlots(const float (*slots)[kSubbands], int slot)
{
    V in[32], cosines[32], values[64];
    LoadSlots(slots + slot, in);
    Dct2<32>(in, cosines);
    // The 64 values that the window wants are those 32, mirrored.
    for (int i = 0; i < 16; i++) {
        values[i] = cosines[16 + i];
        values[48 + i] = -cosines[i];
    }
    values[16] = V {};
    for (int i = 17; i < 48; i++)
        values[i] = -cosines[48 - i];
    StoreSlots(values, m_history + kMemory + slot);
}

static const float* SynthesisWindow()
{
    struct Window {
        alignas(16) float values[512];
        Window()
        {
            for (int i = 0; i <= 256; i++) {
                const float value = kMp3Window[i] / 65536;
                values[i] = value;
                if (i > 0)
                    values[512 - i] = i % 64 ? -value : value;
            }
        }
    };
    static const Window window;
    return window.values;
}

template <class V> void Mp3Synthesis::Filter(int slot, float* samples) const
{
    const float* const window = SynthesisWindow();
    const float(*const newest)[64] = m_history + kMemory + slot;
    for (int j = 0; j < kSubbands; j += kLanes<V>) {
        V even {}, odd {};
        for (int i = 0; i < 16; i += 2) {
            even += Load<V>(window + 32 * i + j) * Load<V>(newest[-i] + j);
            odd += Load<V>(window + 32 * i + 32 + j) * Load<V>(newest[-i - 1] + 32 + j);
        }
        Store<V>(samples + j, even + odd);
    }
}

template <class V>
void Mp3Synthesis::RunAs(const Mp3Header& header, const Mp3Granule& granule, Mp3Spectrum& spectrum, float* samples)
{
    // Mixed blocks keep the lowest subbands long.
    const int longSubbands = !granule.mixed ? 0 : header.SampleRate() == 8000 ? 4 : 2;
    const int usedSubbands = (spectrum.used + 17) / 18;
    const int borders
        = granule.blockType == kShortBlocks ? std::max(longSubbands - 1, 0) : std::min(usedSubbands, kSubbands - 1);
    ReduceAlias(spectrum.lines, borders);

    alignas(16) float slots[kPaddedSlots][kSubbands] = {};
    for (int subband = 0; subband < kSubbands;) {
        const int blockType = subband < longSubbands ? int(kNormalBlock) : granule.blockType;
        if (subband % kLanes<V> || (subband < longSubbands && subband + kLanes < V >> longSubbands)) {
            SplitSubbands<float>(subband, blockType, spectrum.lines, slots);
            subband++;
        } else {
            SplitSubbands<V>(subband, blockType, spectrum.lines, slots);
            subband += kLanes<V>;
        }
    }

    for (int slot = 0; slot < kSlots; slot += kLanes<V>)
        AddSlots<V>(slots, slot);
    for (int slot = 0; slot < kSlots; slot++)
        Filter<V>(slot, samples + slot * kSubbands);
    memmove(m_history, m_history + kSlots, kMemory * sizeof(m_history[0]));
}

void Mp3Synthesis::Run(const Mp3Header& header, const Mp3Granule& granule, Mp3Spectrum& spectrum, float* samples)
{
    RunAs<Float4>(header, granule, spectrum, samples);
}

void Mp3Synthesis::RunPlain(const Mp3Header& header, const Mp3Granule& granule, Mp3Spectrum& spectrum, float* samples)
{
    RunAs<float>(header, granule, spectrum, samples);
}

// --- Samples

static __m128i ToIntegers(const float* samples)
{
    const __m128 clipped = _mm_min_ps(_mm_max_ps(_mm_loadu_ps(samples), _mm_set1_ps(-32768)), _mm_set1_ps(32767));
    return _mm_cvtps_epi32(clipped);
}

void WriteMp3Samples(const float* left, const float* right, int count, int16_t* out)
{
    for (int i = 0; i < count; i += 8) {
        const __m128i l = _mm_packs_epi32(ToIntegers(left + i), ToIntegers(left + i + 4));
        if (!right) {
            _mm_storeu_si128(reinterpret_cast<__m128i*>(out + i), l);
            continue;
        }
        const __m128i r = _mm_packs_epi32(ToIntegers(right + i), ToIntegers(right + i + 4));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out + 2 * i), _mm_unpacklo_epi16(l, r));
        _mm_storeu_si128(reinterpret_cast<__m128i*>(out + 2 * i + 8), _mm_unpackhi_epi16(l, r));
    }
}
