/*
 * Holds the plain C++ form of the H.263 block operations and chooses between it and the SSE2 form.
 * Callers reach the functions through a table of pointers from GetBlockKernels. The transforms
 * work in two passes of eight 1-D transforms with a 16-bit block between them, and the other
 * functions work directly on pixels. Both tables must give equal results, so a change to rounding,
 * limits or order of steps here has to be made in the SSE2 form too.
 */
#include "codecs/h263/BlockKernels.h"
#include "runtime/CpuInfo.h"

#include <algorithm>
#include <cstdlib>

using namespace H263Transform;

const H263BlockKernels& GetBlockKernels()
{
    return HasSSE2() ? kSse2BlockKernels : kPlainBlockKernels;
}

// Halves go up, for negative values too: with a shift of 1, 5 gives 3 and -5 gives -2. The shift
// must be at least 1.
static int Rounded(int value, int shift)
{
    return (value + (1 << (shift - 1))) >> shift;
}

static int16_t Saturated(int value)
{
    return int16_t(std::clamp(value, -32768, 32767));
}

// Eight coefficients, step apart, to eight values.
static void Inverse8(const int16_t* in, int16_t* out, int step, int shift)
{
    const auto x = [&](int i) { return int(in[i * step]); };
    // 8192 is 1 with 13 bits of fraction, the scale of the other factors.
    const int sum = (x(0) + x(4)) * 8192;
    const int difference = (x(0) - x(4)) * 8192;
    const int outer = x(2) * k2to2 + x(6) * k6to2;
    const int inner = x(2) * k6to2 + x(6) * k6to6;
    const int even[4] = { sum + outer, difference + inner, difference - inner, sum - outer };
    // Row i holds the factors for output i. The factor between coefficients 5 and 7 equals k3to1,
    // which therefore stands in the last two rows.
    const int odd[4] = {
        x(1) * k1to1 + x(3) * k3to1 + x(5) * k5to1 + x(7) * k7to1,
        x(1) * k3to1 + x(3) * k3to3 + x(5) * k5to3 + x(7) * k7to3,
        x(1) * k5to1 + x(3) * k5to3 + x(5) * k5to5 + x(7) * k3to1,
        x(1) * k7to1 + x(3) * k7to3 + x(5) * k3to1 + x(7) * k7to7,
    };
    // Outputs i and 7 - i share their even part and differ only in the sign of the odd part, so
    // four rounds give eight values.
    for (int i = 0; i < 4; i++) {
        out[i * step] = Saturated(Rounded(even[i] + odd[i], shift));
        out[(7 - i) * step] = Saturated(Rounded(even[i] - odd[i], shift));
    }
}

static void Inverse(const int16_t* coefficients, int16_t* values)
{
    int16_t columns[64]; // with two bits of fraction
    // A shift of 11 instead of 13 leaves the two bits of fraction. The second pass removes them,
    // the 13 bits and a factor of 8 from both passes: 13 + 2 + 3 = 18. A lone first coefficient of
    // 8 becomes 32 and then 1 in all 64 values.
    for (int i = 0; i < 8; i++)
        Inverse8(coefficients + i, columns + i, 8, 11);
    for (int i = 0; i < 64; i += 8)
        Inverse8(columns + i, values + i, 1, 18);
}

static void Forward8(const int16_t* in, int16_t* out, int step, int shift)
{
    int sum[4];
    int difference[4];
    // Folding the input in the middle splits the work: even coefficients need only the sums, odd
    // ones only the differences.
    for (int i = 0; i < 4; i++) {
        sum[i] = in[i * step] + in[(7 - i) * step];
        difference[i] = in[i * step] - in[(7 - i) * step];
    }
    const int outer = sum[0] - sum[3];
    const int inner = sum[1] - sum[2];
    const auto set = [&](int i, int value) { out[i * step] = int16_t(Rounded(value, shift)); };
    set(0, (sum[0] + sum[3] + sum[1] + sum[2]) * 8192);
    set(4, (sum[0] + sum[3] - sum[1] - sum[2]) * 8192);
    set(2, outer * k2to2 + inner * k6to2);
    set(6, outer * k6to2 + inner * k6to6);
    const auto& [d0, d1, d2, d3] = difference;
    set(1, d0 * k1to1 + d1 * k3to1 + d2 * k5to1 + d3 * k7to1);
    set(3, d0 * k3to1 + d1 * k3to3 + d2 * k5to3 + d3 * k7to3);
    set(5, d0 * k5to1 + d1 * k5to3 + d2 * k5to5 + d3 * k3to1);
    set(7, d0 * k7to1 + d1 * k7to3 + d2 * k3to1 + d3 * k7to7);
}

static void Forward(const int16_t* values, int16_t* coefficients)
{
    // As in the inverse, two extra bits are kept between the passes. A block of ones gives 32 at
    // the start of each row and then a first coefficient of 8.
    int16_t rows[64];
    for (int i = 0; i < 64; i += 8)
        Forward8(values + i, rows + i, 1, 11);
    for (int i = 0; i < 8; i++)
        Forward8(rows + i, coefficients + i, 8, 18);
}

static uint8_t ToPixel(int value)
{
    return uint8_t(std::clamp(value, 0, 255));
}

static void Put(const int16_t* values, uint8_t* target, ptrdiff_t pitch)
{
    for (int y = 0; y < 8; y++, target += pitch) {
        for (int x = 0; x < 8; x++)
            target[x] = ToPixel(*values++);
    }
}

static void Add(const int16_t* values, uint8_t* target, ptrdiff_t pitch)
{
    // The sum is limited only after the prediction is added, so negative values can darken a
    // pixel.
    for (int y = 0; y < 8; y++, target += pitch) {
        for (int x = 0; x < 8; x++)
            target[x] = ToPixel(target[x] + *values++);
    }
}

static void Subtract(
    const uint8_t* pixels, ptrdiff_t pixelPitch, const uint8_t* prediction, ptrdiff_t predictionPitch, int16_t* values)
{
    for (int y = 0; y < 8; y++, pixels += pixelPitch, prediction += predictionPitch) {
        for (int x = 0; x < 8; x++)
            *values++ = int16_t(pixels[x] - prediction[x]);
    }
}

static void Predict(const uint8_t* source, ptrdiff_t sourcePitch, uint8_t* target, ptrdiff_t targetPitch, int size,
    bool halfX, bool halfY)
{
    for (int y = 0; y < size; y++, source += sourcePitch, target += targetPitch) {
        // With halfY one more row is read than size, and with halfX one more column, so the source
        // must reach that far.
        const uint8_t* below = source + sourcePitch;
        for (int x = 0; x < size; x++) {
            // Means round up at a half: 10 and 13 give 12.
            if (halfX && halfY)
                target[x] = uint8_t((source[x] + source[x + 1] + below[x] + below[x + 1] + 2) >> 2);
            else if (halfX)
                target[x] = uint8_t((source[x] + source[x + 1] + 1) >> 1);
            else if (halfY)
                target[x] = uint8_t((source[x] + below[x] + 1) >> 1);
            else
                target[x] = source[x];
        }
    }
}

static void SmoothEdge(uint8_t* pixel, ptrdiff_t across, ptrdiff_t along, int strength)
{
    for (int i = 0; i < 8; i++, pixel += along) {
        // These refer to the picture itself, so the corrections must all be worked out before the
        // first one is written.
        uint8_t& a = pixel[-2 * across];
        uint8_t& b = pixel[-across];
        uint8_t& c = pixel[0];
        uint8_t& d = pixel[across];
        // The step between b and c, faded out where it is too large for an artefact.
        const int step = (a - 4 * b + 4 * c - d) / 8;
        const int size = std::abs(step);
        // The correction grows with the step up to strength and falls back to 0 at twice that:
        // with strength 8, a step of 12 counts as 4 and one of 16 as 0.
        const int faded = std::max(0, size - std::max(0, 2 * (size - strength)));
        const int inner = step < 0 ? -faded : faded;
        // The outer pixels move by half of the inner correction at most. With strength 8, the
        // pixels 100, 100, 108, 108 have a step of 3 and become 101, 103, 105, 107.
        const int outer = std::clamp((a - d) / 4, -faded / 2, faded / 2);
        b = ToPixel(b + inner);
        c = ToPixel(c - inner);
        // No limit is needed here: a and d move towards each other by at most a quarter of their
        // distance.
        a = uint8_t(a - outer);
        d = uint8_t(d + outer);
    }
}

static int Difference16(const uint8_t* a, ptrdiff_t pitchA, const uint8_t* b, ptrdiff_t pitchB)
{
    int sum = 0;
    for (int y = 0; y < 16; y++, a += pitchA, b += pitchB) {
        for (int x = 0; x < 16; x++)
            sum += std::abs(a[x] - b[x]);
    }
    return sum;
}

static int Difference8(const uint8_t* a, ptrdiff_t pitchA, const uint8_t* b, ptrdiff_t pitchB)
{
    int sum = 0;
    // Each round takes two rows. Differences of 200 and 100 in one column count as 255, so the
    // result is at most 32 * 255 = 8160.
    for (int y = 0; y < 8; y += 2, a += 2 * pitchA, b += 2 * pitchB) {
        for (int x = 0; x < 8; x++)
            sum += std::min(255, std::abs(a[x] - b[x]) + std::abs(a[x + pitchA] - b[x + pitchB]));
    }
    return sum;
}

static int Deviation8(const uint8_t* pixels, ptrdiff_t pitch)
{
    int sum = 0;
    for (int i = 0; i < 64; i++)
        sum += pixels[i / 8 * pitch + i % 8];
    // The mean is rounded to a whole number: 32 pixels of 10 and 32 of 20 have the mean 15 and the
    // deviation 320.
    const int mean = (sum + 32) >> 6;
    int deviation = 0;
    for (int i = 0; i < 64; i++)
        deviation += std::abs(pixels[i / 8 * pitch + i % 8] - mean);
    return deviation;
}

// The order must be that of the fields in H263BlockKernels. Inverse stands in twice, since the
// full transform also handles blocks that are 0 outside the corner.
const H263BlockKernels kPlainBlockKernels
    = { Inverse, Inverse, Forward, Put, Add, Subtract, Predict, SmoothEdge, Difference16, Difference8, Deviation8 };
