/*
 * Sends each pixel's channels through a matrix of four rows with five columns, the last an offset,
 * and writes premultiplied results. Prepare picks one of three ways: plain scaling where only
 * alpha changes, 16-bit arithmetic where the sums fit, and floating point for the rest; it has to
 * run after the matrix is set and before rows are converted. Apply clips the rectangles, copies
 * each row in parts and hands them to ConvertRow, which follows that choice.
 */
#include "raster/filters/FilterPixels.h"
#include "raster/filters/MatrixFilters.h"
#include "raster/pixels/ArgbSpans.h"

#include "raster/BitmapSurface.h"
#include "raster/RasterPlayer.h"

#include <algorithm>
#include <cmath>
#include <emmintrin.h>

static constexpr uint32_t kOpaque = 0xff000000;

BitmapFilter* ColorMatrixFilter::Clone() const
{
    return new (kMayFail) ColorMatrixFilter(*this);
}

bool ColorMatrixFilter::Equals(const BitmapFilter& other) const
{
    // The type is compared first, as the cast relies on it. Values compare as floats, so a matrix
    // holding something that is not a number differs even from its own copy.
    return other.GetType() == GetType()
        && std::equal(matrix[0], matrix[0] + 20, static_cast<const ColorMatrixFilter&>(other).matrix[0]);
}

void ColorMatrixFilter::Prepare()
{
    constexpr float kUnit = 2048; // of a weight; channels have seven bits behind the point
    constexpr float kLimit = 32000;

    // Plain means the identity but for an alpha weight from 0 to 1.
    bool isPlain = matrix[3][3] >= 0 && matrix[3][3] <= 1;
    for (int row = 0; row < 4; row++) {
        for (int column = 0; column < 5; column++)
            isPlain = isPlain && (matrix[row][column] == (row == column ? 1 : 0) || (row == 3 && column == 3));
    }
    // Stands if a row below fails the limit and returns early. A plain matrix passes the limit, so
    // its weights are filled in too, and ConvertRow needs them for opaque output.
    m_form = isPlain ? kAlphaOnly : kFloat;
    for (int row = 0; row < 4; row++) {
        // Offsets count in quarters, as the sums do: a channel of 200 is 25600 with seven more
        // bits, and with weight 1 gives 25600 * 2048 >> 16 = 800, or 200 * 4.
        float above = std::max(matrix[row][4], 0.0f) * 4;
        float below = std::min(matrix[row][4], 0.0f) * 4;
        for (int column = 0; column < 4; column++) {
            above += std::max(matrix[row][column], 0.0f) * kUnit;
            below += std::min(matrix[row][column], 0.0f) * kUnit;
        }
        if (!(above <= kLimit && below >= -kLimit) || std::isnan(matrix[row][4])) // sums must fit into 16 bits
            return;
        // Rows come as red, green, blue, alpha, while the lanes follow the bytes of a pixel from
        // blue upwards, so rows 0 and 2 change places.
        const int output = row == 3 ? 3 : 2 - row;
        for (int column = 0; column < 4; column++) {
            if (std::isnan(matrix[row][column]))
                return;
            m_weights[column][output] = int16_t(std::nearbyint(matrix[row][column] * kUnit));
        }
        // The 2 is half a unit in quarters and makes the later shift by 2 round to nearest.
        m_offsets[output] = int16_t(std::nearbyint(matrix[row][4] * 4) + 2);
    }
    // Reached only when all rows fit, so this form never meets half-filled weights.
    if (!isPlain)
        m_form = kFixed;
}

// ---- With fractions

static uint32_t ToByte(double value)
{
    return value > 0 ? uint32_t(std::nearbyint(std::min(value, 255.0))) : 0; // also for what is no number
}

uint32_t ColorMatrixFilter::ConvertExactly(uint32_t straight, bool isOpaque) const
{
    uint32_t out = 0;
    // Alpha goes first and is shifted up to the top byte by the three colours after it.
    for (int row : { 3, 0, 1, 2 }) {
        const float* m = matrix[row];
        const double sum = double(m[0]) * (straight >> 16 & 255) + double(m[1]) * (straight >> 8 & 255)
            + double(m[2]) * (straight & 255) + double(m[3]) * (straight >> 24) + double(m[4]);
        out = out << 8 | ToByte(sum);
    }
    // Opaque output keeps the colours unscaled. Otherwise they are multiplied by the new alpha,
    // which sits in the top byte of out.
    return isOpaque ? out | kOpaque : PremultiplyPixel(out | kOpaque, out >> 24);
}

// ---- In 16 bits

void ColorMatrixFilter::ConvertFixedPlain(const uint32_t* in, uint32_t* out, int count, bool isOpaque) const
{
    // A pixel of 0 has no colour to recover, so its result, which offsets can make visible, is
    // computed once.
    const uint32_t fromNothing = ConvertExactly(0, isOpaque);
    for (int i = 0; i < count; i++) {
        const uint32_t pixel = in[i];
        if (pixel == 0) {
            out[i] = fromNothing;
            continue;
        }
        const int alpha = int(pixel >> 24);
        const int channels[] = { int(pixel >> 16 & 255), int(pixel >> 8 & 255), int(pixel & 255), alpha };
        int sums[4] = { m_offsets[0], m_offsets[1], m_offsets[2], m_offsets[3] };
        for (int c = 0; c < 4; c++) {
            const int factor = c == 3 ? 256 : int(UnpremultiplyTable[size_t(alpha)]);
            // Brings a channel to seven fraction bits, with colours divided by alpha through the
            // table. A colour above its alpha is cut to it, which keeps the product in range.
            const int value = alpha == 255 ? channels[c] << 7 : (std::min(channels[c], alpha) * factor + 127) >> 1;
            // Each product is shifted by itself, before adding, as the vector multiplication does;
            // shifting the total would round differently from ConvertFixed.
            for (int o = 0; o < 4; o++)
                sums[o] += value * m_weights[c][o] >> 16;
        }
        for (int& sum : sums)
            sum = std::clamp(sum >> 2, 0, 255);
        const int newAlpha = isOpaque ? 255 : sums[3];
        // With 255 in its place, alpha passes through the same scaling as the colours and comes
        // out as newAlpha: for 128, 32640 + 127 + 1 = 32768, and >> 8 gives 128.
        sums[3] = 255;
        uint32_t result = 0;
        for (int o = 3; o >= 0; o--) {
            const int product = sums[o] * newAlpha;
            result = result << 8 | uint32_t(newAlpha == 255 ? sums[o] : (product + (product >> 8) + 1) >> 8);
        }
        out[i] = result;
    }
}

// A channel of two pixels in all of their lanes.
template <int channel> static __m128i Spread(__m128i pixels)
{
    // Repeats the two-bit lane number four times: channel 2 gives 0xaa.
    constexpr int kAll = channel * 0x55;
    return _mm_shufflehi_epi16(_mm_shufflelo_epi16(pixels, kAll), kAll);
}

// Two pixels at once.
void ColorMatrixFilter::ConvertFixed(const uint32_t* in, uint32_t* out, int count, bool isOpaque) const
{
    const uint32_t fromNothing = ConvertExactly(0, isOpaque);
    const __m128i zero = _mm_setzero_si128();
    const auto twice = [](const int16_t* four) {
        const __m128i half = _mm_loadl_epi64(reinterpret_cast<const __m128i*>(four));
        return _mm_unpacklo_epi64(half, half);
    };
    const __m128i red = twice(m_weights[0]), green = twice(m_weights[1]), blue = twice(m_weights[2]),
                  alpha = twice(m_weights[3]), offsets = twice(m_offsets);
    const __m128i full = _mm_set_epi16(255, 0, 0, 0, 255, 0, 0, 0);
    const __m128i opaque = _mm_set1_epi32(isOpaque ? -1 : 0);
    int i = 0;
    for (; i + 2 <= count; i += 2) {
        // Kept in variables, since the store below replaces them when in and out are the same row.
        const uint32_t first = in[i], second = in[i + 1];
        const int a = int(first >> 24), b = int(second >> 24);
        __m128i pixels = _mm_unpacklo_epi8(_mm_loadl_epi64(reinterpret_cast<const __m128i*>(in + i)), zero);
        // True only if both are 255, as neither can be larger.
        if ((a & b) == 255) {
            pixels = _mm_slli_epi16(pixels, 7);
        } else {
            // An opaque pixel beside another kind takes factor 256 and no rounding, so after the
            // shift by 1 it equals the shift by 7 above.
            const short x = a == 255 ? 256 : short(UnpremultiplyTable[size_t(a)]);
            const short y = b == 255 ? 256 : short(UnpremultiplyTable[size_t(b)]);
            const short roundX = a == 255 ? 0 : 127, roundY = b == 255 ? 0 : 127;
            pixels = _mm_min_epi16(pixels, Spread<3>(pixels));
            pixels = _mm_mullo_epi16(pixels, _mm_set_epi16(256, y, y, y, 256, x, x, x));
            pixels
                = _mm_add_epi16(pixels, _mm_set_epi16(roundY, roundY, roundY, roundY, roundX, roundX, roundX, roundX));
            pixels = _mm_srli_epi16(pixels, 1);
        }
        __m128i sum = _mm_add_epi16(offsets, _mm_mulhi_epi16(Spread<2>(pixels), red));
        sum = _mm_add_epi16(sum, _mm_mulhi_epi16(Spread<1>(pixels), green));
        sum = _mm_add_epi16(sum, _mm_mulhi_epi16(Spread<0>(pixels), blue));
        sum = _mm_add_epi16(sum, _mm_mulhi_epi16(Spread<3>(pixels), alpha));
        const __m128i bytes = _mm_packus_epi16(_mm_srai_epi16(sum, 2), zero);
        const __m128i colors
            = _mm_unpacklo_epi8(_mm_or_si128(bytes, _mm_and_si128(opaque, _mm_set1_epi32(int(kOpaque)))), zero);
        // An alpha of 255 leaves the colours as they are.
        const __m128i alphas = Spread<3>(colors);
        // The alpha lane becomes 255 here, so that its product yields the alpha itself.
        const __m128i product = _mm_mullo_epi16(_mm_or_si128(colors, full), alphas);
        const __m128i scaled
            = _mm_srli_epi16(_mm_add_epi16(_mm_add_epi16(product, _mm_srli_epi16(product, 8)), _mm_set1_epi16(1)), 8);
        _mm_storel_epi64(reinterpret_cast<__m128i*>(out + i), _mm_packus_epi16(scaled, zero));
        if (first == 0)
            out[i] = fromNothing;
        if (second == 0)
            out[i + 1] = fromNothing;
    }
    // Takes the odd last pixel, if there is one, with the same arithmetic.
    ConvertFixedPlain(in + i, out + i, count - i, isOpaque);
}

// ---- Pictures

void ColorMatrixFilter::ConvertRow(const uint32_t* in, uint32_t* out, int count, bool isOpaque) const
{
    // Opaque output needs the colours without their alpha, so scaling the premultiplied pixel
    // would darken them; the 16-bit way divides the alpha out.
    if (m_form == kFixed || (m_form == kAlphaOnly && isOpaque)) {
        ConvertFixed(in, out, count, isOpaque);
        return;
    }
    if (m_form == kAlphaOnly) {
        constexpr uint32_t kLanes = 0x00ff00ff;
        // At most 256, so two channels fit into one multiplication without touching each other.
        // With 0.5 the factor is 128, and 0x80402010 becomes 0x40201008.
        const uint32_t factor = uint32_t(matrix[3][3] * 256);
        for (int i = 0; i < count; i++)
            out[i] = ((in[i] & kLanes) * factor >> 8 & kLanes) | ((in[i] >> 8 & kLanes) * factor & ~kLanes);
        return;
    }
    // Runs of equal pixels are converted once. The start values are a valid pair, so a leading 0
    // needs no case of its own.
    uint32_t last = 0;
    uint32_t result = ConvertExactly(0, isOpaque);
    for (int i = 0; i < count; i++) {
        if (in[i] != last) {
            last = in[i];
            result = ConvertExactly(UnpremultiplyPixel(last), isOpaque);
        }
        out[i] = result;
    }
}

bool ColorMatrixFilter::Apply(BitmapSurface& source, const IntRect& sourceRect, BitmapSurface& destination,
    const IntRect& to, const IntRect& sourceBounds, const FilterScale&) const
{
    if (!IsFilterFormat(source) || !IsFilterFormat(destination))
        return false;
    const int dx = sourceRect.xmin - to.xmin;
    const int dy = sourceRect.ymin - to.ymin;
    // Within one bitmap a shift could write pixels that a later row or part has yet to read.
    // Without a shift each part is copied before it is written, so the flag stays off.
    const FilterInput in(source, sourceBounds, &source == &destination && (dx != 0 || dy != 0));
    const LockedPixels out(destination);
    if (!in || !out)
        return false;
    // A column must lie in the target rectangle, in the destination and, moved by dx, in the
    // source: dx = -10 starts at 10 or later, and dx = 30 with a source 100 wide ends by 70.
    const int x0 = std::max({ to.xmin, 0, -dx });
    const int x1 = std::min({ to.xmax, out.GetWidth(), in.GetWidth() - dx });
    const int y0 = std::max({ to.ymin, 0, -dy });
    const int y1 = std::min({ to.ymax, out.GetHeight(), in.GetHeight() - dy });
    // An empty overlap also returns false, just like a wrong format or a failed lock.
    if (x0 >= x1 || y0 >= y1)
        return false;
    ForFilterRows(destination.GetPlayer(), y1 - y0, int64_t(x1 - x0) * (y1 - y0), [&](int first, int last) {
        constexpr int kPart = 512;
        // Each call has its own part on the stack, so calls for different rows share no scratch
        // space.
        uint32_t part[kPart];
        for (int y = y0 + first; y < y0 + last; y++) {
            for (int x = x0; x < x1; x += kPart) {
                const int count = std::min(kPart, x1 - x);
                in.CopyRow({ x + dx, x + dx + count, y + dy, y + dy + 1 }, y + dy, part);
                ConvertRow(part, out[y] + x, count, out.GetOpaqueBits());
            }
        }
    });
    return true;
}
