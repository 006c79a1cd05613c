/*
 * Computes the cosine transform of N real values through a complex transform of N / 2. Dct4Plain
 * does so one float at a time. Dct4 runs four transforms of N / 8 side by side in the lanes of
 * Float4, and JoinLanes makes one spectrum of them. Both use the factors of Dct4Turns, and both
 * read the whole input into local buffers before they write a result, which is why out may be in.
 */
#include "codecs/transform/Dct4.h"

#include "codecs/transform/ComplexFft.h"
#include "codecs/transform/Float4.h"

// Even values forward and odd ones backward make one complex signal of half the
// size; a turn before and one after its transform give the cosine transform.
template <int N> struct Dct4Turns {
    static constexpr int kHalf = N / 2;
    alignas(16) float beforeRe[kHalf];
    alignas(16) float beforeIm[kHalf];
    alignas(16) float afterRe[kHalf];
    alignas(16) float afterIm[kHalf];

    Dct4Turns()
    {
        // The angle for input 2n and output 2k is pi / N * (2n + 1/2)(2k + 1/2), and the product
        // is 4nk + (n + 1/4) + k. The complex transform of size N / 2 supplies 4nk, the turn
        // before it n + 1/4, and the turn after it k.
        for (int n = 0; n < kHalf; n++) {
            beforeRe[n] = float(std::cos(std::numbers::pi * (4 * n + 1) / (4 * N)));
            beforeIm[n] = float(-std::sin(std::numbers::pi * (4 * n + 1) / (4 * N)));
            afterRe[n] = float(std::cos(std::numbers::pi * n / N));
            afterIm[n] = float(-std::sin(std::numbers::pi * n / N));
        }
    }

    static const Dct4Turns& Get()
    {
        static const Dct4Turns turns;
        return turns;
    }
};

template <int N> void Dct4Plain(const float* in, float* out)
{
    constexpr int kHalf = N / 2;
    const Dct4Turns<N>& turns = Dct4Turns<N>::Get();
    float buffer[4][kHalf];
    for (int n = 0; n < kHalf; n++) {
        const float re = in[2 * n];
        // For N = 32 this pairs in[0] with in[31], in[2] with in[29], and at last in[30] with
        // in[1].
        const float im = in[N - 1 - 2 * n];
        buffer[0][n] = re * turns.beforeRe[n] - im * turns.beforeIm[n];
        buffer[1][n] = re * turns.beforeIm[n] + im * turns.beforeRe[n];
    }
    // The result may lie in either pair of buffers, so it must be read through spectrum. For N =
    // 32 the two steps of four end in the first pair; for N = 64 a step of two follows and ends in
    // the second.
    const ComplexArray<float> spectrum = ComplexFft<kHalf, float>({ buffer[0], buffer[1] }, { buffer[2], buffer[3] });
    for (int k = 0; k < kHalf; k++) {
        const float re = spectrum.re[k];
        const float im = spectrum.im[k];
        out[2 * k] = re * turns.afterRe[k] - im * turns.afterIm[k];
        out[N - 1 - 2 * k] = -(re * turns.afterIm[k] + im * turns.afterRe[k]);
    }
}

// Four transforms of a quarter of the size, one in each lane: lane l takes the
// values l, l + 4, l + 8... and a last step across the lanes joins them.
template <int N> static void JoinLanes(ComplexArray<Float4> lanes, float* outRe, float* outIm)
{
    constexpr int kQuarter = N / 4;
    const FftTwiddles<N>& w = FftTwiddles<N>::Get();
    // exp(-2 pi i l k / N) for lanes 1 to 3, in runs of k
    struct LaneTwiddles {
        alignas(16) float re[3][kQuarter];
        alignas(16) float im[3][kQuarter];
        explicit LaneTwiddles(const FftTwiddles<N>& w)
        {
            for (int l = 0; l < 3; l++) {
                for (int k = 0; k < kQuarter; k++) {
                    // The factors for a lane lie l + 1 apart in the shared table. Copied into
                    // runs, four of them can be loaded at once. The index stays below 3N / 4, so
                    // it needs no wrapping.
                    re[l][k] = w.re[(l + 1) * k];
                    im[l][k] = w.im[(l + 1) * k];
                }
            }
        }
    };
    static const LaneTwiddles turn(w);

    // Four k at a time, so kQuarter must be a multiple of 4. Dct4<32> just meets this with
    // JoinLanes<16>; a Dct4 of 16 would not.
    for (int k = 0; k < kQuarter; k += 4) {
        Float4 re[4], im[4];
        for (int l = 0; l < 4; l++) {
            re[l] = lanes.re[k + l];
            im[l] = lanes.im[k + l];
        }
        // Until here a vector holds one result of all four transforms; afterwards re[l] and im[l]
        // hold four successive results of transform l. Transform 0 needs no turn, as its factor is
        // 1.
        Transpose4(re[0], re[1], re[2], re[3]);
        Transpose4(im[0], im[1], im[2], im[3]);
        for (int l = 1; l < 4; l++) {
            const Float4 wre = Load4(turn.re[l - 1] + k), wim = Load4(turn.im[l - 1] + k);
            const Float4 turned = re[l] * wre - im[l] * wim;
            im[l] = re[l] * wim + im[l] * wre;
            re[l] = turned;
        }
        // A step of four across the transforms. Multiplying by -i swaps the parts and changes one
        // sign, hence dif13im in the real results and dif13re in the imaginary ones.
        const Float4 sum02re = re[0] + re[2], sum02im = im[0] + im[2];
        const Float4 dif02re = re[0] - re[2], dif02im = im[0] - im[2];
        const Float4 sum13re = re[1] + re[3], sum13im = im[1] + im[3];
        const Float4 dif13re = re[1] - re[3], dif13im = im[1] - im[3];
        Store4(outRe + k, sum02re + sum13re);
        Store4(outIm + k, sum02im + sum13im);
        Store4(outRe + k + kQuarter, dif02re + dif13im);
        Store4(outIm + k + kQuarter, dif02im - dif13re);
        Store4(outRe + k + 2 * kQuarter, sum02re - sum13re);
        Store4(outIm + k + 2 * kQuarter, sum02im - sum13im);
        Store4(outRe + k + 3 * kQuarter, dif02re - dif13im);
        Store4(outIm + k + 3 * kQuarter, dif02im + dif13re);
    }
}

template <int N> void Dct4(const float* in, float* out)
{
    constexpr int kHalf = N / 2;
    constexpr int kLane = kHalf / 4;
    const Dct4Turns<N>& turns = Dct4Turns<N>::Get();
    Float4 buffer[4][kLane];
    for (int i = 0; i < kLane; i++) {
        const float* const up = in + 8 * i;
        const float* const down = in + N - 8 - 8 * i;
        // The same pairs as in Dct4Plain. For N = 32 and i = 0, re takes inputs 0, 2, 4, 6 and im
        // takes 31, 29, 27, 25. Lane l thus gets pairs l, l + 4 and so on, as JoinLanes expects.
        const Float4 re = Pick4<0, 2, 4, 6>(Load4(up), Load4(up + 4));
        const Float4 im = Pick4<7, 5, 3, 1>(Load4(down), Load4(down + 4));
        const Float4 wre = Load4(turns.beforeRe + 4 * i), wim = Load4(turns.beforeIm + 4 * i);
        buffer[0][i] = re * wre - im * wim;
        buffer[1][i] = re * wim + im * wre;
    }
    const ComplexArray<Float4> lanes = ComplexFft<kLane, Float4>({ buffer[0], buffer[1] }, { buffer[2], buffer[3] });

    alignas(16) float re[kHalf];
    alignas(16) float im[kHalf];
    JoinLanes<kHalf>(lanes, re, im);
    for (int k = 0; k < kHalf; k += 4) {
        const Float4 a = Load4(re + k), b = Load4(im + k);
        const Float4 wre = Load4(turns.afterRe + k), wim = Load4(turns.afterIm + k);
        Store4(re + k, a * wre - b * wim);
        Store4(im + k, -(a * wim + b * wre));
    }
    for (int k = 0; k < kHalf; k += 4) {
        const Float4 even = Load4(re + k);
        // im[k] belongs at out[N - 1 - 2k], so the odd places are filled from its end. For N = 32
        // the output begins re[0], im[15], re[1], im[14].
        const Float4 odd = Reverse4(Load4(im + kHalf - 4 - k));
        Store4(out + 2 * k, Pick4<0, 4, 1, 5>(even, odd));
        Store4(out + 2 * k + 4, Pick4<2, 6, 3, 7>(even, odd));
    }
}

// The header only declares the templates, so a size that isn't listed here fails to link.
template void Dct4<32>(const float*, float*);
template void Dct4<64>(const float*, float*);
template void Dct4<128>(const float*, float*);
template void Dct4<1024>(const float*, float*);
template void Dct4Plain<32>(const float*, float*);
template void Dct4Plain<64>(const float*, float*);
template void Dct4Plain<128>(const float*, float*);
template void Dct4Plain<1024>(const float*, float*);
