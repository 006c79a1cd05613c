/*
 * Takes samples apart into bands slot by slot and puts bands together into samples again. The
 * analysis windows and folds the latest 320 samples, then transforms them; the synthesis spreads
 * each slot over 128 values with cosine transforms and overlaps the last ten rows under the
 * window. Both keep the tail of a frame at the front of their buffer for the next one, so each
 * object serves one channel, frame after frame.
 */
#include "codecs/sbr/QmfBanks.h"

#include "codecs/sbr/SbrTables.h"
#include "codecs/transform/ComplexFft.h"
#include "codecs/transform/Dct2.h"
#include "codecs/transform/Dct4.h"
#include "codecs/transform/Float4.h"

#include <cstring>

namespace {
struct QmfTables {
    alignas(16) float window[640];
    float odd[2][64];         // exp(-i pi n / 64): makes the transform one of odd frequencies
    float analysis[2][2][32]; // the turn behind it, complex and real form

    QmfTables()
    {
        using std::numbers::pi;
        for (int i = 0; i < 640; i++)
            window[i] = i <= 320 ? kSbrWindow[i] : kSbrWindow[640 - i];
        // Mirroring alone would give these two the values of 256 and 128, but they need the
        // opposite sign.
        window[384] = -window[384];
        window[512] = -window[512];
        for (int n = 0; n < 64; n++) {
            odd[0][n] = float(std::cos(pi * n / 64));
            odd[1][n] = float(-std::sin(pi * n / 64));
        }
        for (int form = 0; form < 2; form++) {
            for (int k = 0; k < 32; k++) {
                const double angle = -pi * (k + 0.5) * (form ? 96 : 0.5) / 64;
                analysis[form][0][k] = float(2 * std::cos(angle));
                analysis[form][1][k] = float(2 * std::sin(angle));
            }
        }
    }

    static const QmfTables& Get()
    {
        static const QmfTables tables;
        return tables;
    }
};
} // namespace

void QmfAnalysis::Run(const float* samples, bool isReal, QmfSlot* slots)
{
    const QmfTables& t = QmfTables::Get();
    memcpy(m_samples + kMemory, samples, 32 * kQmfSlots * sizeof(float));
    for (int slot = 0; slot < kQmfSlots; slot++) {
        // The sum reaches 319 samples back from here, which for the first slot is exactly the
        // start of m_samples. Only every second window value is used, as the core has half the
        // rate.
        const float* const newest = m_samples + kMemory + 32 * slot + 31;
        float buffer[4][64];
        for (int n = 0; n < 64; n++) {
            float sum = 0;
            for (int i = n; i < 320; i += 64)
                sum += newest[-i] * t.window[2 * i];
            buffer[0][n] = sum * t.odd[0][n];
            buffer[1][n] = sum * t.odd[1][n];
        }
        const ComplexArray<float> spectrum = ComplexFft<64, float>({ buffer[0], buffer[1] }, { buffer[2], buffer[3] });
        const float* const turnRe = t.analysis[isReal][0];
        const float* const turnIm = t.analysis[isReal][1];
        for (int k = 0; k < 32; k++) {
            const float re = spectrum.re[k];
            const float im = -spectrum.im[k];
            slots[slot].re[k] = re * turnRe[k] - im * turnIm[k];
            slots[slot].im[k] = isReal ? 0 : re * turnIm[k] + im * turnRe[k];
        }
    }
    memmove(m_samples, m_samples + 32 * kQmfSlots, kMemory * sizeof(float));
}

static void ModulateReal(const QmfSlot& slot, float* out)
{
    float cosines[65];
    Dct2<64>(slot.re, cosines);
    // The cosine of index 64 is 0 for every band. The slot in the array lets n = 96 be read like
    // its neighbours; beyond it the values run back with the sign turned, so n = 97 takes
    // -cosines[63].
    cosines[64] = 0;
    for (int n = 0; n < 32; n++)
        out[n] = cosines[32 - n] / 32;
    for (int n = 32; n <= 96; n++)
        out[n] = cosines[n - 32] / 32;
    for (int n = 97; n < 128; n++)
        out[n] = -cosines[160 - n] / 32;
}

// The sines come from the cosines of the bands in reverse order.
static void ModulateComplex(const QmfSlot& slot, float* out)
{
    float cosines[64], reversed[64], sines[64];
    Dct4<64>(slot.re, cosines);
    for (int k = 0; k < 64; k++)
        reversed[k] = slot.im[63 - k];
    Dct4<64>(reversed, sines);
    for (int n = 0; n < 64; n++) {
        // Reversing the bands turns the sine into a cosine whose sign alternates with n, which is
        // undone here. The sine part is even and the cosine part odd about the middle, so 64
        // values of each fill all 128.
        const float sine = n & 1 ? -sines[n] : sines[n];
        out[n] = (sine - cosines[n]) / 64;
        out[127 - n] = (sine + cosines[n]) / 64;
    }
}

void QmfSynthesis::Run(const QmfSlot* slots, bool isReal, float* samples)
{
    const float* const window = QmfTables::Get().window;
    for (int slot = 0; slot < kQmfSlots; slot++) {
        float(*const newest)[128] = m_history + kMemory + slot;
        if (isReal)
            ModulateReal(slots[slot], *newest);
        else
            ModulateComplex(slots[slot], *newest);
        for (int j = 0; j < 64; j += 4) {
            Float4 sum {};
            for (int m = 0; m < 5; m++) {
                // Even rows back give their first half and odd rows their second. The oldest is
                // newest[-9], hence the nine rows of memory.
                sum += Load4(newest[-2 * m] + j) * Load4(window + 128 * m + j);
                sum += Load4(newest[-2 * m - 1] + 64 + j) * Load4(window + 128 * m + 64 + j);
            }
            Store4(samples + 64 * slot + j, sum);
        }
    }
    memmove(m_history, m_history + kQmfSlots, kMemory * sizeof(m_history[0]));
}
